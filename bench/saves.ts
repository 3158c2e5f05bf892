/*
 * Counts how many page saves a server process completes in a second, with 1, 16 and 64 clients,
 * first with no windows open and then with 200. Accounts are made by a server in this process,
 * which is closed before the measured one starts on the same data. The whole series runs on the
 * embedded database and, where it can be started, on PostgreSQL.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { startPostgres } from '../scripts/postgres.mjs';
import { actAt, postgresSettings, startServerProcess, startTestServer, type TestUser } from '../server/testing';
import type { Figure } from './measure';
import { openWindow } from './otherSaves';

/**
 * Must not be less than the largest number of clients below, or that figure would be taken with
 * fewer than it names.
 */
const ACCOUNTS = 64;
const WINDOWS = 200;
const SECONDS = 4;
/**
 * One paragraph of 150 times 12 characters, so 1,800 characters of text in each save.
 */
const CONTENT = JSON.stringify([{ id: 'a', type: 'paragraph', children: [{ text: 'Some words. '.repeat(150) }] }]);

async function savesPerSecond(users: TestUser[]): Promise<number> {
  // Each client gets a page of its own, made before the clock starts.
  const pages = await Promise.all(users.map((user) => user.send<{ id: string }>('POST', '/v1/pages', {})));
  const start = performance.now();
  let saves = 0;
  await Promise.all(
    users.map(async (user, index) => {
      // A client sends its next save only after the last was answered, so the number of users is
      // the number of saves under way. `saves` goes up only once the reply has been read.
      for (; performance.now() - start < SECONDS * 1000; saves++) {
        // A new key for each request, so that no save is taken for a repeat of an earlier one.
        const headers = { 'Idempotency-Key': randomUUID() };
        const saved = await user.api(`/v1/pages/${pages[index]?.id}`, {
          method: 'PUT',
          body: { content: CONTENT },
          headers,
        });
        if (!saved.ok) throw new Error(await saved.text());
        await saved.json();
      }
    }),
  );
  // Saves begun just before the end still finish, so the real time is used: 2,000 saves in 4,050
  // ms give about 494 a second.
  return (saves / (performance.now() - start)) * 1000;
}

async function measureSaves(engine: string, postgres?: string): Promise<Figure[]> {
  const dataDir = await mkdtemp(join(tmpdir(), 'workspace-bench-'));
  const settings = postgres ? await postgresSettings(dataDir, postgres) : {};
  const preparing = await startTestServer({ dataDir, settings });
  const accounts = await Promise.all(Array.from({ length: ACCOUNTS }, (_, n) => preparing.signUp(`${n}@example.com`)));
  // Closed first, so that two servers do not work on one data folder.
  await preparing.close();
  const server = await startServerProcess({ ...settings, DATA_DIR: dataDir });
  try {
    const users = accounts.map((account) => actAt(server.address, account));
    const figures: Figure[] = [];
    const measureWith = async (windows: number) => {
      for (const clients of [1, 16, 64]) {
        const value = await savesPerSecond(users.slice(0, clients));
        figures.push({ name: `${engine}: ${clients} saving, ${windows} windows open`, value, unit: 'saves/s' });
      }
    };
    // Has to come before the windows are opened, as they stay open until the end.
    await measureWith(0);
    let heard = 0;
    // Deals the windows out in turn: with 200 over 64 accounts, the first 8 get four and the
    // others three.
    const owners = Array.from({ length: WINDOWS }, (_, index) => accounts[index % ACCOUNTS] ?? []).flat();
    const windows = await Promise.all(owners.map((owner) => openWindow(actAt(server.address, owner), () => heard++)));
    await measureWith(WINDOWS);
    // Leaves time for the last messages to arrive before the windows close.
    await sleep(200);
    await Promise.all(windows.map((close) => close()));
    // Without this check, windows that receive nothing would pass as windows that cost nothing.
    if (heard === 0) throw new Error('No window heard of a save.');
    return figures;
  } finally {
    await server.stop();
    await rm(dataDir, { recursive: true, force: true });
  }
}

/** How many page saves one server process takes, on the embedded database and on PostgreSQL. */
export async function benchSaves(): Promise<Figure[]> {
  const embedded = await measureSaves('embedded');
  const postgres = await startPostgres({ durable: true });
  // PostgreSQL is stopped whether or not its measurement succeeds.
  if (postgres) return [...embedded, ...(await measureSaves('PostgreSQL', postgres.url).finally(postgres.stop))];
  console.log('Skipped the saves on PostgreSQL: this machine has no PostgreSQL 15 or newer.');
  return embedded;
}
