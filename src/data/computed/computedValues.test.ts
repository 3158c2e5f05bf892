/*
 * Checks formulas and rollups over requests to a test server: their values, how many requests they
 * need, and when a kept result gives way to a new one. One setup serves all tests: an Orders
 * database with 100 rows and a relation to an empty Products database. The tests run in order on
 * the same rows and change some of them, so a later test must choose a row whose values it still
 * knows.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../testing/signedIn';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;
let orders: string;
let products: string;
let rows: string[];
let relationId: string;

async function loadServices() {
  const { logger } = await import('../../shared/logger');
  const { DatabaseService } = await import('../databases/DatabaseService');
  const { PageService } = await import('../pages/PageService');
  const { FormulaEngine } = await import('./FormulaEngine');
  const { RelationEngine } = await import('./RelationEngine');
  const { RollupEngine } = await import('./RollupEngine');
  return { logger, DatabaseService, PageService, FormulaEngine, RelationEngine, RollupEngine };
}

/**
 * Returns the ids in the order of `values`, which lets the tests work out a row's quantity from
 * its index.
 */
async function addRows(databaseId: string, values: object[]): Promise<string[]> {
  const records = values.map((initialProps) =>
    services.DatabaseService.buildNewRowData(databaseId, {
      rowId: crypto.randomUUID(),
      userId: signedIn.user.id,
      initialProps: { ...initialProps },
    }),
  );
  const { error } = await signedIn.user.client.from('blocks').insert(records);
  if (error) throw error;
  return records.map(({ id }) => id);
}

beforeAll(async () => {
  signedIn = await signInToTestServer();
  services = await loadServices();
  const { DatabaseService, PageService } = services;
  orders = (await PageService.createPage({ title: 'Orders', type: 'database' })).id;
  products = (await PageService.createPage({ title: 'Products', type: 'database' })).id;
  // The ids are set by hand because rollups name the property by id, `price`, while formulas use
  // its name, `Price`.
  for (const id of ['price', 'qty']) {
    await DatabaseService.createDatabaseProperty(orders, { id, name: id === 'qty' ? 'Qty' : 'Price', type: 'number' });
  }
  const relation = await DatabaseService.createDatabaseProperty(orders, {
    name: 'Products',
    type: 'relation',
    config: { database_id: products },
  });
  relationId = relation.property_id;
  // The row at index i has quantity i and price 2, so `Price * Qty` gives twice its index. The
  // price is stored as an object with a number and the quantity as a bare number; formulas must
  // read both.
  rows = await addRows(
    orders,
    Array.from({ length: 100 }, (_, index) => ({ price: { number: 2 }, qty: index })),
  );
}, 60_000);
afterAll(() => signedIn?.server.close());

describe('formulas', () => {
  // All these calls use the property `total`, so different expressions for the same row compete
  // for one property.
  const compute = (row: string, expression = 'Price * Qty', options = {}) =>
    services.FormulaEngine.computeFormula(row, 'total', expression, options);

  it('of a whole table need a handful of requests, and none twice at the same time', async () => {
    // Leaves out the requests of the setup.
    signedIn.requests.length = 0;
    const all = (propertyId: string, expression: string) =>
      rows.map((row) => services.FormulaEngine.computeFormula(row, propertyId, expression));
    // 300 results at once. The third group repeats the second, so its calls meet computations that
    // are already under way.
    const values = await Promise.all([
      ...all('total', 'Price * Qty'),
      ...all('more', 'Qty + 1'),
      ...all('more', 'Qty + 1'),
    ]);
    // The first hundred values run from 0 to 198. The next one is `Qty + 1` for the first row,
    // whose quantity is 0.
    expect(values.slice(0, 101)).toEqual([...rows.map((_, index) => index * 2), 1]);
    // One for the schema; the others read results and rows and write the new results.
    expect(signedIn.requests.length).toBeLessThanOrEqual(4);
    signedIn.requests.length = 0;
    await Promise.all(all('total', 'Price * Qty'));
    // One request for all hundred rows together, not one for each.
    expect(signedIn.requests).toHaveLength(1);
  });

  it('show the kept result until they are refreshed, and the new one from then on', async () => {
    // The second row has quantity 1, so its total equals its price: 2 now and 5 after the update.
    const [, row = ''] = rows;
    expect(await compute(row)).toBe(2);
    await services.DatabaseService.updateRowProperties(row, { properties: { price: 5 } });
    // Still 2, because changing a value does not by itself replace a kept formula result.
    expect(await compute(row)).toBe(2);
    expect(await compute(row, 'Price * Qty', { useCache: false })).toBe(5);
    expect(await compute(row)).toBe(5);
    const { data } = await signedIn.user.client.from('formula_cache').select('value').eq('page_id', row);
    // The row also has a stored result for `more`, so the test looks for one entry among several.
    // A stored value is wrapped in an object.
    expect(data).toContainEqual({ value: { value: 5 } });
  });

  it('keep the result of the newest text when an older one takes longer', async () => {
    const [, , row = ''] = rows;
    const connection = globalThis.fetch;
    // Holds back one reply, the first, for 300 ms after it has arrived. Later requests go through
    // at normal speed.
    vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      const reply = await connection(...request);
      await new Promise((resolve) => setTimeout(resolve, 300));
      return reply;
    });
    const older = compute(row, 'Qty + 100', { useCache: false });
    // Lets the older computation send its request first, so that it is the one held back.
    await new Promise((resolve) => setTimeout(resolve, 50));
    await Promise.all([older, compute(row, 'Qty + 200', { useCache: false })]);
    // The third row has quantity 2, which makes 202. The older text would have given 102.
    expect(await compute(row, 'Qty + 200')).toBe(202);
  });

  it('say what is wrong with them', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const [row = ''] = rows;
    // Skips kept results, so the error comes from a real computation.
    const fresh = { useCache: false };
    await expect(compute(row, '', fresh)).rejects.toThrow(
      'Formula error: Expression evaluation failed: Unexpected end of expression',
    );
    await expect(compute('unknown', 'Qty', fresh)).rejects.toThrow('Formula error: The row was not found');
  });
});

describe('rollups', () => {
  const roll = (functionId: string, options = {}) =>
    services.RollupEngine.computeRollup(
      rows[0] ?? '',
      'sum',
      { relation_property_id: relationId, rollup_property_id: 'price', function: functionId },
      options,
    );

  it('add up the related rows, follow their links, and read everything again when refreshed', async () => {
    // 3 and the text '4.5' add up to 7.5, so text that reads as a number counts. The third product
    // is linked later.
    const [first = '', second = '', third = ''] = await addRows(products, [
      { price: 3 },
      { price: '4.5' },
      { price: 1 },
    ]);
    await services.RelationEngine.linkPages(rows[0] ?? '', [first, second], relationId);
    signedIn.requests.length = 0;
    const [result, same] = await Promise.all([roll('sum'), roll('sum')]);
    expect(result).toMatchObject({ value: 7.5, function: 'sum', totalRelatedPages: 2, processedPages: 2 });
    // The very same object, not just an equal one: both calls shared one computation.
    expect(same).toBe(result);
    await services.RelationEngine.linkPages(rows[0] ?? '', third, relationId);
    // The new link dropped the kept 7.5, and the third product adds 1.
    expect(await roll('sum')).toMatchObject({ value: 8.5 });
    await services.DatabaseService.updateRowProperties(third, { properties: { price: 100 } });
    // A new price is no change of links, so the old sum stays. The refresh below reads the rows
    // again and gives 3 + 4.5 + 100.
    expect(await roll('sum')).toMatchObject({ value: 8.5 });
    expect(await roll('sum', { useCache: false })).toMatchObject({ value: 107.5 });
    expect(await roll('sum')).toMatchObject({ value: 107.5 });
    // The product linked last comes first. Raw values keep their stored form, so '4.5' is still
    // text here.
    expect(await roll('max', { includeDetails: true })).toMatchObject({
      value: 100,
      rawValues: [{ id: third, value: 100 }, { value: '4.5' }, { value: 3 }],
    });
    await services.DatabaseService.trashRows(third);
    // A row in the trash no longer counts as related, although nobody unlinked it.
    expect(await roll('count_all', { useCache: false })).toMatchObject({ value: 2, totalRelatedPages: 2 });
  });

  it('end with a message when they cannot be computed', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    await expect(roll('')).rejects.toThrow('Invalid rollup configuration');
    await expect(roll('product')).rejects.toThrow('Unknown rollup function: product');
    // With a timeout of 0 the waiting ends before the server can answer.
    await expect(roll('min', { useCache: false, timeout: 0 })).rejects.toThrow('Rollup computation timeout');
  });
});
