import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { takeBuild } from './builds.mjs';

let dist: string;
beforeEach(() => {
  dist = mkdtempSync(join(tmpdir(), 'builds-'));
});
afterEach(() => rmSync(dist, { recursive: true, force: true }));

const make = vi.fn(async (folder: string) => {
  mkdirSync(folder);
  writeFileSync(join(folder, 'main.js'), folder);
});

/** Another process that has taken a build, as a running server's has. */
async function startWith(fingerprint: string) {
  const builds = JSON.stringify(new URL('builds.mjs', import.meta.url).href);
  const program = join(dist, 'start.mjs');
  writeFileSync(
    program,
    `import { mkdirSync } from 'node:fs';
     import { takeBuild } from ${builds};
     const folder = await takeBuild('server', '${fingerprint}', async (path) => mkdirSync(path), ${JSON.stringify(dist)});
     process.send(folder);
     process.on('message', () => {});`,
  );
  const running = fork(program);
  const [folder] = await once(running, 'message');
  return {
    folder,
    async stop() {
      running.kill('SIGKILL');
      await once(running, 'exit');
    },
  };
}

test('a build stays for as long as a process uses it, and its name leads to the newest', async () => {
  const running = await startWith('first');
  const others = [];
  for (const version of ['second', 'third', 'fourth']) others.push(await takeBuild('server', version, make, dist));
  expect([running.folder, ...others].map(existsSync)).toEqual([true, false, true, true]);
  expect(readFileSync(join(dist, 'builds/server/main.js'), 'utf8')).toContain('draft');

  await running.stop();
  await takeBuild('server', 'fifth', make, dist);
  expect([running.folder, ...others].map(existsSync)).toEqual([false, false, false, true]);
});

test('processes that start together build once, and a build that failed is made again', async () => {
  make.mockClear();
  const take = () => takeBuild('client', 'same', make, dist);
  make.mockRejectedValueOnce(new Error('It does not compile.'));
  await expect(take()).rejects.toThrow('It does not compile.');
  const [one, other] = await Promise.all([take(), take()]);
  expect(one).toBe(other);
  expect(make).toHaveBeenCalledTimes(2);
});

test('what an earlier version has built stays as it is, for its own next start', async () => {
  mkdirSync(join(dist, 'client'));
  writeFileSync(join(dist, 'client/main.js'), 'earlier');
  await takeBuild('client', 'first', make, dist);
  expect(readdirSync(dist).sort()).toEqual(['builds', 'client']);
  expect(readFileSync(join(dist, 'client/main.js'), 'utf8')).toBe('earlier');
});
