import { existsSync, linkSync, mkdtempSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removeLargeFile } from './largeFiles';

test('a large file goes with its content, unless that has another name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'large-files-'));
  const [upload, stored] = [join(folder, 'upload'), join(folder, 'stored')];
  const size = 40 * 2 ** 20;
  writeFileSync(upload, '');
  truncateSync(upload, size);
  linkSync(upload, stored);

  await removeLargeFile(upload);
  expect([existsSync(upload), statSync(stored).size]).toEqual([false, size]);

  await removeLargeFile(stored);
  await removeLargeFile(stored);
  expect(existsSync(stored)).toBe(false);
  rmSync(folder, { recursive: true });
});
