import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import pg from 'pg';
import type { Writer } from '../disk';
import { ConcurrencyLimit } from '../shares/waiting';
import {
  type Caller,
  type ChangeOptions,
  type Database,
  DatabaseBusyError,
  DiskFullError,
  databaseFault,
  InterruptedError,
  type NamedChange,
  type RowChange,
  type Sql,
  type TransactionOptions,
  TransactionTimeoutError,
} from './database';
import { MAX_REPLY_BYTES, Transaction } from './transaction';

export interface DatabaseOptions {
  /** How long one transaction may take; others wait for their turn for twice that time. */
  requestTimeoutMs?: number;
  onBackgroundError?: (error: unknown) => void;
}

const REQUEST_TIMEOUT_MS = 30_000;
/** Who has kept others waiting this long lets them go first for a moment. */
const LONG_TURN_MS = 40;
const REST_MS = 20;
/** How long work that gives way may keep others waiting at its first attempt. */
const FIRST_PATIENCE_MS = 150;
/**
 * The same for further attempts. Our own requests take a few hundred at most, but on a slow machine more: they are refused
 * last, and what only reads as much as its sender likes first.
 */
const LATER_PATIENCE_MS = { read: [300, 600], save: [300, 600, 3000], own: [300, 600, 15_000] };
/** How often it is checked whether somebody waits. */
const CHECK_MS = 50;
/** A statement that does not end so soon after its interruption is stopped along with its connection. */
const INTERRUPTION_MS = 2000;
/** A kept plan that reads a whole table is good while that is small, and the statistics follow minutes later. */
const REPLAN_AFTER_CHANGES = 1000;

type Work<T> = (sql: Sql) => Promise<T>;
type Claims = { sub?: string; [claim: string]: unknown };
type Role = 'authenticated' | 'anon' | 'service';
type RunOptions = TransactionOptions & { turnOf?: string; writer?: Writer; change?: NamedChange; waited?: number };

export interface Attempt {
  askedAt: number;
  writer: Writer;
  /** Whose request it is; undefined for visitors and services. */
  account: string | undefined;
  maxReplyBytes: number;
  /** How long it may keep others waiting; no limit for what is done as a whole. */
  patienceMs?: number;
  /** Whether that also holds once it has written something. */
  givesWay: boolean;
  /** Called when others waited for it, and for long. */
  onLongTurn: () => void;
  /** Noted together with what the transaction changes. */
  change?: NamedChange;
  waited?: number;
}

/** What the embedded and the external database share: transactions over a pool of connections, and their listeners. */
export abstract class PooledDatabase implements Database {
  abstract readonly isEmbedded: boolean;
  protected readonly onBackgroundError: (error: unknown) => void;
  protected readonly timeoutMs: number;
  readonly #commitListeners = new Set<(changes: RowChange[]) => void>();
  readonly #gapListeners = new Set<() => void>();
  readonly #current = new AsyncLocalStorage<Transaction>();
  readonly #unfinished = new Set<Promise<unknown>>();
  /** For each account, and for each kind of service. */
  readonly #turns: ConcurrencyLimit;
  /** For all accounts together: the rest of the connections is left to sign-ins, jobs and whoever asks for the health. */
  readonly #places: ConcurrencyLimit;
  /** For work that is known to take long: one at a time, whichever account it is of. */
  readonly #longWork = new ConcurrencyLimit({ all: 1 });
  /** How many rows had changed when each connection last dropped its plans. */
  readonly #plannedAt = new WeakMap<pg.ClientBase, number>();
  #changeCount = 0;
  #closing: Promise<void> | undefined;

  constructor(
    protected readonly pool: pg.Pool,
    options: DatabaseOptions,
  ) {
    // The pool serves first come, first served: without a limit for each account, a save would wait for every
    // request that somebody else has sent before it.
    this.#turns = new ConcurrencyLimit({ ofAccount: Math.ceil(pool.options.max * 0.25) });
    this.#places = new ConcurrencyLimit({ all: Math.ceil(pool.options.max * 0.75) });
    this.timeoutMs = options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    this.onBackgroundError = options.onBackgroundError ?? ((error) => console.error(error));
  }

  /** The statements that open a transaction. */
  protected abstract begin(options: Attempt): string[];
  /** Commits, and passes the transaction's change notices on. The expression `last` is called just before. */
  protected abstract commit(client: pg.ClientBase, last: string): Promise<void>;
  /** Ends the running statement of a connection. A later statement is not ended any more once this has resolved. */
  protected abstract interrupt(client: pg.ClientBase): Promise<void>;
  /** Ends what runs in the background and the connections. */
  protected abstract shutDown(): Promise<void>;
  abstract catchUp(): Promise<void>;

  async asUser<T>(caller: Caller, work: Work<T>, { onRepeat, part, ...options }: ChangeOptions<T> = {}): Promise<T> {
    const { userId: sub, email, apiKeyId, sessionId, window, waited, change } = caller;
    const claims = { sub, email, api_key_id: apiKeyId, session_id: sessionId, window };
    const writer = caller.onlyDeletes ? 'deletion' : 'user';
    const run = <R>(task: Work<R>, named?: NamedChange) =>
      this.#run('authenticated', claims, task, { ...options, writer, change: named, waited });
    if (!change || !onRepeat) return run(work);
    const name = part ? `${change.name} ${part}` : change.name;
    try {
      return await run(work, { ...change, name });
    } catch (error) {
      // Whoever was told that the server is busy sends it again.
      if (error instanceof DatabaseBusyError && !(error instanceof InterruptedError)) throw error;
      const find = (sql: Sql) => sql.query('select from talvo_mindra.named_changes where name = $1', [name]);
      if ((await run(find)).length === 0) throw error;
      return run(onRepeat);
    }
  }

  asVisitor<T>(work: Work<T>, options?: TransactionOptions): Promise<T> {
    return this.#run('anon', {}, work, options);
  }

  asService<T>(work: Work<T>, turnOf = 'service', writer: Writer = 'service'): Promise<T> {
    return this.#run('service', {}, work, { turnOf, writer });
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
    this.#closing ??= Promise.allSettled(this.#unfinished).then(() => this.shutDown());
    return this.#closing;
  }

  /** `notices` holds one JSON text a line, as `notices.pending()` gives them. */
  protected notifyCommit(notices: string, commitTimestamp: string): void {
    if (notices === '' || this.#commitListeners.size === 0) return;
    const changes = notices
      .trimEnd()
      .split('\n')
      .map((line): RowChange => {
        const notice: Omit<RowChange, 'commitTimestamp' | 'size'> = JSON.parse(line);
        const size = Object.values(notice.leftOut ?? {}).reduce((sum, bytes) => sum + bytes, line.length);
        return { ...notice, commitTimestamp, size };
      });
    this.#changeCount += changes.length;
    for (const listener of this.#commitListeners) this.#call(() => listener(changes));
  }

  protected notifyGap(): void {
    for (const listener of this.#gapListeners) this.#call(listener);
  }

  #call(listener: () => void): void {
    try {
      listener();
    } catch (error) {
      this.onBackgroundError(error);
    }
  }

  async #run<T>(role: Role, claims: Claims, work: Work<T>, options: RunOptions = {}): Promise<T> {
    const { givesWay = false, isWanted, isSave = false, turnOf = claims.sub, writer = 'user' } = options;
    const maxReplyBytes = role === 'service' ? Number.POSITIVE_INFINITY : (options.maxReplyBytes ?? MAX_REPLY_BYTES);
    if (this.#closing) throw new DatabaseBusyError('The workspace is shutting down.');
    if (this.#current.getStore()?.isOpen) {
      throw new Error('A transaction cannot wait for another one inside itself: pass `sql` on.');
    }
    const literal = pg.escapeLiteral(JSON.stringify({ ...claims, role }));
    const identity = role === 'service' ? [] : [`set local role ${role}`, `set local request.jwt.claims = ${literal}`];
    const askedAt = Date.now();
    let mustRest = false;
    const onLongTurn = () => {
      mustRest = true;
    };
    const attempt = async (patienceMs?: number) => {
      if (isWanted?.() === false) throw new DatabaseBusyError('Nobody waits for the answer any more.');
      const { change, waited } = options;
      const kind = { account: claims.sub, writer, maxReplyBytes, givesWay, change, waited };
      return this.#transaction(identity, work, { ...kind, askedAt, patienceMs, onLongTurn });
    };
    const rank = () => (isSave ? 0 : 1);
    // With one connection for all, saves wait right in front of it: it then never stands idle between two of them.
    const needsPlace = role !== 'service' && !(this.isEmbedded && isSave);
    const inPlace = (patienceMs?: number) =>
      needsPlace ? this.#places.run(() => attempt(patienceMs), '', rank) : attempt(patienceMs);
    const isWhole = role === 'service' || (isSave && !givesWay);
    const patience = LATER_PATIENCE_MS[givesWay ? (isSave ? 'save' : 'read') : 'own'];
    const transact = () => (isWhole ? inPlace() : this.#repeatAfterOthers(inPlace, patience, turnOf));
    const result = new Promise<Awaited<ReturnType<typeof transact>>>((resolve, reject) => {
      const transactAndRest = async () => {
        const done = transact();
        resolve(done);
        await done.catch(() => {});
        // The account's next transaction rests, and not the answer.
        if (mustRest) await sleep(REST_MS);
      };
      this.#turns.run(transactAndRest, turnOf, rank).catch(reject);
    });
    this.#unfinished.add(result);
    const { value, followUps } = await result.finally(() => this.#unfinished.delete(result));
    for (const followUp of followUps) await followUp((next) => this.#run(role, claims, next, { writer }));
    return value;
  }

  async #repeatAfterOthers<T>(
    attempt: (patienceMs: number) => Promise<T>,
    laterPatienceMs: number[],
    turnOf?: string,
  ): Promise<T> {
    let result = attempt(FIRST_PATIENCE_MS);
    for (const patienceMs of laterPatienceMs) {
      result = result.catch((error) => {
        if (!(error instanceof GaveWayError)) throw error;
        return this.#longWork.run(async () => {
          const startedAt = performance.now();
          // What it has kept waiting gets as much time before the next of its kind: a save takes several transactions.
          return attempt(patienceMs).catch(async (cause) => {
            if (cause instanceof GaveWayError) await sleep(performance.now() - startedAt);
            throw cause;
          });
        }, turnOf);
      });
    }
    return result;
  }

  /** What to tell whoever sent the request that failed. */
  protected translate(error: unknown, _: Attempt): unknown {
    return translate(error);
  }

  async #connect(askedAt: number): Promise<pg.PoolClient> {
    const client = await this.pool.connect().catch((cause) => {
      this.onBackgroundError(cause);
      throw new DatabaseBusyError('The database cannot be reached. Please try again.', { cause });
    });
    if (Date.now() - askedAt <= 2 * this.timeoutMs) return client;
    client.release();
    throw new DatabaseBusyError('The workspace is busy. Please try again.');
  }

  #replan(client: pg.ClientBase): string[] {
    if (this.#changeCount - (this.#plannedAt.get(client) ?? 0) < REPLAN_AFTER_CHANGES) return [];
    this.#plannedAt.set(client, this.#changeCount);
    return ['discard plans'];
  }

  async #transaction<T>(identity: string[], work: Work<T>, options: Attempt) {
    const { askedAt, change, maxReplyBytes, patienceMs, waited } = options;
    const client = await this.#connect(askedAt);
    const startedAt = performance.now();
    const opening = () => [...this.begin(options), ...this.#replan(client), ...identity];
    const transaction = new Transaction(client, opening, maxReplyBytes, waited);
    let timer: NodeJS.Timeout | undefined;
    const tooLong = new TransactionTimeoutError('The request took too long and was stopped.');
    const deadline = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(tooLong), this.timeoutMs);
    });
    const inTime = <Value>(step: Promise<Value>) => Promise.race([step, deadline]);
    let interruption: Promise<void> | null = null;
    // One can be lost, and is repeated then.
    const interrupt = () => {
      interruption ??= this.interrupt(client)
        .catch(this.onBackgroundError)
        .finally(() => {
          interruption = null;
        });
      return interruption;
    };
    const isWaitedFor = () => this.pool.waitingCount > 0 || this.#places.hasWaiting || this.#longWork.hasWaiting;
    const giveWay = () => {
      const isPatient = performance.now() - startedAt < (patienceMs ?? Number.POSITIVE_INFINITY);
      const mayStop = options.givesWay || !transaction.hasWritten;
      if (!isPatient && mayStop && isWaitedFor() && transaction.isBusy) void interrupt();
    };
    const watch = patienceMs === undefined ? undefined : setInterval(giveWay, CHECK_MS);
    let isUsable = true;
    try {
      const value = await inTime(this.#current.run(transaction, () => work(transaction.sql)));
      transaction.isOpen = false;
      clearInterval(watch);
      await interruption;
      // Along with the commit, as a round trip takes longer than most statements.
      await inTime(transaction.finish(() => this.commit(client, change ? noteOf(change) : 'null')));
      return { value, followUps: transaction.followUps };
    } catch (error) {
      transaction.isOpen = false;
      clearInterval(watch);
      // A statement that cannot be interrupted is stopped with its connection; the pool then opens a new one.
      const isStuck = error === tooLong && transaction.isBusy;
      await (isStuck ? interrupt() : interruption);
      const rollback = transaction.send(() => client.query('rollback'));
      isUsable = await succeedsWithin(isStuck ? INTERRUPTION_MS : this.timeoutMs, rollback);
      if (isUsable) throw this.translate(error, options);
      this.onBackgroundError(new Error('A database connection was given up and is opened again.', { cause: error }));
      throw error === tooLong ? error : new InterruptedError('The database was interrupted. Please try again.');
    } finally {
      clearTimeout(timer);
      if (isWaitedFor() && performance.now() - startedAt > LONG_TURN_MS) options.onLongTurn();
      client.release(!isUsable);
    }
  }
}

const noteOf = ({ name, replaced }: NamedChange) =>
  `talvo_mindra.note_change(${pg.escapeLiteral(name)}, array[${replaced.map(pg.escapeLiteral).join()}]::text[])`;

/** The work was interrupted because others waited for it. */
class GaveWayError extends TransactionTimeoutError {}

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

const READ_ONLY = '25006';
const DISK_FULL = '53100';
const DEADLOCK = '40P01';
const INTERRUPTED = '57014';

function translate(error: unknown): unknown {
  const code = databaseFault(error)?.code;
  if (code === DISK_FULL || code === READ_ONLY) return new DiskFullError();
  if (code === INTERRUPTED) return new GaveWayError('The request took too long while others waited, and was stopped.');
  if (code === DEADLOCK) return new DatabaseBusyError('Somebody else changed the same things. Please try again.');
  return error;
}
