import { nameOf, quote } from '../backend/tables/catalog';
import type { Log } from '../log';
import type { Caller, Database, RowChange, Sql } from './database';

type Listener = (changes: RowChange[]) => void | Promise<void>;

export interface ChangeFeed {
  /** The committed changes of rows that the caller may read, in order, from now on. */
  follow(caller: Caller, listener: Listener): () => void;
}

/** Which rows a signed-in user may read, as a condition on a row; absent for tables without access rules. */
type ReadRules = Map<string, string>;

const tableKey = ({ schema, table }: { schema: string; table: string }) => `${schema}.${table}`;

async function readRules(sql: Sql): Promise<ReadRules> {
  // With an empty search path, the conditions name everything in full.
  await sql.query("select set_config('search_path', '', true)");
  const rows = await sql.query<{ schema: string; table: string; rule: string }>(
    `select n.nspname as schema, c.relname as table,
       coalesce('(' || string_agg('(' || pg_get_expr(p.polqual, p.polrelid) || ')', ' or ') filter (where p.polpermissive) || ')', 'false')
       || coalesce(' and ' || string_agg('(' || pg_get_expr(p.polqual, p.polrelid) || ')', ' and ') filter (where not p.polpermissive), '')
       as rule
     from pg_class c join pg_namespace n on n.oid = c.relnamespace
       left join pg_policy p on p.polrelid = c.oid and p.polcmd in ('r', '*')
         and (p.polroles = '{0}' or 'authenticated'::regrole::oid = any (p.polroles))
     where c.relrowsecurity and n.nspname not in ('pg_catalog', 'information_schema')
     group by n.nspname, c.relname`,
  );
  return new Map(rows.map((row) => [tableKey(row), row.rule]));
}

/** Judges rows by the table's own access rules, so that deleted rows are judged as well. */
async function readableRows(sql: Sql, rule: string, table: RowChange, rows: unknown[]): Promise<Set<number>> {
  const name = nameOf({ schema: table.schema, name: table.table });
  const readable = await sql.query<{ place: number }>(
    `select place::int from jsonb_array_elements($1::jsonb) with ordinality as given(row, place)
       cross join lateral jsonb_populate_record(null::${name}, given.row) as ${quote(table.table)}
     where ${rule}`,
    [JSON.stringify(rows)],
  );
  return new Set(readable.map(({ place }) => place - 1));
}

async function readableChanges(sql: Sql, rules: ReadRules, changes: RowChange[]): Promise<RowChange[]> {
  const groups = new Map<string, RowChange[]>();
  for (const change of changes) {
    groups.set(tableKey(change), [...(groups.get(tableKey(change)) ?? []), change]);
  }
  const seen = new Map<RowChange, RowChange>();
  for (const [table, group] of groups) {
    const [first] = group;
    const rule = rules.get(table);
    if (!first || !rule) continue;
    const rows = group.flatMap((change) => [change.record, change.old]);
    const readable = await readableRows(
      sql,
      rule,
      first,
      rows.map((row) => row ?? {}),
    );
    group.forEach((change, place) => {
      const record = readable.has(2 * place) ? change.record : null;
      const old = readable.has(2 * place + 1) ? change.old : null;
      if (change.type === 'DELETE' ? old : record) seen.set(change, { ...change, record, old });
    });
  }
  return changes.flatMap((change) => seen.get(change) ?? []);
}

export async function createChangeFeed(database: Database, log: Log): Promise<ChangeFeed> {
  const rules = await database.asService(readRules);
  const followers = new Map<string, { caller: Caller; listeners: Set<Listener> }>();
  let turn = Promise.resolve();

  async function tell(changes: RowChange[]): Promise<void> {
    for (const { caller, listeners } of [...followers.values()]) {
      try {
        const readable = await database.asUser(caller, (sql) => readableChanges(sql, rules, changes));
        if (readable.length > 0) for (const listener of listeners) await passOn(listener, readable);
      } catch (error) {
        log.error('A change could not be judged', error);
      }
    }
  }

  /** One broken connection must not keep the news from the others. */
  async function passOn(listener: Listener, changes: RowChange[]): Promise<void> {
    try {
      await listener(changes);
    } catch (error) {
      log.error('A change was not passed on', error);
    }
  }

  database.onCommit((changes) => {
    if (followers.size > 0) turn = turn.then(() => tell(changes));
  });

  return {
    follow(caller, listener) {
      const follower = followers.get(caller.userId) ?? { caller, listeners: new Set() };
      followers.set(caller.userId, follower);
      follower.listeners.add(listener);
      return () => {
        follower.listeners.delete(listener);
        if (follower.listeners.size === 0) followers.delete(caller.userId);
      };
    },
  };
}
