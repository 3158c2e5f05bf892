/*
 * Checks that bytes unpacked in an earlier turn are not counted again when an export is opened,
 * with the free disk space mocked.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { freeBytesAt } from '../../../disk';
import { UPLOAD_NAME } from '../importSettings';
import { zipOf } from '../testing/sampleExport';
import { openExport } from './openExport';

vi.mock('../../../disk');

it('needs room only for what is not unpacked yet', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'export-'));
  try {
    const film = Buffer.alloc(2 ** 20);
    await writeFile(join(folder, UPLOAD_NAME), zipOf({ 'film.mp4': film }));
    // One byte less than the film's 1 MiB plus the reserve of 256 MiB; once `file-0` exists, the
    // reserve alone fits.
    vi.mocked(freeBytesAt).mockReturnValue(257 * 2 ** 20 - 1);
    await expect(openExport(folder)).rejects.toThrow('no room');
    await writeFile(join(folder, 'file-0'), film);
    (await openExport(folder)).close();
  } finally {
    await rm(folder, { recursive: true });
  }
});
