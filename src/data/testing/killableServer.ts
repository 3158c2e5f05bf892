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
  await startServer({ port: Number(port), host: '127.0.0.1', dataDir, clientDir: dataDir });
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
  const bundle = join(ROOT, '.cache', `server-${process.pid}.mjs`);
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

  const first = await startTestServer({ dataDir, clientDir: dataDir });
  const user = await first.signUp('writer@example.com');
  const { address } = first;
  await first.close();

  let process_: ChildProcess;
  const start = async () => {
    process_ = fork(bundle, [new URL(address).port, dataDir]);
    await once(process_, 'message');
  };
  const kill = async () => {
    process_.kill('SIGKILL');
    await once(process_, 'exit');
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
