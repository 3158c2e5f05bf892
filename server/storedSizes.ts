import type { ServerContext } from './context';
import type { Sql } from './database/database';
import type { Disk } from './disk';

type Context = Pick<ServerContext, 'database' | 'disk'>;

/** How often it is looked what people have written while room is short. */
const EVERY_MS = 2000;

/** For each table, whose its rows are and what their long columns take, as they are stored. */
const SIZES_OF_TABLES = `
  select format('select %s::text as account, %s as bytes from %s', case
      when 'created_by' = any (names) then 'created_by'
      when 'user_id' = any (names) then 'user_id'
      else '(select created_by from talvo_mindra.blocks where id = database_id)' end, sizes, name) as text
  from (
    select attrelid::regclass as name, array_agg(attname::text) as names,
      string_agg(format('coalesce(pg_column_size(%I), 0)', attname), ' + ') filter (where atttypid in ('text'::regtype, 'jsonb'::regtype)) as sizes
    from pg_attribute join pg_class on pg_class.oid = attrelid
    where relnamespace = 'talvo_mindra'::regnamespace and relkind = 'r' and attnum > 0 and not attisdropped
    group by attrelid
  ) tables
  where names && '{created_by,user_id,database_id}' and sizes is not null`;

const SIZES_OF_FILES = "select owner::text as account, (metadata ->> 'size')::float8 as bytes from storage.objects";

async function readSizes(sql: Sql, withTexts: boolean) {
  const tables = withTexts ? await sql.query<{ text: string }>(SIZES_OF_TABLES) : [];
  const all = [SIZES_OF_FILES, ...tables.map(({ text }) => text)].join(' union all ');
  return sql.query<{ account: string; bytes: number }>(
    `select account, sum(bytes)::float8 as bytes from (${all}) sizes where account is not null group by account`,
  );
}

const measuring = new WeakMap<Disk, Promise<void>>();

/** Tells the disk what each account has stored, if it needs to know. */
export async function measureStored({ database, disk }: Context): Promise<void> {
  if (!disk.needsSizes()) return;
  // An external database has a disk of its own.
  const running =
    measuring.get(disk) ??
    database
      .asService((sql) => readSizes(sql, database.isEmbedded), 'sizes')
      .then((sizes) => disk.noteStored(new Map(sizes.map(({ account, bytes }) => [account, bytes]))))
      .finally(() => measuring.delete(disk));
  measuring.set(disk, running);
  await running;
}

/** Keeps looking, as texts come at any time. Gives a function that ends it. */
export function watchStored(context: Context, onError: (error: unknown) => void): () => void {
  const timer = setInterval(() => measureStored(context).catch(onError), EVERY_MS);
  return () => clearInterval(timer);
}
