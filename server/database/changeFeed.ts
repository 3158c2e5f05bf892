import { nameOf, quote } from '../backend/tables/catalog';
import type { Log } from '../log';
import type { Caller, Database, RowChange, Sql } from './database';

export interface Follower {
  onChanges(changes: RowChange[]): void | Promise<void>;
  /** Changes were missed: the client must connect again and reload. */
  onGap(): void;
}

export interface ChangeFeed {
  /** The committed changes of rows that the caller may read, in order, from now on. */
  follow(caller: Caller, follower: Follower): () => void;
}

/** A connection with this much unread is closed: one that never reads must not fill the memory. */
export const MAX_BACKLOG_BYTES = 32 * 2 ** 20;

/** How many changes one transaction checks for a user; a large commit must not hold up the next save. */
const BATCH_SIZE = 500;

/** Which rows a signed-in user may read, as a condition on a row, by table; absent for tables without access rules. */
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

/** The indexes of the rows that pass the table's own access rules; they are given as values, so deleted ones count too. */
async function readableRows(
  sql: Sql,
  rule: string,
  { schema, table }: RowChange,
  rows: unknown[],
): Promise<Set<number>> {
  const [readable] = await sql.query<{ indexes: number[] | null }>(
    `select array_agg(given.place::int - 1) as indexes from jsonb_array_elements($1::jsonb) with ordinality as given(row, place)
       cross join lateral jsonb_populate_record(null::${nameOf({ schema, name: table })}, given.row) as ${quote(table)}
     where ${rule}`,
    [JSON.stringify(rows)],
  );
  return new Set(readable?.indexes);
}

/** Large values that the rule does not look at need not travel to the database and back. */
const columnsFor = (rule: string, row: RowChange['record']) =>
  Object.fromEntries(
    Object.entries(row ?? {}).filter(([name, value]) => typeof value !== 'object' || rule.includes(name)),
  );

async function readableChanges(sql: Sql, rules: ReadRules, changes: RowChange[]): Promise<RowChange[]> {
  const readable = new Map<RowChange, RowChange>();
  for (const table of new Set(changes.map(tableKey))) {
    const group = changes.filter((change) => tableKey(change) === table);
    const rule = rules.get(table);
    if (!group[0] || !rule) continue;
    const rows = group.flatMap(({ record, old }) => [columnsFor(rule, record), columnsFor(rule, old)]);
    const indexes = await readableRows(sql, rule, group[0], rows);
    group.forEach((change, index) => {
      const record = indexes.has(2 * index) ? change.record : null;
      const old = indexes.has(2 * index + 1) ? change.old : null;
      if (change.type === 'DELETE' ? old : record) readable.set(change, { ...change, record, old });
    });
  }
  return changes.flatMap((change) => readable.get(change) ?? []);
}

/** Tables whose rows, when they have an owner, nobody else may read. The access rules still decide for the owner. */
const PRIVATE_TABLES = new Set(['blocks', 'teamspaces', 'synced_blocks'].map((table) => `talvo_mindra.${table}`));

/** The only user who may be told of a change; null when it could be anybody. */
function onlyReader(change: RowChange): string | null {
  const owner = (change.record ?? change.old)?.created_by;
  return PRIVATE_TABLES.has(tableKey(change)) && typeof owner === 'string' ? owner : null;
}

interface FollowedUser {
  caller: Caller;
  followers: Set<Follower>;
  /** Changes that wait to be checked and sent, in order. */
  queue: RowChange[];
  isSending: boolean;
}

export async function createChangeFeed(database: Database, log: Log): Promise<ChangeFeed> {
  const rules = await database.asService(readRules);
  const users = new Map<string, FollowedUser>();
  /** Users take turns, a few at a time, so that a change for everybody does not fill the database's queue. */
  const waiting = new Set<FollowedUser>();
  let senders = 0;
  const maxSenders = database.isEmbedded ? 1 : 4;

  async function sendBatch(user: FollowedUser): Promise<void> {
    const changes = user.queue.splice(0, BATCH_SIZE);
    try {
      const readable = await database.asUser(user.caller, (sql) => readableChanges(sql, rules, changes));
      if (readable.length > 0) await Promise.all([...user.followers].map((follower) => follower.onChanges(readable)));
    } catch (error) {
      log.error('Changes could not be passed on', error);
      for (const follower of [...user.followers]) follower.onGap();
    }
  }

  function sendWaiting(): void {
    for (const user of waiting) {
      if (senders >= maxSenders) return;
      waiting.delete(user);
      if (user.followers.size === 0) continue;
      senders += 1;
      user.isSending = true;
      void sendBatch(user).finally(() => {
        senders -= 1;
        user.isSending = false;
        if (user.queue.length > 0) waiting.add(user);
        sendWaiting();
      });
    }
  }

  database.onCommit((changes) => {
    for (const change of changes) {
      if (!rules.has(tableKey(change))) continue;
      const reader = onlyReader(change);
      for (const user of reader === null ? users.values() : [users.get(reader)]) {
        user?.queue.push(change);
        if (user && !user.isSending) waiting.add(user);
      }
    }
    sendWaiting();
  });
  database.onGap(() => {
    for (const follower of [...users.values()].flatMap(({ followers }) => [...followers])) follower.onGap();
  });

  return {
    follow(caller, follower) {
      const user = users.get(caller.userId) ?? { caller, followers: new Set(), queue: [], isSending: false };
      users.set(caller.userId, user);
      user.followers.add(follower);
      return () => {
        if (user.followers.delete(follower) && user.followers.size === 0) users.delete(caller.userId);
      };
    },
  };
}
