import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { postgresSettings, preparedDatabase, TEST_POSTGRES } from '../testing';
import type { Sql } from './database';
import { ensureDatabaseFolder } from './databaseFolder';
import { openEmbeddedDatabase } from './embeddedDatabase';
import { openExternalDatabase } from './externalDatabase';

let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'workspace-migrations-'));
  if (!TEST_POSTGRES) await ensureDatabaseFolder(join(folder, 'database'), await preparedDatabase());
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/** What a process does with the database when it has just started. */
async function start<T>(work: (sql: Sql) => Promise<T>): Promise<T> {
  const database = TEST_POSTGRES
    ? await openExternalDatabase((await postgresSettings(folder, TEST_POSTGRES)).DATABASE_URL)
    : await openEmbeddedDatabase(join(folder, 'database'));
  return database.asService(work).finally(() => database.close());
}

const OTHER_VERSION = `
  create or replace function talvo_mindra.is_operator() returns boolean language sql stable as 'select null::boolean';
  update setup.functions set hash = 'other';`;
const LATER_STEP = "insert into setup.steps (name) values ('999-later') on conflict do nothing;";

test.each([
  ['replaces the functions of an earlier version', OTHER_VERSION, false],
  ['leaves those of a later version', OTHER_VERSION + LATER_STEP, null],
  [
    'replaces them when it brings a step of its own',
    `${OTHER_VERSION + LATER_STEP} delete from setup.steps where name = '450-moves-of-each-account'`,
    false,
  ],
])('a start %s', async (_, before, isOperator) => {
  await start((sql) => sql.query(before));
  expect(await start((sql) => sql.query('select talvo_mindra.is_operator()'))).toEqual([{ is_operator: isOperator }]);
});
