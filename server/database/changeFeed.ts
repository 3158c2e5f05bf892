import { setImmediate as nextTurn } from 'node:timers/promises';
import { nameOf, quote } from '../backend/tables/catalog';
import type { Log } from '../log';
import { accountMemory, type Held } from '../shares/held';
import { ConcurrencyLimit } from '../shares/waiting';
import type { Caller, Database, RowChange, Sql } from './database';

/** Changes of a table, or only those of rows with this value in a column; `*` stands for every event or table. */
export interface Wish {
  event: string;
  schema: string;
  table: string;
  column?: string;
  value?: string;
}

export interface Follower {
  wishes: Wish[];
  onChanges(changes: RowChange[]): void | Promise<void>;
  /** Changes were missed: the client must connect again and reload. */
  onGap(): void;
}

export interface ChangeFeed {
  /** The committed changes of rows that the caller may read, in order, from now on. */
  follow(caller: Caller, follower: Follower): () => void;
}

/** A connection with this much unread is cut off: its client does not read any more. */
export const MAX_UNREAD_BYTES = 2 ** 25;
/** Beyond this much, one is cut off when others need the memory. With less it is not slow, only busy. */
export const SLOW_BYTES = 2 ** 20;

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

/** The page or database that decides who may read a row; null when that is its owner. */
function holderOf(change: RowChange): string | null {
  if (PRIVATE_TABLES.has(tableKey(change))) return null;
  const row = change.record ?? change.old;
  const holder = row?.database_id ?? row?.page_id ?? row?.source_page_id;
  return typeof holder === 'string' ? holder : null;
}

const keyOf = ({ event, schema, table, column = '', value = '' }: Wish) =>
  `${event} ${schema}.${table} ${column}=${value}`;

/** Finds the followers of a change without asking each of them: one account can have hundreds of thousands of wishes. */
class Followers {
  readonly all = new Set<Follower>();
  readonly #byWish = new Map<string, Set<Follower>>();
  /** The columns by which somebody has chosen rows. */
  readonly #columns = new Set<string>();

  add(follower: Follower): void {
    this.all.add(follower);
    for (const wish of follower.wishes) {
      getOrAdd(this.#byWish, keyOf(wish), () => new Set()).add(follower);
      if (wish.column) this.#columns.add(wish.column);
    }
  }

  /** Whether the follower was there. */
  remove(follower: Follower): boolean {
    for (const key of follower.wishes.map(keyOf)) {
      const followers = this.#byWish.get(key);
      followers?.delete(follower);
      if (followers?.size === 0) this.#byWish.delete(key);
    }
    return this.all.delete(follower);
  }

  /** Those who want to hear of a change, some of them several times. */
  *of({ type, schema, table: name, record, old }: RowChange): Generator<Follower> {
    const row = Object.entries((type === 'DELETE' ? old : record) ?? {});
    const chosenBy = row.filter(([column, value]) => value !== null && this.#columns.has(column));
    for (const event of [type, '*']) {
      for (const table of [name, '*']) {
        yield* this.#byWish.get(keyOf({ event, schema, table })) ?? [];
        for (const [column, value] of chosenBy) {
          yield* this.#byWish.get(keyOf({ event, schema, table, column, value: String(value) })) ?? [];
        }
      }
    }
  }

  want(change: RowChange): boolean {
    return !this.of(change).next().done;
  }
}

function getOrAdd<Key, Value>(map: Map<Key, Value>, key: Key, create: () => Value): Value {
  const value = map.get(key) ?? create();
  map.set(key, value);
  return value;
}

interface FollowedUser {
  caller: Caller;
  followers: Followers;
  /** Changes that wait to be checked and sent, in order. */
  queue: RowChange[];
  /** What the queue takes. */
  memory: Held | null;
  isSending: boolean;
}

type FollowedDatabase = Pick<Database, 'isEmbedded' | 'asUser' | 'asService' | 'onCommit' | 'onGap'>;

export async function createChangeFeed(database: FollowedDatabase, log: Log): Promise<ChangeFeed> {
  const rules = await database.asService(readRules);
  const users = new Map<string, FollowedUser>();
  /** Users take turns, a few at a time, so that a change for everybody does not fill the database's queue. */
  const checks = new ConcurrencyLimit({ all: database.isEmbedded ? 1 : 4 });

  const takeFromQueue = (user: FollowedUser, count: number) => {
    const changes = user.queue.splice(0, count);
    for (const { size } of changes) user.memory?.grow(-size);
    return changes;
  };

  const tellOfGap = ({ followers }: FollowedUser) => {
    for (const follower of [...followers.all]) follower.onGap();
  };

  async function deliver({ followers }: FollowedUser, changes: RowChange[]): Promise<void> {
    let resumedAt = performance.now();
    const isLong = () => performance.now() - resumedAt > SLICE_MS;
    const pause = async () => {
      await nextTurn();
      resumedAt = performance.now();
    };
    const wanted = new Map<Follower, RowChange[]>();
    for (const change of changes) {
      for (const follower of followers.of(change)) {
        const own = getOrAdd(wanted, follower, () => []);
        if (own.at(-1) !== change) own.push(change);
        if (isLong()) await pause();
      }
    }
    for (const [follower, own] of wanted) {
      if (isLong()) await pause();
      // Whoever hears of all gets the same list, and can share what is made of it.
      if (followers.all.has(follower)) await follower.onChanges(own.length === changes.length ? changes : own);
    }
  }

  async function send(user: FollowedUser): Promise<void> {
    if (user.isSending) return;
    user.isSending = true;
    while (user.queue.length > 0 && user.followers.all.size > 0) {
      try {
        const readable = await checks.run(() => {
          const changes = takeFromQueue(user, nextBatch(user.queue));
          return database.asUser(user.caller, async (sql) => {
            const whole = await completeChanges(sql, changes);
            return readableChanges(sql, rules, whole);
          });
        }, user.caller.userId);
        if (readable.length > 0) await deliver(user, readable);
      } catch (error) {
        log.error('Changes could not be passed on', error);
        tellOfGap(user);
      }
    }
    user.isSending = false;
  }

  /**
   * Who may read each change: the account to which its row, or the page or database that this belongs to, belongs. Null
   * stands for everybody, as far as the access rules allow.
   */
  async function findReaders(changes: RowChange[]): Promise<(change: RowChange) => string | null | undefined> {
    const isWanted = (change: RowChange) => [...users.values()].some(({ followers }) => followers.want(change));
    const held = changes.filter((change) => holderOf(change) && isWanted(change));
    const owners = new Map<string, string | null>();
    if (held.length > 0) {
      const ids = [...new Set(held.map(holderOf))];
      const read = 'select id, created_by from talvo_mindra.blocks where id = any ($1::text[])';
      const found = await database.asService(
        (sql) => sql.query<{ id: string; created_by: string | null }>(read, [ids]),
        'changes',
      );
      for (const { id, created_by } of found) owners.set(id, created_by);
    }
    return (change) => {
      const holder = holderOf(change);
      if (holder) return owners.get(holder);
      const owner = ownerOf(change.record ?? change.old);
      return typeof owner === 'string' ? owner : null;
    };
  }

  async function distribute(changes: RowChange[]): Promise<void> {
    const readerOf = await findReaders(changes);
    const receivers = new Set<FollowedUser>();
    for (const change of changes) {
      const reader = readerOf(change);
      for (const user of reader === null ? users.values() : [users.get(reader ?? '')]) {
        if (!user?.followers.want(change)) continue;
        user.queue.push(change);
        receivers.add(user);
        // Changes that have no room in memory are forgotten, and their reader reloads.
        user.memory ??= accountMemory.hold(user.caller.userId, 0);
        if (user.memory?.grow(change.size)) continue;
        user.queue.length = 0;
        user.memory?.release();
        user.memory = null;
        tellOfGap(user);
      }
    }
    for (const user of receivers) void send(user);
  }

  let distributed = Promise.resolve();
  database.onCommit((changes) => {
    const heard = changes.filter((change) => rules.has(tableKey(change)));
    if (heard.length === 0 || users.size === 0) return;
    distributed = distributed
      .then(() => distribute(heard))
      .catch((error) => {
        log.error('Changes could not be passed on', error);
        users.forEach(tellOfGap);
      });
  });
  database.onGap(() => users.forEach(tellOfGap));

  return {
    follow(caller, follower) {
      const user = getOrAdd(users, caller.userId, () => ({
        caller,
        followers: new Followers(),
        queue: [],
        memory: null,
        isSending: false,
      }));
      user.followers.add(follower);
      return () => {
        if (!user.followers.remove(follower) || user.followers.all.size > 0) return;
        user.memory?.release();
        users.delete(caller.userId);
      };
    },
  };
}
