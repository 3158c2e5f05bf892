import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type pg from 'pg';

interface SchemaFile {
  name: string;
  sql: string;
}

// The build puts a copy beside its own files.
const schemaFolder = join(dirname(fileURLToPath(import.meta.url)), '../schema');

const readFolder = (folder: string): SchemaFile[] =>
  readdirSync(folder)
    .filter((file) => file.endsWith('.sql'))
    .sort()
    .map((file) => ({ name: file.slice(0, -'.sql'.length), sql: readFileSync(join(folder, file), 'utf8') }));

/** The numbered files: each runs once, in this order. */
export const schemaSteps = readFolder(schemaFolder);

/** The functions that have changed since a numbered file made them, as they are now. */
export const changedFunctions = readFolder(join(schemaFolder, 'functions'));

/**
 * Roles belong to the whole PostgreSQL server: they may exist already, or be made for another database this very moment.
 * The owner of our tables passes row-level security anyway, and must be able to act as a visitor or a user.
 */
const ENSURE_ROLES = `do $$
declare
  name text;
begin
  foreach name in array '{anon, authenticated, service_role}'::text[] loop
    begin
      if to_regrole(name) is null then execute format('create role %I nologin noinherit', name); end if;
    exception when duplicate_object or unique_violation then null;
    end;
    begin
      if name <> 'service_role' and not pg_has_role(name, case
        when current_setting('server_version_num')::int >= 160000 then 'set' else 'member' end)
      then execute format('grant %I to current_user', name); end if;
    exception when unique_violation then null;
    end;
  end loop;
end $$`;

/** The first step creates the roles in a way that only a superuser on a new server can. */
const withoutRoles = ({ name, sql }: SchemaFile) =>
  name === '001-roles' ? sql.replace(/^create role .*$/gm, '') : sql;

/** Brings a database up to date: first the numbered files, each wholly or not at all, then the functions. */
export async function migrate(pool: pg.Pool): Promise<void> {
  const client = await pool.connect();
  try {
    // Processes that start together wait here, and then find the work done.
    await client.query("select pg_advisory_lock(hashtextextended('schema', 0))");
    await client.query(ENSURE_ROLES);
    await client.query(`
      create schema if not exists setup;
      create table if not exists setup.steps (name text primary key, done_at timestamptz not null default now());
      create table if not exists setup.functions (hash text not null);
    `);
    const { rows: done } = await client.query<{ name: string }>('select name from setup.steps');
    const missing = schemaSteps.filter((step) => !done.some(({ name }) => name === step.name));
    for (const step of missing) await applyStep(client, step);
    // An older process that restarts during an update finds more steps than it has, and must not put its functions back.
    // Where an update brings no step, the functions are those of the process that started last.
    if (missing.length > 0 || done.length === schemaSteps.length) await updateFunctions(client);
    await client.query('select pg_advisory_unlock_all()');
    client.release();
  } catch (error) {
    client.release(true);
    throw error;
  }
}

const applyStep = (client: pg.ClientBase, step: SchemaFile) =>
  runWhole(client, step.name, async () => {
    await client.query(withoutRoles(step));
    await client.query('insert into setup.steps (name) values ($1)', [step.name]);
  });

async function updateFunctions(client: pg.ClientBase): Promise<void> {
  // A new step may have replaced some of them.
  const state = JSON.stringify([schemaSteps.map(({ name }) => name), changedFunctions]);
  const hash = createHash('sha256').update(state).digest('hex');
  const { rows } = await client.query('select from setup.functions where hash = $1', [hash]);
  if (rows.length > 0) return;
  await runWhole(client, 'functions', async () => {
    for (const { sql } of changedFunctions) await client.query(sql);
    await client.query('delete from setup.functions');
    await client.query('insert into setup.functions (hash) values ($1)', [hash]);
  });
}

async function runWhole(client: pg.ClientBase, name: string, work: () => Promise<void>): Promise<void> {
  try {
    await client.query('begin');
    await work();
    await client.query('commit');
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    throw new Error(`The database step ${name} failed: ${reason}`, { cause: error });
  }
}
