import { createHash } from 'node:crypto';
import pg from 'pg';
import { needsParameterTypes, toDriverValues } from './connectionPool';
import { type FollowUp, ReplyTooLargeError, type Sql } from './database';

declare module 'pg' {
  interface Query {
    handleDataRow(message: { length: number }): void;
  }
}

/**
 * Twice what a request may read through the table interface, as quotation marks are doubled on the way. More would fill
 * the memory, and everybody waits while it is read.
 */
export const MAX_REPLY_BYTES = 128 * 2 ** 20;

/** Keeps the rows of a reply up to a limit. */
class LimitedQuery extends pg.Query {
  maxBytes = Number.POSITIVE_INFINITY;
  #bytes = 0;

  get isTooLarge(): boolean {
    return this.#bytes > this.maxBytes;
  }

  override handleDataRow(message: { length: number }): void {
    this.#bytes += message.length;
    if (!this.isTooLarge) super.handleDataRow(message);
  }
}

/** Words without which no statement of ours writes. */
const WRITES = /\b(insert|update|delete)\b/i;

/** The names of the statements that each connection has prepared. */
const preparedNames = new WeakMap<pg.ClientBase, Set<string>>();

interface Statement extends pg.QueryConfig {
  /** Statements that are sent in the same message. When one fails, the database skips the rest. */
  preceding: string[];
  maxBytes: number;
}

function send(client: pg.ClientBase, { preceding, maxBytes, ...config }: Statement): Promise<pg.QueryResult> {
  return new Promise((resolve, reject) => {
    const query = new LimitedQuery(config, (error, results) => {
      if (query.isTooLarge) reject(new ReplyTooLargeError());
      else if (error) reject(error);
      else resolve([results].flat().at(-1) ?? results);
    });
    query.maxBytes = maxBytes;
    const submitOwn = query.submit.bind(query);
    query.submit = (connection) => {
      connection.stream.cork();
      for (const text of preceding) {
        connection.parse({ text, name: '', types: [] }, true);
        connection.bind({}, true);
        connection.execute({}, true);
      }
      submitOwn(connection);
      connection.stream.uncork();
    };
    client.query(query);
  });
}

/**
 * The statements of one transaction, sent one after the other. Those that open it travel with the first, because a
 * round trip takes longer than most statements.
 */
export class Transaction {
  isOpen = true;
  hasWritten = false;
  readonly followUps: FollowUp[] = [];
  #last: Promise<unknown> = Promise.resolve();
  #pending = 0;
  /** If this failed, nothing more may be sent: it might run outside the transaction, with full rights. */
  #begun: Promise<unknown> | undefined;

  constructor(
    private readonly client: pg.ClientBase,
    private readonly opening: () => string[],
    private readonly maxReplyBytes: number,
    /** For how many milliseconds the change has waited that was asked for. */
    private readonly waited = 0,
  ) {}

  get isBusy(): boolean {
    return this.#pending > 0;
  }

  readonly sql: Sql = {
    query: (text, params = [], { prepared, isAskedFor } = {}) => {
      if (!this.isOpen) return Promise.reject(new Error('This transaction has already ended.'));
      this.hasWritten ||= WRITES.test(text);
      const name = prepared ? createHash('sha256').update(text).digest('base64url') : undefined;
      const run = async () => (await this.#query(text, params, name)).rows ?? [];
      return this.send(isAskedFor && this.waited > 0 ? () => this.#givingWay(run) : run);
    },
    afterCommit: (work) => void this.followUps.push(work),
  };

  /** Sends the statement that commits. */
  finish(commit: () => Promise<void>): Promise<void> {
    return this.send(() => this.#begin().then(commit));
  }

  send<T>(statement: () => Promise<T>): Promise<T> {
    this.#pending += 1;
    const result = this.#last.then(statement).finally(() => {
      this.#pending -= 1;
    });
    this.#last = result.catch(() => {});
    return result;
  }

  async #givingWay<T>(run: () => Promise<T>): Promise<T> {
    const tell = (waited: string) => this.#query("select set_config('access.waited', $1, true)", [waited], undefined);
    await tell(String(this.waited));
    const result = await run();
    await tell('');
    return result;
  }

  #begin(): Promise<unknown> {
    this.#begun ??= this.client.query(this.opening().join('; '));
    return this.#begun;
  }

  async #query(text: string, params: unknown[], name: string | undefined): Promise<pg.QueryResult> {
    const { client } = this;
    const known = preparedNames.get(client) ?? new Set<string>();
    // A text without values may hold several statements, and the driver must see a new name parsed on its own.
    const goesAlone = params.length === 0 || needsParameterTypes(text, params) || (name && !known.has(name));
    if (this.#begun || goesAlone) await this.#begin();
    const values = await toDriverValues(client, text, params);
    const preceding = this.#begun ? [] : this.opening();
    const running = send(client, { name, text, values, preceding, maxBytes: this.maxReplyBytes });
    this.#begun ??= running;
    const result = await running;
    if (name) preparedNames.set(client, known.add(name));
    return result;
  }
}
