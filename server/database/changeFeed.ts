import { setImmediate as nextTurn } from 'node:timers/promises';
import { nameOf, quote } from '../backend/tables/catalog';
import { ConcurrencyLimit } from '../concurrencyLimit';
import type { Log } from '../log';
import type { Caller, Database, RowChange, Sql } from './database';

/** A client's open connection. Any number of followers may send over it. */
export interface Connection {
  /** What was sent and has not been read yet. */
  unreadBytes(): number;
  /** Ends it at once, whatever is unread. */
  cutOff(): void;
}

export interface Follower {
  connection: Connection;
  /** Whether it wants to hear of a change. Finding out who may read a row takes the database's time. */
  follows(change: RowChange): boolean;
  onChanges(changes: RowChange[]): void | Promise<void>;
  /** Changes were missed: the client must connect again and reload. */
  onGap(): void;
}

export interface ChangeFeed {
  /** The committed changes of rows that the caller may read, in order, from now on. */
  follow(caller: Caller, follower: Follower): () => void;
}

/** A connection with this much unread is cut off: one that never reads must not fill the memory. */
export const MAX_UNREAD_BYTES = 32 * 2 ** 20;
/** Beyond this much in all connections together, the slowest are cut off. */
const MAX_UNREAD_IN_ALL = 8 * MAX_UNREAD_BYTES;
/** A connection with less unread is not slow, only busy. */
const SLOW_BYTES = 2 ** 20;

/** How many characters of changes may wait for one user. Beyond that they reload instead. */
const MAX_QUEUED_SIZE = 64 * 2 ** 20;
/** Sending to many connections lets other requests pass after this long. */
const SLICE_MS = 5;

/** How many changes one transaction checks for a user; a large commit must not hold up the next save. */
const BATCH_SIZE = 500;

/** A very large row is passed on alone. */
function nextBatch(queue: RowChange[]): number {
  const large = queue.findIndex(({ leftOut }) => leftOut);
  return large < 0 ? BATCH_SIZE : Math.min(BATCH_SIZE, Math.max(1, large));
}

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

/** Tables whose rows, when they have an owner, nobody else may read. The access rules still decide for the owner. */
const PRIVATE_TABLES = new Set(
  ['blocks', 'teamspaces', 'synced_blocks', 'chat_sessions', 'relation_links'].map((table) => `talvo_mindra.${table}`),
);
const ownerOf = (row: RowChange['record']) => row?.created_by ?? row?.user_id;
const hasOwner = (row: RowChange['record']) => typeof ownerOf(row) === 'string';

/** Large values that the rule does not look at need not travel to the database and back. */
function columnsFor(rule: string, table: string, row: RowChange['record']) {
  // Rules look inside the values of a private table's row only when it has no owner.
  const isShort = PRIVATE_TABLES.has(table) && hasOwner(row);
  return Object.fromEntries(
    Object.entries(row ?? {}).filter(([name, value]) => typeof value !== 'object' || (!isShort && rule.includes(name))),
  );
}

/**
 * What is told of a deleted row. What hid an ownerless one from somebody, such as its database's settings, may be gone
 * along with it, so only its place is.
 */
function remainsOf(table: string, row: RowChange['record']): RowChange['record'] {
  if (!row || table !== 'talvo_mindra.blocks' || hasOwner(row)) return row;
  const { id, type, parent_id, database_id, teamspace_id, created_by } = row;
  return { id, type, parent_id, database_id, teamspace_id, created_by };
}

/**
 * The ownerless blocks among the changed ones that the caller can read now. Whatever hid a text from them, such as the
 * row that it stood in, may have been deleted since, and the text along with it.
 */
async function readableShared(sql: Sql, table: string, changes: RowChange[]): Promise<Set<unknown>> {
  const shared = changes.flatMap(({ record }) => (record && !hasOwner(record) ? [record.id] : []));
  if (table !== 'talvo_mindra.blocks' || shared.length === 0) return new Set(shared);
  const found = await sql.query('select id from talvo_mindra.blocks where id = any ($1::text[])', [shared]);
  return new Set(found.map(({ id }) => id));
}

/** The changes with the whole of very large rows, as they are now. A row that is gone has another change, which says so. */
async function completeChanges(sql: Sql, changes: RowChange[]): Promise<RowChange[]> {
  const whole: RowChange[] = [];
  for (const change of changes) {
    const { schema, table, record, leftOut } = change;
    if (!record || !leftOut) {
      whole.push(change);
      continue;
    }
    const columns = Object.keys({ ...record, ...leftOut }).map(quote);
    const found = await sql.query<{ record: RowChange['record'] }>(
      `select to_jsonb(whole) as record
       from (select ${columns.join(', ')} from ${nameOf({ schema, name: table })} where id = $1) whole`,
      [record.id],
    );
    whole.push(...found.map((row) => ({ ...change, record: row.record })));
  }
  return whole;
}

async function readableChanges(sql: Sql, rules: ReadRules, changes: RowChange[]): Promise<RowChange[]> {
  const readable = new Map<RowChange, RowChange>();
  for (const table of new Set(changes.map(tableKey))) {
    const group = changes.filter((change) => tableKey(change) === table);
    const rule = rules.get(table);
    if (!group[0] || !rule) continue;
    const rows = group.flatMap(({ record, old }) => [columnsFor(rule, table, record), columnsFor(rule, table, old)]);
    const indexes = await readableRows(sql, rule, group[0], rows);
    const shared = await readableShared(sql, table, group);
    group.forEach((change, index) => {
      const isReadable = indexes.has(2 * index) && (hasOwner(change.record) || shared.has(change.record?.id));
      const record = isReadable ? change.record : null;
      const old = indexes.has(2 * index + 1) ? change.old : null;
      if (record) readable.set(change, { ...change, record, old });
      else if (old && change.type === 'DELETE') readable.set(change, { ...change, old: remainsOf(table, old) });
    });
  }
  return changes.flatMap((change) => readable.get(change) ?? []);
}

/** The only user who may be told of a change; null when it could be anybody. */
function onlyReader(change: RowChange): string | null {
  const owner = ownerOf(change.record ?? change.old);
  return PRIVATE_TABLES.has(tableKey(change)) && typeof owner === 'string' ? owner : null;
}

interface FollowedUser {
  caller: Caller;
  followers: Set<Follower>;
  /** Changes that wait to be checked and sent, in order. */
  queue: RowChange[];
  queuedSize: number;
  isSending: boolean;
}

type FollowedDatabase = Pick<Database, 'isEmbedded' | 'asUser' | 'asService' | 'onCommit' | 'onGap'>;

export async function createChangeFeed(database: FollowedDatabase, log: Log): Promise<ChangeFeed> {
  const rules = await database.asService(readRules);
  const users = new Map<string, FollowedUser>();
  /** Users take turns, a few at a time, so that a change for everybody does not fill the database's queue. */
  const checks = new ConcurrencyLimit(database.isEmbedded ? 1 : 4);

  const takeFromQueue = (user: FollowedUser, count: number) => {
    const changes = user.queue.splice(0, count);
    for (const { size } of changes) user.queuedSize -= size;
    return changes;
  };

  const tellOfGap = ({ followers }: FollowedUser) => {
    for (const follower of [...followers]) follower.onGap();
  };

  function cutOffSlowest(): void {
    const followers = [...users.values()].flatMap((user) => [...user.followers]);
    const connections = [...new Set(followers.map(({ connection }) => connection))]
      .map((connection) => ({ connection, unread: connection.unreadBytes() }))
      .sort((one, other) => other.unread - one.unread);
    let total = connections.reduce((sum, { unread }) => sum + unread, 0);
    for (const { connection, unread } of connections) {
      if (total <= MAX_UNREAD_IN_ALL) return;
      connection.cutOff();
      total -= unread;
    }
  }

  async function deliver({ followers }: FollowedUser, changes: RowChange[]): Promise<void> {
    let resumedAt = performance.now();
    for (const follower of [...followers]) {
      if (performance.now() - resumedAt > SLICE_MS) {
        await nextTurn();
        resumedAt = performance.now();
      }
      const { connection } = follower;
      if (!followers.has(follower)) continue;
      if (connection.unreadBytes() > MAX_UNREAD_BYTES) connection.cutOff();
      else await follower.onChanges(changes);
      if (connection.unreadBytes() > SLOW_BYTES) cutOffSlowest();
    }
  }

  async function send(user: FollowedUser): Promise<void> {
    if (user.isSending) return;
    user.isSending = true;
    while (user.queue.length > 0 && user.followers.size > 0) {
      try {
        const readable = await checks.run(() => {
          const changes = takeFromQueue(user, nextBatch(user.queue));
          return database.asUser(user.caller, async (sql) => {
            const whole = await completeChanges(sql, changes);
            return readableChanges(sql, rules, whole);
          });
        });
        if (readable.length > 0) await deliver(user, readable);
      } catch (error) {
        log.error('Changes could not be passed on', error);
        tellOfGap(user);
      }
    }
    user.isSending = false;
  }

  database.onCommit((changes) => {
    const receivers = new Set<FollowedUser>();
    for (const change of changes) {
      if (!rules.has(tableKey(change))) continue;
      const reader = onlyReader(change);
      for (const user of reader === null ? users.values() : [users.get(reader)]) {
        if (!user || ![...user.followers].some((follower) => follower.follows(change))) continue;
        user.queue.push(change);
        user.queuedSize += change.size;
        receivers.add(user);
      }
    }
    for (const user of receivers) {
      if (user.queuedSize > MAX_QUEUED_SIZE) {
        takeFromQueue(user, user.queue.length);
        tellOfGap(user);
      }
      void send(user);
    }
  });
  database.onGap(() => {
    for (const user of [...users.values()]) tellOfGap(user);
  });

  return {
    follow(caller, follower) {
      const user = users.get(caller.userId) ?? {
        caller,
        followers: new Set(),
        queue: [],
        queuedSize: 0,
        isSending: false,
      };
      users.set(caller.userId, user);
      user.followers.add(follower);
      return () => {
        if (user.followers.delete(follower) && user.followers.size === 0) users.delete(caller.userId);
      };
    },
  };
}
