/*
 * Times how fast a database page shows its computed columns, and how fast a large CSV merges into
 * a table. It builds two order tables of 5 and 1000 rows over the same parts, so that the small
 * one shows what opening costs regardless of size. The tables are opened several times, and the
 * rows read before and after show whether mere looking changed them. The merge comes last, in a
 * table of its own, on the same signed-in page.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { type Person, signIn, signUp, startServer } from '../journeys/fixtures';
import { createTable, runs } from '../journeys/testData';
import { findChromium } from '../scripts/prepare.mjs';
import type { DatabaseRow } from '../src/shared/databaseTypes';
import { type Figure, measure, median } from './measure';

const ROWS = 1000;
const CSV_ROWS = 5000;

/**
 * The id doubles as the visible name, which is why formulas and selectors here can use the same
 * word for both.
 */
const define = (person: Person, database_id: string, id: string, property_type: string, property_config: object) =>
  person.api('/database-schema/', { database_id, property_id: id, property_name: id, property_type, property_config });

const readRows = async (person: Person, databaseId: string) =>
  (await person.api<{ rows: DatabaseRow[] }>('/v1/database-query', { databaseId, limit: ROWS })).rows;

/** Orders that each link two parts, with the parts' sum and a formula over it. */
async function createOrders(person: Person, count: number, parts: { id: string; rowIds: string[] }): Promise<string> {
  const { id } = await createTable(person, `${count} orders`, 0);
  // The order matters: the rollup reads through the relation, and the formula reads the rollup's
  // result.
  await define(person, id, 'Parts', 'relation', { database_id: parts.id });
  await define(person, id, 'Cost', 'rollup', {
    relation_property_id: 'Parts',
    rollup_property_id: 'amount',
    function: 'sum',
  });
  await define(person, id, 'Total', 'formula', { expression: 'Amount * Cost' });
  const rows = Array.from({ length: count }, (_, index) => ({ title: runs(`Order ${index + 1}`), amount: index + 1 }));
  await person.api('/v1/database-rows', { databaseId: id, rows });
  const orders = await readRows(person, id);
  // Two passes give each order two neighbouring parts. With 50 parts, the order at index 0 gets
  // parts 0 and 1, and the one at index 49 gets part 49 and, by the remainder, part 0.
  for (const offset of [0, 1]) {
    const pairs = orders.map((order, index) => ({
      from_page_id: order.id,
      to_page_id: parts.rowIds[(index + offset) % parts.rowIds.length],
    }));
    await person.api('/database-schema/relations/links', { property_id: 'Parts', action: 'add', pairs });
  }
  return id;
}

/** Loads the app at a database: the time until its values show, and the requests for rows and values that it made. */
async function open(page: Page, databaseId: string): Promise<{ ms: number; requests: number }> {
  let requests = 0;
  const count = (request: { url(): string }) => {
    if (/database-query|relation|_cache|\/blocks/.test(request.url())) requests += 1;
  };
  // Leaving the previous page first keeps its late requests out of the count, which starts only
  // afterwards.
  await page.goto('about:blank');
  page.on('request', count);
  await page.goto(`/files/editor/${databaseId}`, { waitUntil: 'commit' });
  // The page's own clock starts with its navigation, so the value returned is already the time
  // since loading began. An empty table does not pass, since every() is true for no cells, and one
  // total that is not yet digits keeps the wait going.
  const shown = await page.waitForFunction(() => {
    const totals = [...document.querySelectorAll('td[data-property-id="Total"]')];
    return totals.length > 0 && totals.every(({ textContent }) => /^\d+$/.test(textContent ?? '')) && performance.now();
  });
  // Longer than a cell waits before it would load its own value.
  await page.waitForTimeout(2500);
  // The page is used for several openings, so a listener left in place would go on counting for
  // this one.
  page.off('request', count);
  return { ms: Number(await shown.jsonValue()), requests };
}

async function mergeCsv(page: Page, person: Person): Promise<number> {
  const { id } = await createTable(person, 'Stock', 0);
  await define(person, id, 'Key', 'unique_id', {});
  await page.goto(`/files/editor/${id}`);
  await page.locator('.notion-db-ellipsis-btn').click();
  // The note holds a comma inside quotes, so that the merge has to handle quoting and cannot
  // simply split at commas.
  const lines = Array.from({ length: CSV_ROWS }, (_, index) => `Item ${index},"A note, ${index}",2024-05-01,${index}`);
  const merge = (records: string[]) =>
    page.getByLabel('Choose CSV file to merge').setInputFiles({
      name: 'stock.csv',
      mimeType: 'text/csv',
      buffer: Buffer.from(['Name,Note,Date,Amount', ...records].join('\n')),
    });
  await merge([...lines, 'broken']);
  await page.getByText(`Too few fields in line ${CSV_ROWS + 2}`).waitFor();
  const start = performance.now();
  await merge(lines);
  // Waiting for the progress bar first shows that the second merge is under way. The result is
  // given in seconds, unlike the other times here.
  await page.getByRole('progressbar', { name: 'Merging CSV' }).waitFor();
  await page.getByText(`Merged ${CSV_ROWS} rows from CSV`).waitFor({ timeout: 180_000 });
  return (performance.now() - start) / 1000;
}

/** Computed columns and a CSV merge, in a real window against the real server. */
export async function benchDatabases(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-databases-'));
  const server = await startServer(folder);
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const person = await signUp(server.address, 'planner');
    const parts = await createTable(person, 'Parts', 50);
    const [few, many] = [await createOrders(person, 5, parts), await createOrders(person, ROWS, parts)];
    // Read before the page opens either table, as the state that later time stamps are compared
    // with.
    const before = await readRows(person, many);
    const page = await browser.newPage({ baseURL: server.address, viewport: { width: 1440, height: 900 } });
    await signIn(page, person);
    // The first opening of a database also stores its view and its system properties.
    for (const id of [few, many]) await open(page, id);
    const small = await open(page, few);
    const large = [await open(page, many), await open(page, many), await open(page, many)];
    // Rows are compared by position, which needs both reads to return them in the same order. A
    // row counts as written when its time stamp differs.
    const written = (await readRows(person, many)).filter((row, index) => row.updated_at !== before[index]?.updated_at);
    const requests = median(large.map((opening) => opening.requests));
    console.log(`Requests for rows and values: ${small.requests} with 5 rows, ${requests} with ${ROWS}`);
    // Only the value of this figure is used, for the console, so its name and budget stay blank.
    const query = await measure('', 0, () => person.api('/v1/database-query', { databaseId: many, limit: 100 }));
    console.log(
      `In ms: the first screen with 5 rows ${small.ms.toFixed(0)}, the row query alone ${query.value.toFixed(0)}`,
    );
    return [
      {
        name: `databases: first screen of computed values, ${ROWS} rows`,
        value: median(large.map(({ ms }) => ms)),
        unit: 'ms',
        budget: 1000,
      },
      {
        name: 'databases: more requests than with 5 rows',
        value: requests - small.requests,
        unit: 'requests',
        budget: 0,
      },
      { name: 'databases: rows written by looking', value: written.length, unit: 'rows', budget: 0 },
      {
        name: `databases: merge of a CSV of ${CSV_ROWS} rows`,
        value: await mergeCsv(page, person),
        unit: 's',
        budget: 10,
      },
    ];
  } finally {
    // The folder goes last, once the browser and the server that was started on it have stopped.
    await browser.close();
    await server.stop();
    await rm(folder, { recursive: true, force: true });
  }
}
