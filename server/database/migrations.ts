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

/** Brings a database up to date: each step of `schema/` runs once, in the order of the numbers, wholly or not at all. */
export async function migrate(pool: pg.Pool): Promise<void> {
  const client = await pool.connect();
  try {
    // Processes that start together wait here, and then find the work done.
    await client.query("select pg_advisory_lock(hashtextextended('schema', 0))");
    await client.query(ENSURE_ROLES);
    await client.query(`
      create schema if not exists setup;
      create table if not exists setup.steps (name text primary key, done_at timestamptz not null default now());
    `);
    const { rows: done } = await client.query<{ name: string }>('select name from setup.steps');
    for (const step of schemaSteps) if (!done.some(({ name }) => name === step.name)) await applyStep(client, step);
    await client.query('select pg_advisory_unlock_all()');
    client.release();
  } catch (error) {
    client.release(true);
    throw error;
  }
}

async function applyStep(client: pg.ClientBase, step: SchemaFile): Promise<void> {
  try {
    await client.query('begin');
    await client.query(withoutRoles(step));
    await client.query('insert into setup.steps (name) values ($1)', [step.name]);
    await client.query('commit');
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    throw new Error(`The database step ${step.name} failed: ${reason}`, { cause: error });
  }
}
