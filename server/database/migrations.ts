import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type pg from 'pg';
import { schemaFolder } from '../builtFiles';
import { databaseFault } from './database';

interface SchemaFile {
  name: string;
  sql: string;
}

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
 * The owner of our tables passes row-level security anyway, and must be able to act as a visitor or a user. Since
 * PostgreSQL 16, it can give that right to itself only for roles that it made.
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
    when insufficient_privilege then
      raise exception 'Somebody else made its roles. They, or a superuser, have to run: GRANT anon, authenticated TO %;',
        quote_ident(current_user);
    end;
  end loop;
end $$`;

/** The first step creates the roles in a way that only a superuser on a new server can. */
const withoutRoles = ({ name, sql }: SchemaFile) =>
  name === '001-roles' ? sql.replace(/^create role .*$/gm, '') : sql;

/**
 * What a dump does not bring along: default rights belong to the role that gave them, and the numbers of transactions to
 * their server. Changes with numbers still to come would be told again and again.
 */
const ENSURE_PLACE = `do $$ begin
  if to_regnamespace('talvo_mindra') is not null then
    alter default privileges in schema talvo_mindra
      grant select, insert, update, delete on tables to authenticated, service_role;
    alter default privileges in schema talvo_mindra grant usage, select on sequences to authenticated, service_role;
    alter default privileges revoke execute on functions from public;
    alter default privileges in schema talvo_mindra grant execute on functions to authenticated, service_role;
  end if;
  if to_regclass('notices.log') is not null then
    delete from notices.log where transaction_id >= pg_snapshot_xmax(pg_current_snapshot());
  end if;
end $$`;

/** Without their rights, all accounts would be told that they may not read their own pages. */
const CHECK_RIGHTS = `do $$ begin
  if not has_schema_privilege('authenticated', to_regnamespace('talvo_mindra'), 'usage') then
    raise exception 'A dump was restored there without the rights of its roles. Restore it again into an empty database, with its privileges and after the roles anon, authenticated and service_role exist.';
  end if;
end $$`;

/**
 * Processes of the earlier version may be at work. They wait from here on, instead of holding some tables while they need
 * others that an update has changed.
 */
const LOCK_TABLES = `do $$ begin
  execute (
    select 'lock table ' || string_agg(format('%I.%I', schemaname, tablename), ', ')
    from pg_tables where tableowner = current_user and schemaname not in ('pg_catalog', 'information_schema'));
end $$`;
const DEADLOCK = '40P01';

/** The database is as it was before, and the earlier version can go on with it. */
export class UpdateError extends Error {}

/** Brings a database up to date, wholly or not at all: first the numbered files, then the functions. */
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
    await client.query(CHECK_RIGHTS);
    await client.query(ENSURE_PLACE);
    await update(client);
    await client.query('select pg_advisory_unlock_all()');
    client.release();
  } catch (error) {
    client.release(true);
    throw error;
  }
}

async function beginAlone(client: pg.ClientBase): Promise<void> {
  await client.query('begin');
  await client.query(LOCK_TABLES).catch(async (error) => {
    if (databaseFault(error)?.code !== DEADLOCK) throw error;
    // Their requests ended meanwhile, or go on now.
    await client.query('rollback');
    await beginAlone(client);
  });
}

async function update(client: pg.ClientBase): Promise<void> {
  const { rows: done } = await client.query<{ name: string }>('select name from setup.steps');
  const missing = schemaSteps.filter((step) => !done.some(({ name }) => name === step.name));
  // A new step may have replaced some of the functions.
  const state = JSON.stringify([schemaSteps.map(({ name }) => name), changedFunctions]);
  const hash = createHash('sha256').update(state).digest('hex');
  const { rows: current } = await client.query('select from setup.functions where hash = $1', [hash]);
  // An older process that restarts during an update finds more steps than it has, and must not put its functions back.
  // Where an update brings no step, the functions are those of the process that started last.
  if (missing.length === 0 && (done.length > schemaSteps.length || current.length > 0)) return;

  await beginAlone(client);
  for (const file of [...missing, ...changedFunctions]) {
    await client.query(withoutRoles(file)).catch((error) => {
      throw new UpdateError(`The database step ${file.name} failed`, { cause: error });
    });
  }
  await client.query('insert into setup.steps (name) select unnest($1::text[])', [missing.map(({ name }) => name)]);
  await client.query('delete from setup.functions');
  await client.query('insert into setup.functions (hash) values ($1)', [hash]);
  await client.query('commit');
}
