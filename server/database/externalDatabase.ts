/*
 * Reaches a PostgreSQL server through a pool of connections. Opening migrates first, then reads
 * the notice log, and hands the database out when both have worked. The class supplies how a
 * transaction begins, commits, is interrupted and shut down. Commits and gaps come back through
 * the notice log, which passes them to the base class.
 */
import type pg from 'pg';
import { createPool } from './connectionPool';
import { type Database, databaseFault } from './database';
import { migrate } from './migrations';
import { NoticeLog } from './noticeLog';
import { type DatabaseOptions, PooledDatabase } from './pooledDatabase';
import { reasonOf } from './problemLog';

const MAX_CONNECTIONS = 16;
const NOT_PERMITTED = '42501';

/** A PostgreSQL server, which any number of processes may share. */
export async function openExternalDatabase(url: string, options: DatabaseOptions = {}): Promise<Database> {
  const config = { connectionString: url, keepAlive: true, connectionTimeoutMillis: 60_000 };
  const pool = createPool({ ...config, max: MAX_CONNECTIONS }, options.onBackgroundError ?? console.error);
  const database = new ExternalDatabase(pool, config, options);
  try {
    await migrate(pool);
    await database.catchUp();
  } catch (error) {
    await database.close();
    const hint = databaseFault(error)?.code === NOT_PERMITTED ? '. Its user must own it and have CREATEROLE.' : '';
    throw new Error(`The database of DATABASE_URL cannot be used: ${reasonOf(error)}${hint}`, { cause: error });
  }
  return database;
}

class ExternalDatabase extends PooledDatabase {
  readonly isEmbedded = false;
  readonly #notices: NoticeLog;
  /** Must have a connection when all others are busy. */
  readonly #canceling: pg.Pool;

  constructor(pool: pg.Pool, config: pg.ClientConfig, options: DatabaseOptions) {
    super(pool, options);
    this.#canceling = createPool({ ...config, max: 1 }, this.onBackgroundError);
    this.#notices = new NoticeLog(config, {
      onCommit: (notices, committedAt) => this.notifyCommit(notices, committedAt),
      onGap: () => this.notifyGap(),
      onError: this.onBackgroundError,
    });
  }

  catchUp(): Promise<void> {
    return this.#notices.read();
  }

  protected begin(): string[] {
    // Our own deadline fires first. These timeouts release the locks if this process hangs or dies.
    const limit = this.timeoutMs + 1000;
    // What is set local ends with the transaction, so these limits do not follow the connection
    // back into the pool. A timeoutMs of 5000 gives 6000 ms on the server.
    return [
      'begin isolation level read committed',
      `set local statement_timeout = ${limit}`,
      `set local idle_in_transaction_session_timeout = ${limit}`,
    ];
  }

  protected async commit(client: pg.ClientBase, last: string): Promise<void> {
    const results = await client.query<{ published: boolean }>(
      `select notices.publish() as published, ${last}; commit`,
    );
    // Several statements in one query make the driver return a list of results, and the first is
    // that of the select. The commit is done by now, so nothing is announced that could still
    // fail.
    if ([results].flat()[0]?.rows[0]?.published) this.#notices.announce();
  }

  protected async interrupt(client: pg.ClientBase): Promise<void> {
    // A connection that is busy with a statement takes no other, so the request goes through the
    // second pool and names the server process behind the client.
    await this.#canceling.query('select pg_cancel_backend($1)', [Reflect.get(client, 'processID')]);
  }

  protected async shutDown(): Promise<void> {
    await this.#notices.close();
    await this.#canceling.end();
    await this.pool.end();
  }
}
