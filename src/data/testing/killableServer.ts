import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { startTestServer, type TestUser } from '../../../server/testing';

const ROOT = join(import.meta.dirname, '../../..');

const SERVER = `
  import { startServer } from './server/server';
  const [port, dataDir] = process.argv.slice(2);
  await startServer({ port: Number(port), host: '127.0.0.1', dataDir });
  process.send('ready');
`;

export interface KillableServer {
  address: string;
  user: TestUser;
  /** Ends the process at once, whatever it is doing, and starts another one over the same data. */
  crash(): Promise<void>;
  close(): Promise<void>;
}

/** The workspace server in a process of its own, with one account. */
export async function startKillableServer(): Promise<KillableServer> {
  const dataDir = await mkdtemp(join(tmpdir(), 'workspace-crash-'));
  const bundle = join(ROOT, 'dist/test', `server-${process.pid}.mjs`);
  await build({
    stdin: { contents: SERVER, resolveDir: ROOT, loader: 'ts' },
    outfile: bundle,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    loader: { '.sql': 'text' },
  });

  // Not a port that the system hands out: another process could take it while the server is down.
  const port = 20_000 + (process.pid % 10_000);
  const first = await startTestServer({ port, dataDir });
  const user = await first.signUp('writer@example.com');
  const { address } = first;
  await first.close();

  let running: ChildProcess;
  const start = async () => {
    running = fork(bundle, [String(port), dataDir]);
    const ended = once(running, 'exit').then(([code]) => {
      throw new Error(`The server ended with code ${code} instead of starting.`);
    });
    await Promise.race([once(running, 'message'), ended]);
  };
  const kill = async () => {
    if (running.exitCode !== null) return;
    running.kill('SIGKILL');
    await once(running, 'exit');
  };
  await start();
  return {
    address,
    user,
    async crash() {
      await kill();
      await start();
    },
    async close() {
      await kill();
      await rm(dataDir, { recursive: true, force: true });
      await rm(bundle, { force: true });
    },
  };
}
