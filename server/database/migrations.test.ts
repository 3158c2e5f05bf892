/*
 * Checks what a start makes of databases in an older, newer or damaged state. Most tests bring the
 * database into that state during one start, and look during the next at what the migrations did,
 * since these run while it opens. The database is embedded in a temporary folder, or on a server
 * where TEST_POSTGRES is set. The tests share it and go on from what earlier ones left, so their
 * order matters.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pg from 'pg';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { postgresSettings, preparedDatabase, TEST_POSTGRES } from '../testing';
import type { Sql } from './database';
import { ensureDatabaseFolder } from './databaseFolder';
import { openEmbeddedDatabase } from './embeddedDatabase';
import { openExternalDatabase } from './externalDatabase';
import { schemaSteps } from './migrations';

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
  // The result waits for the close, so the next start finds the embedded folder free. If opening
  // fails, the work is never called and the caller gets the error.
  return database.asService(work).finally(() => database.close());
}

const OTHER_VERSION = `
  create or replace function talvo_mindra.is_operator() returns boolean language sql stable as 'select null::boolean';
  update setup.functions set hash = 'other';`;
/**
 * The third case meets the row that the second has left, hence the conflict clause. The first case
 * needs a database without it and so has to come first.
 */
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

/** The database as it was when only the steps before this one existed. */
async function goBackBefore(sql: Sql, name: string): Promise<void> {
  // Default privileges lie outside the schemas and survive their removal, so the right to execute
  // functions is given back separately.
  await sql.query(`do $$ declare one text; begin
    for one in select nspname from pg_namespace where nspname !~ '^(pg_|information_schema|public)' loop
      execute format('drop schema %I cascade', one);
    end loop;
    alter default privileges grant execute on functions to public;
    create schema setup;
    create table setup.steps (name text primary key, done_at timestamptz not null default now());
  end $$`);
  // Names are compared as text, and a longer name comes after its own beginning: for '335', a step
  // '334-x' is run, but '335-x' is left for the next start.
  for (const step of schemaSteps.filter((one) => one.name < name)) {
    // Roles belong to the whole server and are still there, so creating them again would fail. The
    // pattern removes single lines, which works for statements that end on the line where they
    // begin.
    await sql.query(step.sql.replace(/^create role .*$/gm, ''));
    await sql.query('insert into setup.steps (name) values ($1)', [step.name]);
  }
}

test('an update keeps rows and settings that no step was made for', async () => {
  const values = [[], ['a', { b: 1 }], 'words', 7, { status: 'Done' }];
  // With one letter more, that version refused the settings. The update adds a note to them.
  const long = { x: 'a'.repeat(7_996_970) };
  await start(async (sql) => {
    await goBackBefore(sql, '335');
    await sql.query("insert into talvo_mindra.blocks (id, type) values ('tasks', 'database')");
    // Ordinality counts from 1, so the ids 'row 1' to 'row 5' sort in the order of the array. From
    // ten values on they would not, as 'row 10' sorts before 'row 2'.
    await sql.query(
      `insert into talvo_mindra.blocks (id, type, database_id, parent_id, properties)
       select 'row ' || place, 'database_row', 'tasks', 'tasks', value
       from jsonb_array_elements($1::jsonb) with ordinality as given (value, place)`,
      [JSON.stringify(values)],
    );
    // In lower case, the name of 'big' is the id of the first property. That is the key which its
    // settings list under taken_keys after the update.
    await sql.query(
      `insert into talvo_mindra.database_schemas (database_id, property_id, property_name, property_type, property_config)
       values ('tasks', 'status', 'Big', 'text', '{}'), ('tasks', 'big', 'Status', 'text', $1::jsonb),
         ('tasks', 'odd', 'Status', 'text', '[]')`,
      [JSON.stringify(long)],
    );
  });
  const [stored] = await start((sql) =>
    sql.query(
      `select (select jsonb_agg(properties order by id) from talvo_mindra.blocks where type = 'database_row') as rows,
         (select property_config from talvo_mindra.database_schemas where property_id = 'big') as settings`,
    ),
  );
  // The first four values are no objects with named properties and get wrapped: 7 becomes {
  // metadata: { unnamed_values: 7 } }. The fifth is one and stays as it is.
  const kept = values.slice(0, 4).map((value) => ({ metadata: { unnamed_values: value } }));
  expect(stored).toEqual({ rows: [...kept, { status: 'Done' }], settings: { ...long, taken_keys: ['status'] } });
});

test('an update leaves the date of a calendar open where its database has none yet', async () => {
  await start(async (sql) => {
    await goBackBefore(sql, '640');
    await sql.query(`insert into talvo_mindra.blocks (id, type) values ('plans', 'database'), ('tasks', 'database')`);
    await sql.query(
      `insert into talvo_mindra.database_schemas (database_id, property_id, property_name, property_type)
       values ('plans', 'made', 'Made', 'created_time'), ('tasks', 'made', 'Made', 'created_time'), ('tasks', 'due', 'Due', 'date')`,
    );
    // 'plans' has no property of type date, so views a and c lose 'made', while a keeps its
    // agenda_days. View d keeps 'made', because 'tasks' has the date 'due'.
    await sql.query(
      `insert into talvo_mindra.database_views (id, database_id, view_type, format) values
         ('a', 'plans', 'calendar', '{"date_property": "made", "agenda_days": 7}'), ('b', 'plans', 'table', '{}'),
         ('c', 'plans', 'timeline', '{"start_date_property": "made", "end_date_property": "made"}'),
         ('d', 'tasks', 'calendar', '{"date_property": "made"}')`,
    );
  });
  expect(await start((sql) => sql.query('select format from talvo_mindra.database_views order by id'))).toEqual(
    [
      { date_property: null, agenda_days: 7 },
      {},
      { start_date_property: null, end_date_property: null },
      { date_property: 'made' },
    ].map((format) => ({ format })),
  );
});

test.skipIf(!TEST_POSTGRES)('an update waits for processes that are at work, whichever tables they need', async () => {
  await start((sql) => goBackBefore(sql, '460'));
  const { DATABASE_URL } = await postgresSettings(folder, TEST_POSTGRES ?? '');
  const other = new pg.Client(DATABASE_URL);
  await other.connect();
  // Even a select without columns locks the table against changes of its structure until the
  // transaction ends.
  await other.query('begin; select from talvo_mindra.relations');
  // Not awaited here: this start cannot finish before the other connection commits.
  const updated = start((sql) => sql.query('select released_property_id from talvo_mindra.relations'));
  const waiting = 'select from pg_locks where not granted and relation is not null';
  await vi.waitFor(async () => expect((await other.query(waiting)).rows).toHaveLength(1), 10_000);
  // This needs a table that the open transaction has not touched yet. If the update held a lock on
  // it while waiting for relations, the two would block each other.
  await other.query('delete from talvo_mindra.blocks; commit');
  await other.end();
  expect(await updated).toEqual([]);
});

test.skipIf(!TEST_POSTGRES)('whoever made the roles is told how to let the owner of a database use them', async () => {
  // Migrates as the usual user first, so that the roles exist and the new tenant is not the one
  // who made them.
  await start(async () => {});
  const { DATABASE_URL } = await postgresSettings(folder, TEST_POSTGRES ?? '');
  const roles = new pg.Client(DATABASE_URL);
  await roles.connect();
  const name = `tenant ${Date.now()}`;
  await roles.query(`create role "${name}" login password 'x'; grant "${name}" to current_user`);
  await roles.query(`create database "${name}" owner "${name}"`);
  // Assigning runs the setters of the URL, which encode the space in the name.
  const url = Object.assign(new URL(DATABASE_URL), { username: name, password: 'x', pathname: name });
  const open = async () => (await openExternalDatabase(url.href)).close();
  // A refusal becomes its text. Should the database open after all, this is undefined, no command
  // is found and the comparison fails.
  const refusal = await open().catch(String);
  const [command = ''] = /GRANT .*;/.exec(refusal ?? '') ?? [];
  expect(command).toBe(`GRANT anon, authenticated TO "${name}";`);
  // The advice is carried out word for word, and the second opening proves that it is enough.
  await roles.query(command);
  await open();
  await roles.query(`drop database "${name}"`);
  await roles.end();
});

test('a database without the rights of its roles, as after a partial restore, is refused', async () => {
  // The right is not given back, so a test added after this one would find a database that refuses
  // to open.
  await start((sql) => sql.query('revoke usage on schema talvo_mindra from authenticated'));
  await expect(start(async () => {})).rejects.toThrow('restored there without the rights');
});
