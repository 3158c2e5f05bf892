import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startServerProcess, startTestServer, type TestUser } from '../../../server/testing';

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
  // Not a port that the system hands out: another process could take it while the server is down.
  const port = 20_000 + (process.pid % 10_000);
  const first = await startTestServer({ port, dataDir });
  const user = await first.signUp('writer@example.com');
  const { address } = first;
  await first.close();

  const start = () => startServerProcess({ PORT: String(port), DATA_DIR: dataDir });
  let running = await start();
  return {
    address,
    user,
    async crash() {
      await running.stop('SIGKILL');
      running = await start();
    },
    async close() {
      await running.stop('SIGKILL');
      await rm(dataDir, { recursive: true, force: true });
    },
  };
}
