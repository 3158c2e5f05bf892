import { AsyncLocalStorage } from 'node:async_hooks';
import { PGlite } from '@electric-sql/pglite';
import { DurableFolder, durableStart } from './durableFolder';
import { runMaintenance } from './maintenance';
import { migrate } from './migrations';

export interface Sql {
  /** Values go into `params`; the text itself never contains anything that came from outside. */
  query<Row = Record<string, unknown>>(text: string, params?: unknown[]): Promise<Row[]>;
}

export interface Caller {
  userId: string;
  email: string | null;
  accessToken?: string;
}

export interface RowChange {
  schema: string;
  table: string;
  type: 'INSERT' | 'UPDATE' | 'DELETE';
  record: Record<string, unknown> | null;
  old: Record<string, unknown> | null;
  commitTimestamp: string;
}

export interface Database {
  /** Whether the database runs inside this process, which is then its only user. */
  readonly isEmbedded: boolean;
  /** One transaction as the role `authenticated` with the caller's id: row-level security decides. */
  asUser<T>(caller: Caller, work: (sql: Sql) => Promise<T>): Promise<T>;
  /** One transaction as the role `anon`, which sees what anyone on the network may see. */
  asVisitor<T>(work: (sql: Sql) => Promise<T>): Promise<T>;
  /** One transaction with full rights: sign-in, set-up, background work only. */
  asService<T>(work: (sql: Sql) => Promise<T>): Promise<T>;
  /** Every committed change of the followed tables, once, in order. */
  onChange(listener: (change: RowChange) => void): () => void;
  /** The same, with all changes of one transaction at once. */
  onCommit(listener: (changes: RowChange[]) => void): () => void;
  close(): Promise<void>;
}

/** Waits until no other transaction, in any process, holds the lock of this name, and holds it until this one ends. */
export async function lock(sql: Sql, name: string): Promise<void> {
  await sql.query('select pg_advisory_xact_lock(hashtextextended($1, 0))', [name]);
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

/** Whether a request held a value that cannot be stored, such as the zero character or a date that is none. */
export const isUnstorable = (error: unknown) => databaseFault(error)?.code.startsWith('22') ?? false;

/** The database had no time for a request within its limit; the request changed nothing. */
export class DatabaseBusyError extends Error {
  override name = 'DatabaseBusyError';
}

export interface DatabaseOptions {
  /** How long one request may hold the database; the next ones wait for twice that time. */
  requestTimeoutMs?: number;
  onBackgroundError?: (error: unknown) => void;
}

const REQUEST_TIMEOUT_MS = 30_000;
const UPKEEP_MS = 60_000;

/** Times as the JSON functions of PostgreSQL write them, so that a row looks the same through every door. */
function isoTimestamp(text: string): string {
  const iso = text.replace(' ', 'T');
  return /[+-]\d\d$/.test(iso) ? `${iso}:00` : iso;
}

const parsers = {
  1082: (text: string) => text,
  1114: isoTimestamp,
  1184: isoTimestamp,
  1700: (text: string) => Number(text),
};

export async function openDatabase(folder: string, options: DatabaseOptions = {}): Promise<Database> {
  const engine = await PGlite.create({ fs: new DurableFolder(folder), startParams: durableStart, parsers });
  await engine.exec("set timezone to 'UTC'");
  await migrate(engine);
  return new PgliteDatabase(engine, options);
}

class PgliteDatabase implements Database {
  readonly isEmbedded = true;
  readonly #engine: PGlite;
  readonly #timeoutMs: number;
  readonly #onBackgroundError: (error: unknown) => void;
  readonly #listeners = new Set<(changes: RowChange[]) => void>();
  readonly #inside = new AsyncLocalStorage<{ open: boolean }>();
  /** Settled when every transaction asked for so far has ended: first come, first served. */
  #turn: Promise<void> = Promise.resolve();
  #closed = false;

  readonly #upkeep = setInterval(() => this.#keepUp(), UPKEEP_MS).unref();

  constructor(engine: PGlite, options: DatabaseOptions) {
    this.#engine = engine;
    this.#timeoutMs = options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    this.#onBackgroundError = options.onBackgroundError ?? ((error) => console.error(error));
  }

  asUser<T>(caller: Caller, work: (sql: Sql) => Promise<T>): Promise<T> {
    const claims = { sub: caller.userId, email: caller.email, role: 'authenticated' };
    return this.#enqueue(work, ['authenticated', JSON.stringify(claims)]);
  }

  asVisitor<T>(work: (sql: Sql) => Promise<T>): Promise<T> {
    return this.#enqueue(work, ['anon', JSON.stringify({ role: 'anon' })]);
  }

  asService<T>(work: (sql: Sql) => Promise<T>): Promise<T> {
    return this.#enqueue(work, null);
  }

  onCommit(listener: (changes: RowChange[]) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  onChange(listener: (change: RowChange) => void): () => void {
    return this.onCommit((changes) => changes.forEach(listener));
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    clearInterval(this.#upkeep);
    await this.#turn;
    await this.#engine.close();
  }

  #enqueue<T>(work: (sql: Sql) => Promise<T>, identity: [role: string, claims: string] | null): Promise<T> {
    if (this.#closed) return Promise.reject(new DatabaseBusyError('The workspace is shutting down.'));
    if (this.#inside.getStore()?.open) {
      return Promise.reject(new Error('A transaction cannot wait for another one inside itself: pass `sql` on.'));
    }
    const asked = Date.now();
    return this.#next(() => {
      if (Date.now() - asked > 2 * this.#timeoutMs) {
        throw new DatabaseBusyError('The workspace is busy. Please try again.');
      }
      return this.#transaction(work, identity);
    });
  }

  #next<T>(run: () => Promise<T>): Promise<T> {
    const result = this.#turn.then(run);
    this.#turn = result.then(
      () => undefined,
      () => undefined,
    );
    return result;
  }

  async #keepUp(): Promise<void> {
    try {
      await this.#next(() => runMaintenance(this.#engine));
    } catch (error) {
      this.#onBackgroundError(error);
    }
  }

  async #transaction<T>(work: (sql: Sql) => Promise<T>, identity: [string, string] | null): Promise<T> {
    const engine = this.#engine;
    const state = { open: true };
    const running = new Set<Promise<unknown>>();
    const sql: Sql = {
      query: async <Row>(text: string, params?: unknown[]) => {
        if (!state.open) throw new Error('This transaction has already ended.');
        const query = engine.query<Row>(text, params);
        running.add(query);
        try {
          return (await query).rows;
        } catch (error) {
          // The engine adds the values to its errors: passwords, keys and what people write have no place in a log.
          if (error instanceof Error) Reflect.deleteProperty(error, 'params');
          throw error;
        } finally {
          running.delete(query);
        }
      },
    };

    let timer: NodeJS.Timeout | undefined;
    const tooLong = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => reject(new DatabaseBusyError('The request took too long and was undone.')),
        this.#timeoutMs,
      );
    });
    await engine.exec('begin');
    try {
      if (identity) {
        await engine.query("select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)", identity);
      }
      const value = await Promise.race([this.#inside.run(state, () => work(sql)), tooLong]);
      state.open = false;
      await Promise.allSettled(running);
      const [announced] = await engine.exec('select notices.pending() as changes; commit');
      this.#notify(announced?.rows[0]?.changes);
      return value;
    } catch (error) {
      state.open = false;
      await Promise.allSettled(running);
      await engine.exec('rollback');
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  #notify(announced: unknown): void {
    if (typeof announced !== 'string' || announced === '' || this.#listeners.size === 0) return;
    const commitTimestamp = new Date().toISOString();
    const changes = announced
      .trimEnd()
      .split('\n')
      .map((line): RowChange => ({ ...JSON.parse(line), commitTimestamp }));
    for (const listener of this.#listeners) {
      try {
        listener(changes);
      } catch (error) {
        this.#onBackgroundError(error);
      }
    }
  }
}
