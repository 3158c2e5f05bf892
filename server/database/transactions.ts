/*
 * Runs each piece of work in a database transaction of its own, under a caller's role, on a
 * connection from the pool. A request first passes the checks on closing and nesting, takes a turn
 * unless it is service work, gets a connection, then opens, works and commits against one
 * deadline. The statement queue keeps the order on that connection, and its open flag refuses
 * statements that come after the end. Subclasses say how to begin and commit, and report committed
 * changes or gaps to the listeners. Closing refuses new work first and shuts down after what has
 * begun is settled.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import pg from 'pg';
import { ConcurrencyLimit } from '../concurrencyLimit';
import { toDriverValues } from './connectionPool';
import {
  type Caller,
  type Database,
  DatabaseBusyError,
  DiskFullError,
  databaseFault,
  type RowChange,
  type Sql,
  TransactionTimeoutError,
} from './database';

export interface DatabaseOptions {
  /** How long one transaction may take; others wait for their turn for twice that time. */
  requestTimeoutMs?: number;
  /**
   * Gets the errors that no caller would otherwise see in full: a listener that throws, a failed
   * connect, a connection given up.
   */
  onBackgroundError?: (error: unknown) => void;
}

const REQUEST_TIMEOUT_MS = 30_000;

type Work<T> = (sql: Sql) => Promise<T>;
export type Role = 'authenticated' | 'anon' | 'service';

/** What the embedded and the external database share: transactions over a pool of connections, and their listeners. */
export abstract class PooledDatabase implements Database {
  abstract readonly isEmbedded: boolean;
  protected readonly onBackgroundError: (error: unknown) => void;
  protected readonly timeoutMs: number;
  readonly #commitListeners = new Set<(changes: RowChange[]) => void>();
  readonly #gapListeners = new Set<() => void>();
  /**
   * Follows the asynchronous calls of the work, so that a nested transaction is noticed without a
   * parameter passed down.
   */
  readonly #current = new AsyncLocalStorage<Transaction>();
  readonly #unfinished = new Set<Promise<unknown>>();
  readonly #turns: ConcurrencyLimit;
  #closing: Promise<void> | undefined;

  constructor(
    protected readonly pool: pg.Pool,
    options: DatabaseOptions,
  ) {
    // The pool serves first come, first served: without a limit for each account, a save would wait for every
    // request that somebody else has sent before it.
    this.#turns = new ConcurrencyLimit(Math.ceil(pool.options.max * 0.75));
    this.timeoutMs = options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    this.onBackgroundError = options.onBackgroundError ?? ((error) => console.error(error));
  }

  /** The statement that opens a transaction. */
  protected abstract begin(role: Role): string;
  /** Commits, and passes the transaction's change notices on. */
  protected abstract commit(client: pg.ClientBase): Promise<void>;
  /** Ends what runs in the background and the connections. */
  protected abstract shutDown(): Promise<void>;
  abstract catchUp(): Promise<void>;

  asUser<T>(caller: Caller, work: Work<T>): Promise<T> {
    return this.#run('authenticated', { sub: caller.userId, email: caller.email, api_key_id: caller.apiKeyId }, work);
  }

  asVisitor<T>(work: Work<T>): Promise<T> {
    return this.#run('anon', {}, work);
  }

  asService<T>(work: Work<T>): Promise<T> {
    return this.#run('service', {}, work);
  }

  onCommit(listener: (changes: RowChange[]) => void): () => void {
    this.#commitListeners.add(listener);
    return () => this.#commitListeners.delete(listener);
  }

  onChange(listener: (change: RowChange) => void): () => void {
    return this.onCommit((changes) => changes.forEach(listener));
  }

  onGap(listener: () => void): () => void {
    this.#gapListeners.add(listener);
    return () => this.#gapListeners.delete(listener);
  }

  close(): Promise<void> {
    // A failed transaction must not prevent the shutdown, hence `allSettled`. The set can be read
    // once here, because `#run` adds nothing after `#closing` is set.
    this.#closing ??= Promise.allSettled(this.#unfinished).then(() => this.shutDown());
    return this.#closing;
  }

  /** `notices` holds one JSON text a line, as `notices.pending()` gives them. */
  protected notifyCommit(notices: string, commitTimestamp: string): void {
    // An empty text would still split into one line, and parsing that throws.
    if (notices === '' || this.#commitListeners.size === 0) return;
    const changes = notices
      .trimEnd()
      .split('\n')
      .map((line): RowChange => ({ ...JSON.parse(line), commitTimestamp }));
    for (const listener of this.#commitListeners) this.#call(() => listener(changes));
  }

  protected notifyGap(): void {
    for (const listener of this.#gapListeners) this.#call(listener);
  }

  /**
   * One listener that throws neither keeps the others from being told nor makes a committed
   * transaction look failed.
   */
  #call(listener: () => void): void {
    try {
      listener();
    } catch (error) {
      this.onBackgroundError(error);
    }
  }

  #run<T>(role: Role, claims: { sub?: string; [claim: string]: unknown }, work: Work<T>): Promise<T> {
    if (this.#closing) return Promise.reject(new DatabaseBusyError('The workspace is shutting down.'));
    // Waiting for a second connection while holding the first could block the pool for good. Once
    // the outer transaction has ended, work that it left behind may start a new one.
    if (this.#current.getStore()?.isOpen) {
      return Promise.reject(new Error('A transaction cannot wait for another one inside itself: pass `sql` on.'));
    }
    // `set` takes no parameters, so the claims are written into the statement as a quoted literal.
    // The role comes last and wins over a claim of that name.
    const literal = pg.escapeLiteral(JSON.stringify({ ...claims, role }));
    // `set local` ends with the transaction, so the connection returns to the pool without this
    // identity. Service work keeps the connection's own role.
    const identity = role === 'service' ? '' : `; set local role ${role}; set local request.jwt.claims = ${literal}`;
    // Taken before the turn, so that waiting for a turn and waiting for a connection count
    // together.
    const askedAt = Date.now();
    const transact = () => this.#transaction(role, identity, work, askedAt);
    const result = (role === 'service' ? transact() : this.#turns.run(transact, claims.sub)).finally(() =>
      this.#unfinished.delete(result),
    );
    this.#unfinished.add(result);
    return result;
  }

  async #connect(askedAt: number): Promise<pg.PoolClient> {
    const client = await this.pool.connect().catch((cause) => {
      this.onBackgroundError(cause);
      throw new DatabaseBusyError('The database cannot be reached. Please try again.', { cause });
    });
    // With the default of 30 seconds, a request that got its connection after 61 seconds is
    // refused. The connection has to go back first, or the pool would lose it.
    if (Date.now() - askedAt <= 2 * this.timeoutMs) return client;
    client.release();
    throw new DatabaseBusyError('The workspace is busy. Please try again.');
  }

  async #transaction<T>(role: Role, identity: string, work: Work<T>, askedAt: number): Promise<T> {
    const client = await this.#connect(askedAt);
    const transaction = new Transaction(client);
    let timer: NodeJS.Timeout | undefined;
    // Made once, because the code below recognises the timeout by comparing with this very object.
    const tooLong = new TransactionTimeoutError('The request took too long and was stopped.');
    // One timer covers opening, work and commit together; time spent waiting for the connection is
    // not part of it.
    const deadline = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(tooLong), this.timeoutMs);
    });
    const inTime = <Value>(step: Promise<Value>) => Promise.race([step, deadline]);
    let isUsable = true;
    try {
      await inTime(transaction.send(() => client.query(this.begin(role) + identity)));
      const value = await inTime(this.#current.run(transaction, () => work(transaction.sql)));
      // Closed before the commit is queued: statements already sent still run ahead of it, and a
      // later one is rejected instead of reaching a connection that may serve somebody else.
      transaction.isOpen = false;
      await inTime(transaction.send(() => this.commit(client)));
      return value;
    } catch (error) {
      transaction.isOpen = false;
      // A statement that is still running can only be stopped with its connection; the pool then opens a new one.
      const isStuck = error === tooLong && transaction.isBusy;
      // Queued like any statement, so it runs after those that the work has sent without awaiting
      // them.
      const rollback = () => transaction.send(() => client.query('rollback'));
      // A stuck connection gets no rollback, which would only wait behind the running statement.
      // If the time ran out between two statements, nothing is pending and the connection can be
      // kept.
      isUsable = !isStuck && (await succeedsWithin(this.timeoutMs, rollback()));
      if (isUsable) throw translate(error);
      this.onBackgroundError(new Error('A database connection was given up and is opened again.', { cause: error }));
      throw error === tooLong ? error : new DatabaseBusyError('The database was interrupted. Please try again.');
    } finally {
      clearTimeout(timer);
      // Passing true makes the pool destroy the connection instead of lending it out again.
      client.release(!isUsable);
    }
  }
}

/** The statements of one transaction, sent one after the other. */
class Transaction {
  isOpen = true;
  #last: Promise<unknown> = Promise.resolve();
  /**
   * Counts the statements that wait as well as the one that runs.
   */
  #pending = 0;

  constructor(private readonly client: pg.ClientBase) {}

  get isBusy(): boolean {
    return this.#pending > 0;
  }

  readonly sql: Sql = {
    query: (text, params = []) => {
      if (!this.isOpen) return Promise.reject(new Error('This transaction has already ended.'));
      return this.send(
        async () => (await this.client.query(text, await toDriverValues(this.client, text, params))).rows ?? [],
      );
    },
  };

  send<T>(statement: () => Promise<T>): Promise<T> {
    this.#pending += 1;
    const result = this.#last.then(statement).finally(() => {
      this.#pending -= 1;
    });
    // The tail of the queue never rejects. Otherwise one failed statement would keep all later
    // ones from running, the rollback among them. The caller still gets the error through
    // `result`.
    this.#last = result.catch(() => {});
    return result;
  }
}

/**
 * Never rejects: a failure and a timeout both give false, and whichever comes first decides. The
 * work itself is not stopped by the timeout.
 */
function succeedsWithin(milliseconds: number, work: Promise<unknown>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, milliseconds, false);
    work
      .then(
        () => resolve(true),
        () => resolve(false),
      )
      .finally(() => clearTimeout(timer));
  });
}

/**
 * These three are PostgreSQL's SQLSTATE codes.
 */
const READ_ONLY = '25006';
const DISK_FULL = '53100';
const DEADLOCK = '40P01';

function translate(error: unknown): unknown {
  const code = databaseFault(error)?.code;
  if (code === DISK_FULL || code === READ_ONLY) return new DiskFullError();
  if (code === DEADLOCK) return new DatabaseBusyError('Somebody else changed the same things. Please try again.');
  return error;
}
