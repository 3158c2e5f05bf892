import type { Writer } from '../disk';

export interface QueryOptions {
  /** Keeps the statement parsed and planned. For the few fixed texts that run with every save and find their row by its key. */
  prepared?: boolean;
  /**
   * This statement makes the change that somebody has asked for. One that has waited on their device gives way to a later
   * change of the same thing: it is refused.
   */
  isAskedFor?: boolean;
}

export interface Sql {
  /** Values go into `params`; the text itself never contains anything that came from outside. */
  query<Row = Record<string, unknown>>(text: string, params?: unknown[], options?: QueryOptions): Promise<Row[]>;
  /** Adds work that follows the commit, in further transactions with the same rights. This one's caller waits for it. */
  afterCommit(work: FollowUp): void;
}

export type Transact = <T>(work: (sql: Sql) => Promise<T>) => Promise<T>;
export type FollowUp = (transact: Transact) => Promise<void>;

export interface Caller {
  userId: string;
  email: string | null;
  accessToken?: string;
  /** Set when a signed-in person asks. */
  sessionId?: string;
  /** Set when a program asks with one of the user's API keys. */
  apiKeyId?: string;
  /** Set when the request only deletes. On a nearly full disk that must still work, as it is how people make room. */
  onlyDeletes?: boolean;
  /** The window that asks, if it tells. */
  window?: string;
  /** For how many milliseconds the change has waited on the device for the server. */
  waited?: number;
  change?: NamedChange;
}

export interface NamedChange {
  /** The same when the request is sent again because its answer got lost. */
  name: string;
  /** Earlier changes that this one holds as well: they may still arrive, and must not be made after it. */
  replaced: string[];
}

export interface RowChange {
  schema: string;
  table: string;
  type: 'INSERT' | 'UPDATE' | 'DELETE';
  record: Record<string, unknown> | null;
  old: Record<string, unknown> | null;
  commitTimestamp: string;
  /** The length of both records as JSON, with what was left out. */
  size: number;
  /** The columns that the record of a very large row lacks, and how much each holds. The old state lacks its own. */
  leftOut?: Record<string, number>;
}

export interface TransactionOptions {
  /** Stores what somebody has written. It goes before whatever else this user's windows wait for, and is done as a whole. */
  isSave?: boolean;
  /** The sender decides how long its statements take. So it gives way sooner, and also when it writes. */
  givesWay?: boolean;
  /** A longer reply fails with `ReplyTooLargeError`, and is never held as a whole. */
  maxReplyBytes?: number;
  /** Asked before an attempt starts: whether somebody still waits for the answer. */
  isWanted?: () => boolean;
}

export interface ChangeOptions<T> extends TransactionOptions {
  /**
   * Marks the change that the request is about: it is noted under the request's name, and done once. When an earlier try
   * has made it, this gives the answer, from what is stored now.
   */
  onRepeat?: (sql: Sql) => Promise<T>;
  /** Tells apart several transactions that store one request. */
  part?: number;
}

export interface Database {
  /** Whether the database runs inside this process, which is then its only user. */
  readonly isEmbedded: boolean;
  /**
   * One transaction as the role `authenticated` with the caller's id: row-level security decides.
   *
   * The work only sends statements, so that it can start again: when it keeps others waiting before it has written
   * anything, it is interrupted, and starts again after them. What still takes long after some attempts is refused.
   */
  asUser<T>(caller: Caller, work: (sql: Sql) => Promise<T>, options?: ChangeOptions<T>): Promise<T>;
  /** One transaction as the role `anon`, which sees what anyone on the network may see. */
  asVisitor<T>(work: (sql: Sql) => Promise<T>, options?: TransactionOptions): Promise<T>;
  /**
   * One transaction with full rights: sign-in, set-up, background work only. Anybody on the network can cause thousands,
   * so they wait for each other. What a save depends on names a queue of its own in `turnOf`. `writer` is what the room on
   * the disk is asked for.
   */
  asService<T>(work: (sql: Sql) => Promise<T>, turnOf?: string, writer?: Writer): Promise<T>;
  /** Every committed change of the followed tables, once, in order. */
  onChange(listener: (change: RowChange) => void): () => void;
  /** The same, with all changes of one transaction at once. */
  onCommit(listener: (changes: RowChange[]) => void): () => void;
  /** Resolves when the listeners have heard of everything committed so far, by any process. Call it before using a cache. */
  catchUp(): Promise<void>;
  /** Changes may have gone unannounced, as after a long outage: whatever was derived from them is out of date. */
  onGap(listener: () => void): () => void;
  close(): Promise<void>;
}

/** The turn of what anybody on the network can ask for, such as public files: sign-ins do not wait for it. */
export const LOOK_UPS = 'look-ups';

/** Waits until no other transaction, in any process, holds the lock of this name, and holds it until this one ends. */
export async function lock(sql: Sql, name: string): Promise<void> {
  await sql.query('select pg_advisory_xact_lock(hashtextextended($1, 0))', [name]);
}

/** For a transaction that reads one slice of a large table: walk the index, however old the planner's statistics are. */
export async function preferIndexScans(sql: Sql): Promise<void> {
  await sql.query('set local enable_seqscan = off; set local enable_bitmapscan = off; set local enable_sort = off');
}

/** What PostgreSQL said about a statement that it refused. */
export interface DatabaseFault {
  code: string;
  message: string;
  detail: string | null;
  hint: string | null;
  constraint: string | null;
}

export function databaseFault(error: unknown): DatabaseFault | null {
  if (!(error instanceof Error) || !('code' in error) || !('severity' in error)) return null;
  const text = (key: string) => {
    const value: unknown = Reflect.get(error, key);
    return typeof value === 'string' ? value : null;
  };
  return {
    code: text('code') ?? 'XX000',
    message: error.message,
    detail: text('detail'),
    hint: text('hint'),
    constraint: text('constraint'),
  };
}

/** Whether a request held a value that cannot be stored, such as the zero character or a key too long to index. */
export const isUnstorable = (error: unknown) => /^(22|54)/.test(databaseFault(error)?.code ?? '');

/** The database could not take a request now; it may be sent again. */
export class DatabaseBusyError extends Error {
  override name = 'DatabaseBusyError';
}

/** The connection was lost, perhaps only after the commit: nobody knows whether the changes were stored. */
export class InterruptedError extends DatabaseBusyError {}

/** The transaction itself passed its deadline, so sending it again may only take as long again. */
export class TransactionTimeoutError extends DatabaseBusyError {}

export class ReplyTooLargeError extends Error {
  override name = 'ReplyTooLargeError';
  constructor() {
    super('This is too much to read at once.');
  }
}

export class DiskFullError extends Error {
  override name = 'DiskFullError';
  /** With room for others, it is the sender's own share that is used up. */
  constructor(hasRoomForOthers = false) {
    super(
      hasRoomForOthers
        ? "Little room is left on the server's disk. Together with what you have stored, this would take more than your share of it. Permanently deleting what you no longer need makes room."
        : "The server's disk is full. Nothing can be saved until there is room again.",
    );
  }
}
