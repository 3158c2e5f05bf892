import { quote } from '../backend/tables/catalog';
import type { Database, Sql } from './database';

/** Reads the next rows from a cursor: a few when they are long, because a page or a chat can hold megabytes. */
const NEXT_ROWS = `create function pg_temp.next_rows(copied refcursor) returns setof text language plpgsql as $$
  declare
    line text;
    bytes int := 0;
  begin
    for place in 1..200 loop
      fetch copied into line;
      exit when not found;
      return next line;
      bytes := bytes + octet_length(line);
      exit when bytes > 4000000;
    end loop;
  end $$`;
/** Their rows describe the database that holds them. */
const UNCOPIED_SCHEMAS = ['pg_catalog', 'information_schema', 'public', 'setup', 'notices'];

interface Table {
  name: string;
  /** Those that can be written. */
  columns: string[];
}

const listTables = (sql: Sql) =>
  sql.query<Table>(
    `select format('%I.%I', n.nspname, c.relname) as name, json_agg(a.attname order by a.attnum) as columns
     from pg_class c join pg_namespace n on n.oid = c.relnamespace
       join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped and a.attgenerated = ''
     where c.relkind = 'r' and n.nspname <> all($1::text[]) group by 1`,
    [UNCOPIED_SCHEMAS],
  );

async function copyRows(source: Sql, target: Sql, { name, columns }: Table): Promise<number> {
  const list = columns.map(quote).join(', ');
  // Each row as the text of its own type: through JSON, a JSON null and an SQL null would become the same.
  await source.query(`declare copied cursor for select row(${list})::text as text from ${name}`);
  await target.query(`create temporary table shape as select ${list} from ${name} limit 0`);
  let count = 0;
  for (;;) {
    const rows = await source.query<{ text: string }>("select text from pg_temp.next_rows('copied') as text");
    if (rows.length === 0) break;
    await target.query(
      `insert into ${name} (${list}) overriding system value select * from unnest($1::text[]::pg_temp.shape[])`,
      [rows.map(({ text }) => text)],
    );
    count += rows.length;
  }
  await source.query('close copied');
  await target.query('drop table pg_temp.shape');
  return count;
}

async function copyTables(source: Sql, target: Sql): Promise<number> {
  if ((await target.query('select from auth.users limit 1')).length > 0) {
    throw new Error('The database of DATABASE_URL has accounts already. Nothing was copied.');
  }
  const tables = await listTables(source);
  const names = tables.map(({ name }) => name);
  // Only a superuser can suspend foreign keys; the owner can drop them and add them again.
  const keys = await target.query<{ owner: string; name: string; definition: string }>(
    `select conrelid::regclass::text as owner, conname as name, pg_get_constraintdef(oid) as definition
     from pg_constraint where contype = 'f' and conrelid = any($1::text[]::regclass[])`,
    [names],
  );
  for (const { owner, name } of keys) await target.query(`alter table ${owner} drop constraint ${quote(name)}`);
  await target.query(`truncate ${names.join(', ')}`);
  await source.query(NEXT_ROWS);
  let count = 0;
  for (const table of tables) {
    // Those that run always would come back as ordinary ones.
    const always = await target.query<{ name: string }>(
      "select tgname as name from pg_trigger where tgrelid = $1::text::regclass and not tgisinternal and tgenabled = 'A'",
      [table.name],
    );
    const enabled = ['enable trigger user', ...always.map(({ name }) => `enable always trigger ${quote(name)}`)];
    await target.query(`alter table ${table.name} disable trigger user`);
    count += await copyRows(source, target, table);
    await target.query(`alter table ${table.name} ${enabled.join(', ')}`);
  }
  for (const { owner, name, definition } of keys) {
    await target.query(`alter table ${owner} add constraint ${quote(name)} ${definition}`);
  }
  const sequences = await source.query<{ name: string; value: number }>(
    `select format('%I.%I', schemaname, sequencename) as name, last_value as value from pg_sequences
     where last_value is not null and schemaname <> all($1::text[])`,
    [UNCOPIED_SCHEMAS],
  );
  for (const { name, value } of sequences) await target.query('select setval($1::text, $2)', [name, value]);
  await target.query(`analyze ${names.join(', ')}`);
  return count;
}

/**
 * Copies every row into a database with the same schema and no accounts, all or nothing, and says how many. A dump
 * would not do: the embedded engine is newer than most servers.
 */
export const copyDatabase = (source: Database, target: Database): Promise<number> =>
  source.asService((from) => target.asService((to) => copyTables(from, to)));
