import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TEST_PASSWORD } from '../../../server/testing';
import type { DatabaseRow, RowProperties } from '../../shared/databaseTypes';
import { BadNetwork } from '../testing/badNetwork';
import { type KillableServer, startKillableServer } from '../testing/killableServer';
import { Random } from '../testing/random';
import type { DatabaseOperations } from './databaseOperations';

const SEEDS = Number(process.env.LOST_EDIT_SEEDS ?? 10);
const EDITS = 2000;
const ROWS = 4;
const COLUMNS = ['title', 'status', 'number', 'note', 'done'];
/** Databases that are edited at the same time: a crash of the server hits all of them. */
const AT_ONCE = 10;

const pause = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds));

let server: KillableServer;
let network: BadNetwork;
let services: Awaited<ReturnType<typeof loadServices>>;

async function loadServices() {
  const { BackendClient } = await import('../../core/backend/BackendClient');
  const { logger } = await import('../../shared/logger');
  const { createDatabaseOperations } = await import('./databaseOperations');
  const { error } = await BackendClient.auth.signInWithPassword({ email: server.user.email, password: TEST_PASSWORD });
  if (error) throw error;
  return { logger, createDatabaseOperations };
}

/** Some changes that the client has given up arrive after all, behind newer ones. */
function withLateArrivals(random: Random): typeof fetch {
  return (input, init) => {
    const isLate = init?.method === 'PATCH' && random.chance(network.trouble / 4);
    if (!isLate) return network.fetch(input, init);
    setTimeout(() => network.connection(input, init).catch(() => {}), random.below(60));
    return Promise.reject(new TypeError('fetch failed'));
  };
}

beforeAll(async () => {
  server = await startKillableServer();
  vi.stubEnv('VITE_BACKEND_URL', server.address);
  vi.stubEnv('VITE_API_BASE_URL', server.address);
  network = new BadNetwork(new Random(1));
  vi.stubGlobal('fetch', withLateArrivals(new Random(2)));
  services = await loadServices();
}, 60_000);

afterAll(() => server?.close());

type Shown = Record<string, RowProperties>;

/** Does to a table's cells what its screen does, and remembers what that shows. */
class CellWriter {
  shown: Shown = {};
  /** Cells that are being saved or could not be saved, with the last text that was typed. */
  readonly #unsaved = new Map<string, { rowId: string; propertyId: string; isFailed: boolean }>();
  /** The rows as they were loaded: the screen passes these on with each edit. */
  readonly #rows: DatabaseRow[];
  readonly #operations: DatabaseOperations;
  readonly #random: Random;

  constructor(rows: DatabaseRow[], random: Random) {
    this.#rows = rows;
    this.#random = random;
    this.#operations = services.createDatabaseOperations(server.user.id, () => {});
    for (const row of rows) this.shown[row.id] = { ...row.properties };
  }

  saysSaved = () => this.#unsaved.size === 0;

  edit(): void {
    const row = this.#random.pick(this.#rows);
    const propertyId = this.#random.pick(COLUMNS);
    if (row && propertyId) this.#save(row.id, propertyId, `${propertyId} ${this.#random.below(1_000_000)}`);
  }

  /** Presses "Retry" on every cell that could not be saved. */
  retry(): void {
    for (const { rowId, propertyId, isFailed } of this.#unsaved.values()) {
      if (isFailed) this.#save(rowId, propertyId, this.shown[rowId]?.[propertyId]);
    }
  }

  #save(rowId: string, propertyId: string, value: unknown): void {
    const key = `${rowId} ${propertyId}`;
    const attempt = { rowId, propertyId, isFailed: false };
    this.#unsaved.set(key, attempt);
    this.shown[rowId] = { ...this.shown[rowId], [propertyId]: value };
    this.#operations.updateCell(rowId, propertyId, value, this.#rows).then(
      () => this.#unsaved.get(key) === attempt && this.#unsaved.delete(key),
      () => {
        attempt.isFailed = true;
      },
    );
  }
}

const textOf = (value: unknown) => (Array.isArray(value) ? value.map((run) => run.plain_text).join('') : value);

/** What another window would load now. */
async function storedRows(databaseId: string): Promise<Shown> {
  for (;;) {
    try {
      const reply = await network.connection(`${server.address}/api/v1/database-query`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${server.user.accessToken}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ scope: 'database', databaseId, limit: 100 }),
      });
      if (reply.ok) {
        const { rows }: { rows: DatabaseRow[] } = await reply.json();
        const values = ({ properties }: DatabaseRow) => ({ ...properties, title: textOf(properties.title) });
        return Object.fromEntries(rows.map((row) => [row.id, values(row)]));
      }
    } catch {
      // The server is just starting again.
    }
    await pause(50);
  }
}

interface Table {
  seed: number;
  databaseId: string;
  rows: DatabaseRow[];
}

async function createTable(seed: number): Promise<Table> {
  const page = { title: `Table ${seed}`, type: 'database' };
  const created = await server.user.api('/v1/pages', { method: 'POST', body: page });
  const { id: databaseId } = await created.json();
  const added = Array.from({ length: ROWS }, () => ({
    id: crypto.randomUUID(),
    type: 'database_row',
    database_id: databaseId,
    properties: Object.fromEntries(COLUMNS.map((id) => [id, ''])),
  }));
  const { data: rows, error } = await server.user.client.from('blocks').insert(added).select();
  if (error) throw error;
  return { seed, databaseId, rows };
}

/** One person filling in a table for a while. Returns how often everything was shown as saved and found to be so. */
async function fillIn({ seed, databaseId, rows }: Table): Promise<number> {
  const random = new Random(seed);
  const writer = new CellWriter(rows, random);
  let checked = 0;
  const check = async () => {
    if (!writer.saysSaved()) return;
    expect(await storedRows(databaseId), `"Saved" with seed ${seed}`).toEqual(writer.shown);
    checked += 1;
  };
  for (let edits = 0; edits < EDITS; ) {
    for (let burst = 1 + random.below(80); burst > 0 && edits < EDITS; burst--, edits++) writer.edit();
    await pause(random.below(60));
    writer.retry();
    // Now and then the person looks up and waits until all is saved, though not for ever.
    for (let wait = random.chance(0.3) ? 60 : 0; wait > 0 && !writer.saysSaved(); wait--) {
      await pause(50);
      writer.retry();
    }
    await check();
  }
  while (!writer.saysSaved()) {
    await pause(50);
    writer.retry();
  }
  // What was given up on its way has arrived by now.
  await pause(100);
  await check();
  return checked;
}

it('keeps every cell, whatever happens to the network and the server', { timeout: SEEDS * 30_000 }, async () => {
  // Failures are the point here.
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const checked: number[] = [];
  for (let first = 1; first <= SEEDS; first += AT_ONCE) {
    const seeds = Array.from({ length: Math.min(AT_ONCE, SEEDS - first + 1) }, (_, index) => first + index);
    network.trouble = 0;
    const tables = await Promise.all(seeds.map(createTable));
    network.trouble = 0.12;
    const filling = Promise.all(tables.map(fillIn));
    for (let crash = 0; crash < 3; crash++) {
      await Promise.race([pause(1500), filling]);
      await server.crash();
    }
    checked.push(...(await filling));
  }
  expect(checked).toHaveLength(SEEDS);
  // "Saved" was shown several times, not only at the end.
  expect(checked.reduce((sum, count) => sum + count, 0)).toBeGreaterThan(3 * SEEDS);
});
