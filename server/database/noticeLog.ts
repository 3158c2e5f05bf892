import pg from 'pg';
import { DatabaseBusyError } from './database';

const CHANNEL = 'talvo_mindra_changes';
/** The log is also read without a signal, because the process that should have sent one may have died. */
const POLL_MS = 1000;
const KEPT_MINUTES = 10;
/** After this long without a read, entries may have been pruned unseen. */
const GAP_MS = (KEPT_MINUTES / 2) * 60_000;
const PRUNE_MS = 60_000;
const TIMEOUT_MS = 15_000;

interface Listeners {
  onCommit(notices: string, committedAt: string): void;
  onGap(): void;
  onError(error: unknown): void;
}

/**
 * Follows the change notices that all processes write to `notices.log`. Transactions commit out of the order of their
 * numbers, so the place in the log is a snapshot: new is what the snapshot of the last read could not see.
 */
export class NoticeLog {
  #client: pg.Client | null = null;
  #snapshot: string | null = null;
  #readAt = Date.now();
  #prunedAt = Date.now();
  #running: Promise<unknown> = Promise.resolve();
  #queued: Promise<void> | null = null;
  #hasNews = false;
  #isClosed = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly config: pg.ClientConfig,
    private readonly listeners: Listeners,
  ) {}

  /** Passes on everything that was committed before this call. Calls during a read share the next one. */
  read(): Promise<void> {
    this.#queued ??= this.#running.then(() => {
      this.#queued = null;
      return this.#readNow();
    });
    this.#running = this.#queued.catch(() => {});
    return this.#queued;
  }

  /** Signals a commit to every process. Sent inside the transaction, the signal would make all commits queue up. */
  announce(): void {
    this.#hasNews = true;
    this.#readSoon();
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#running;
    clearTimeout(this.#timer);
    await this.#client?.end();
  }

  /** A failed read has been logged, and the next one makes up for it. */
  readonly #readSoon = () => void this.read().catch(() => {});

  async #readNow(): Promise<void> {
    if (this.#isClosed) return;
    clearTimeout(this.#timer);
    try {
      const client = this.#client ?? (await this.#connect());
      if (this.#hasNews) {
        this.#hasNews = false;
        await client.query(`notify ${CHANNEL}`);
      }
      await this.#deliver(client);
      await this.#prune(client);
    } catch (cause) {
      void this.#client?.end();
      this.#client = null;
      this.listeners.onError(cause);
      throw new DatabaseBusyError('The database cannot be reached. Please try again.', { cause });
    } finally {
      this.#timer = setTimeout(this.#readSoon, POLL_MS).unref();
    }
  }

  async #connect(): Promise<pg.Client> {
    const client = new pg.Client({ ...this.config, connectionTimeoutMillis: TIMEOUT_MS, query_timeout: TIMEOUT_MS });
    this.#client = client;
    client.on('error', () => {
      if (this.#client === client) this.#client = null;
    });
    await client.connect();
    const { rows } = await client.query<{ pid: number }>('select pg_backend_pid() as pid');
    client.on('notification', ({ processId }) => processId !== rows[0]?.pid && this.#readSoon());
    await client.query(`listen ${CHANNEL}`);
    return client;
  }

  async #deliver(client: pg.Client): Promise<void> {
    const hasGap = this.#snapshot !== null && Date.now() - this.#readAt > GAP_MS;
    const { rows } = await client.query<{ snapshot: string; notices: string | null; committed_at: Date }>(
      `select snapshot, notices, committed_at
       from (select pg_current_snapshot()::text as snapshot) current
         left join notices.log on transaction_id >= pg_snapshot_xmin($1::pg_snapshot)
           and not pg_visible_in_snapshot(transaction_id, $1::pg_snapshot)
       order by id`,
      [hasGap ? null : this.#snapshot],
    );
    this.#snapshot = rows[0]?.snapshot ?? null;
    this.#readAt = Date.now();
    if (hasGap) this.listeners.onGap();
    for (const { notices, committed_at } of rows) {
      if (notices) this.listeners.onCommit(notices, committed_at.toISOString());
    }
  }

  async #prune(client: pg.Client): Promise<void> {
    if (Date.now() - this.#prunedAt < PRUNE_MS) return;
    this.#prunedAt = Date.now();
    await client.query(
      `delete from notices.log where id in (
         select id from notices.log where committed_at < now() - make_interval(mins => $1) for update skip locked)`,
      [KEPT_MINUTES],
    );
  }
}
