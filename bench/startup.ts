import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Figure } from './measure';

/** The seconds from `npm start` in a folder until it prints its address. */
async function timeToReady(folder: string): Promise<number> {
  const start = performance.now();
  const env = { ...process.env, PORT: '0', DATA_DIR: 'data', DATABASE_URL: '' };
  // A process group of its own, so that the server stops along with npm.
  const child = spawn('npm', ['start'], { cwd: folder, env, detached: true, stdio: ['ignore', 'pipe', 'inherit'] });
  const closed = once(child, 'close');
  for await (const line of createInterface({ input: child.stdout })) {
    if (!line.includes('ready at') || !child.pid) continue;
    const seconds = (performance.now() - start) / 1000;
    process.kill(-child.pid, 'SIGTERM');
    child.stdout.resume();
    await closed;
    return seconds;
  }
  throw new Error('"npm start" ended before it was ready.');
}

/** The first and the second start in a clone of the last commit. Packages come from npm's cache, where it has them. */
export async function benchStartup(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-clone-'));
  try {
    execFileSync('git', ['clone', '--quiet', '.', folder]);
    return [
      { name: 'npm start in a fresh clone', value: await timeToReady(folder), unit: 's', budget: 90 },
      { name: 'npm start, the second time', value: await timeToReady(folder), unit: 's', budget: 3 },
    ];
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
