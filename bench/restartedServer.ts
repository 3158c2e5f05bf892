/*
 * Runs a benchmark in two stages over one data folder: a server in this process fills it, and a
 * separate server process is then measured on it. The two never run at once, since the first is
 * closed before the second starts. The folder is removed at the end, also when a stage throws.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { updateSearchIndex } from '../server/api/search/searchIndex';
import type { Sql } from '../server/database/database';
import { actAt, startServerProcess, startTestServer, type TestUser } from '../server/testing';
import type { Figure } from './measure';

/**
 * Runs work on the database directly, without going through HTTP.
 */
export type Write = (work: (sql: Sql) => Promise<unknown>) => Promise<unknown>;

/** Fills a workspace, then measures it in a newly started process that has nothing of it in memory. */
export async function withRestartedServer<Filled>(
  fill: (user: TestUser, write: Write) => Promise<Filled>,
  measure: (filled: Filled, user: TestUser, other: TestUser) => Promise<Figure[]>,
): Promise<Figure[]> {
  const dataDir = await mkdtemp(join(tmpdir(), 'workspace-bench-'));
  try {
    const filling = await startTestServer({ dataDir });
    const { database } = filling.context;
    const [user, other] = [await filling.signUp('large@example.com'), await filling.signUp('other@example.com')];
    // Direct writes run as the first account, so `measure` finds the rows as that user's own.
    const filled = await fill(user, (work) => database.asUser({ userId: user.id, email: null }, work));
    // Brings the search index up to date before closing, so that this work does not fall into the
    // measured time.
    await updateSearchIndex(database, null);
    await filling.close();
    const server = await startServerProcess({ DATA_DIR: dataDir });
    // The accounts are the same, but their requests now go to the new process. It is stopped
    // before the folder is deleted.
    return await measure(filled, actAt(server.address, user), actAt(server.address, other)).finally(server.stop);
  } finally {
    await rm(dataDir, { recursive: true, force: true });
  }
}
