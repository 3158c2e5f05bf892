import { constants } from 'node:fs';
import { access, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type pg from 'pg';
import type { Disk, Writer } from '../disk';
import { createPool } from './connectionPool';
import { type Database, DiskFullError } from './database';
import { restoreEmptyFolders } from './databaseFolder';
import { createSharedEngine, type SharedEngine, UNLIMITED } from './engineInterrupt';
import { EngineSocket } from './engineSocket';
import { findReusableBytes, runMaintenance } from './maintenance';
import { migrate, UpdateError } from './migrations';
import { type Attempt, type DatabaseOptions, PooledDatabase } from './pooledDatabase';
import { reasonOf } from './problemLog';

export interface EmbeddedOptions extends DatabaseOptions {
  disk?: Disk;
  /** Called when saving is refused for want of room, and when it works again. */
  onRefusal?: (isRefused: boolean) => void;
}

/**
 * Maintenance holds the one connection, so it waits for a pause in the writing, but not forever. Where room is short,
 * somebody waits for that of deleted texts.
 */
const MAINTENANCE = { checkMs: 5000, everyMs: 60_000, everyMsWhenFull: 10_000, pauseMs: 3000, latestMs: 10 * 60_000 };

/** How often the room is looked at while maintenance uses it up, and how often it may begin again. */
const WATCH_MS = 20;
const MOST_ROUNDS = 20;

/** So much of the reserve may be replaced by gaps inside the database's files. The log of a save needs the rest. */
const MOST_REUSED_BYTES = 120 * 2 ** 20;

/** Memory is slow the first time that it is used. The start takes that time, instead of somebody's first large query. */
const WARM_UP = `select count(type) from (select type from talvo_mindra.blocks order by id limit 3000) some_blocks;
  select count(*) from (select signature from search.pages limit 3000) some_pages where get_bit(signature, 0) = 1`;

interface Engine {
  socket?: EngineSocket;
  ended: Promise<void>;
}

/** Whether some of the files are closed to this user, as those that were made by one start as root. */
async function hasForbiddenFiles(folder: string): Promise<boolean> {
  try {
    for (const name of await readdir(folder, { recursive: true })) {
      await access(join(folder, name), constants.R_OK | constants.W_OK);
    }
    return false;
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'EACCES';
  }
}

/** The database in a folder, run by this process alone. */
export async function openEmbeddedDatabase(folder: string, options: EmbeddedOptions = {}): Promise<Database> {
  await restoreEmptyFolders(folder);
  const engine: Engine = { ended: Promise.resolve() };
  const shared = createSharedEngine();
  const stream = () => {
    const socket = new EngineSocket(folder, shared, engine.ended);
    engine.socket = socket;
    engine.ended = socket.ended;
    return socket;
  };
  // One connection, first come, first served. When it is given up, the pool opens the folder again.
  const pool = createPool(
    { stream, max: 1, idleTimeoutMillis: 0, user: 'postgres', database: 'postgres', ssl: false },
    options.onBackgroundError ?? console.error,
  );
  const database = new EmbeddedDatabase(pool, engine, shared, options);
  try {
    await migrate(pool);
    await pool.query(WARM_UP);
  } catch (error) {
    await database.close();
    const advice =
      options.disk?.hasRoom('service') === false
        ? 'The disk is full. Make room, and start the server again.'
        : (await hasForbiddenFiles(folder))
          ? 'Files in it belong to another user of this machine, as after a start as root. Give the whole data folder to the user that runs the server.'
          : error instanceof UpdateError
            ? 'Nothing in it has changed: the version that ran before this update can go on with it.'
            : 'If it is damaged or was copied in part, keep it aside and restore a backup of the data folder.';
    throw new Error(`The database in ${folder} cannot be opened: ${reasonOf(error)}\n${advice}`, { cause: error });
  }
  return database;
}

class EmbeddedDatabase extends PooledDatabase {
  readonly isEmbedded = true;
  readonly #disk: Disk | undefined;
  readonly #timer = setInterval(() => this.#maintainWhenDue(), MAINTENANCE.checkMs).unref();
  #maintenance = Promise.resolve();
  #maintainedAt = Date.now();
  #changedAt = 0;
  #reusableBytes = 0;
  #isRefusing = false;
  readonly #onRefusal: EmbeddedOptions['onRefusal'];

  constructor(
    pool: pg.Pool,
    private readonly engine: Engine,
    private readonly shared: SharedEngine,
    options: EmbeddedOptions,
  ) {
    super(pool, options);
    this.#disk = options.disk;
    this.#onRefusal = options.onRefusal;
    // A commit that was cut off may have been stored without its notice.
    pool.on('release', (isBroken) => isBroken && this.notifyGap());
  }

  async catchUp(): Promise<void> {}

  protected begin({ writer, account, maxReplyBytes }: Attempt): string[] {
    // The driver counts less than the engine sends, and has to see for itself that a reply is too large.
    Atomics.store(this.shared.maxReplyBytes, 0, Math.min(UNLIMITED, 1.25 * maxReplyBytes));
    // The engine does not survive a full disk, so it must never get there.
    return [this.#hasRoom(writer, account) ? 'begin' : 'begin read only'];
  }

  protected override translate(error: unknown, attempt: Attempt): unknown {
    const refusal = super.translate(error, attempt);
    return refusal instanceof DiskFullError ? new DiskFullError(this.#hasRoom(attempt.writer)) : refusal;
  }

  #hasRoom(writer: Writer, account?: string): boolean {
    if (!this.#disk) return true;
    if (writer !== 'user') return this.#disk.hasRoom(writer);
    const reused = Math.min(this.#reusableBytes, MOST_REUSED_BYTES);
    const hasRoom = this.#disk.hasRoom('user', -reused);
    if (hasRoom === this.#isRefusing) {
      this.#isRefusing = !hasRoom;
      this.#onRefusal?.(!hasRoom);
    }
    return hasRoom && this.#disk.hasRoom('user', -reused, account);
  }

  protected async commit(client: pg.ClientBase, last: string): Promise<void> {
    const results = await client.query<{ notices: string | null }>(
      `select notices.pending() as notices, ${last}; commit`,
    );
    const notices = [results].flat()[0]?.rows[0]?.notices;
    if (!notices) return;
    this.#changedAt = Date.now();
    this.notifyCommit(notices, new Date().toISOString());
  }

  protected async interrupt(): Promise<void> {
    this.engine.socket?.interrupt();
  }

  protected async shutDown(): Promise<void> {
    clearInterval(this.#timer);
    await this.#maintenance;
    await this.pool.end();
    await this.engine.ended;
  }

  #maintainWhenDue(): void {
    const age = Date.now() - this.#maintainedAt;
    const isQuiet = Date.now() - this.#changedAt > MAINTENANCE.pauseMs && this.pool.idleCount > 0;
    const pause = this.#hasRoom('user') ? MAINTENANCE.everyMs : MAINTENANCE.everyMsWhenFull;
    if (age < (isQuiet ? pause : MAINTENANCE.latestMs) || this.#disk?.hasRoom('service') === false) return;
    this.#maintainedAt = Date.now();
    this.#maintenance = this.#maintenance.then(() => this.#maintain()).catch(this.onBackgroundError);
  }

  async #maintain(): Promise<void> {
    const isDiskShort = this.#disk?.hasRoom('user') === false;
    if (!isDiskShort) return void (await runMaintenance(this.pool));
    for (let round = 0; round < MOST_ROUNDS && !(await this.#maintainWithinRoom()); round += 1);
    this.#reusableBytes = await findReusableBytes(this.pool);
  }

  /**
   * Looking through long texts can write a log as large as they are. Before that fills the disk, it is stopped, the log is
   * given back, and the next round goes on from there.
   */
  async #maintainWithinRoom(): Promise<boolean> {
    let isStopped = false;
    const watch = setInterval(() => {
      if (isStopped || this.#disk?.hasRoom('service') !== false) return;
      isStopped = true;
      void this.interrupt();
    }, WATCH_MS);
    try {
      await runMaintenance(this.pool, true);
      return true;
    } catch (error) {
      if (!isStopped) throw error;
      clearInterval(watch);
      await this.pool.query('checkpoint');
      return false;
    } finally {
      clearInterval(watch);
    }
  }
}
