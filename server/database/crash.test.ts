/*
 * Kills a real server process in the middle of writing and checks that nothing it confirmed is
 * lost. Several writers insert rows over HTTP and note an id once the reply is 201. After each
 * kill a new process opens the same folder, and the noted ids are compared with what it returns.
 * The token from the one sign-up is used throughout, so it has to stay valid across restarts as
 * well.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { silentLog } from '../log';
import { startServer } from '../server';
import { preparedDatabase, type ServerProcess, startServerProcess } from '../testing';
import { ensureDatabaseFolder } from './databaseFolder';

/** More rounds for a longer proof: CRASH_ROUNDS=10. */
const ROUNDS = Number(process.env.CRASH_ROUNDS ?? 2);
const WRITERS = 4;

let folder: string;
let server: ServerProcess | undefined;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'workspace-crash-'));
  await ensureDatabaseFolder(join(folder, 'database'), await preparedDatabase());
}, 60_000);
afterAll(async () => {
  await server?.stop('SIGKILL');
  await rm(folder, { recursive: true, force: true });
});

async function start(): Promise<string> {
  server = await startServerProcess({ DATA_DIR: folder });
  return server.address;
}

test('a killed server starts again by itself and has every write that it acknowledged', async () => {
  const account = { email: 'ada@example.com', password: 'correct horse battery' };
  const post = (url: string, body: unknown, token = '') =>
    fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });

  let address = await start();
  const { access_token: token } = await (await post(`${address}/auth/v1/signup`, account)).json();
  const acknowledged = new Set<string>();

  for (let round = 0; round < ROUNDS; round += 1) {
    const writers = Array.from({ length: WRITERS }, async (_, writer) => {
      // This loop has no end of its own: a writer stops when its request fails, which is what the
      // kill causes.
      for (let count = 0; ; count += 1) {
        const id = `${round}-${writer}-${count}`;
        const row = { id, type: 'paragraph', properties: { text: 'x'.repeat(count % 5000) } };
        // A request without a reply may or may not have been stored. Its id is not noted, so
        // either outcome passes.
        const reply = await post(`${address}/rest/v1/blocks`, row, token).catch(() => null);
        if (!reply) return;
        expect(reply.status).toBe(201);
        acknowledged.add(id);
      }
    });
    // The first round waits for 30 more writes and the second for 37, so the kills do not fall at
    // the same count.
    const enough = acknowledged.size + 30 + 7 * round;
    while (acknowledged.size < enough) await sleep(1);
    await server?.stop('SIGKILL');
    // The writers read the shared `address`. If one were still running when it changes below, it
    // would carry on against the new server.
    await Promise.all(writers);

    address = await start();
    const stored = await fetch(`${address}/rest/v1/blocks?select=id`, {
      headers: { Authorization: `Bearer ${token}` },
    });
    const ids = new Set((await stored.json()).map((row: { id: string }) => row.id));
    expect([...acknowledged].filter((id) => !ids.has(id))).toEqual([]);
  }
  // The server from the last round is still running here and holds the folder.
  const second = startServer({ port: 0, host: '127.0.0.1', dataDir: folder, log: silentLog });
  await expect(second, 'two servers on one folder').rejects.toThrow('already runs');
  console.info(`${acknowledged.size} acknowledged writes survived ${ROUNDS} kills`);
}, 240_000);
