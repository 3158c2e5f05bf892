/*
 * Checks how a database's schema is read, cached and taken from older places, and which property
 * settings are accepted. The request function and the table client are replaced, so a test sets
 * the server's answer on `apiRequest` and the table contents in `stored`. The schema tests all
 * read the database `d`, so an answer kept from one test must not reach the next.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { apiRequest } from '../../core/backend/apiRequest';
import { signInAs } from '../../core/testing/signInAs';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { createDatabaseProperty, getDatabaseSchema } from './databaseSchemas';
import { validatePropertyConfig } from './propertyConfigs';
import { invalidateSchemaCaches } from './schemaChanges';

/** What the tables hold, for databases that the schema resource does not know. */
const stored = vi.hoisted(() => ({ properties: {} as object, schemaRows: [] as object[] }));

vi.mock('../../core/backend/apiRequest', () => ({ apiRequest: vi.fn() }));
// The factory runs before the imports, which is why `stored` is hoisted. The tables are looked up
// at the end of each query, so a test may fill `stored` after the client was built.
vi.mock('../../core/backend/BackendClient', () => {
  const answer = (table: string) => ({
    data: table === 'blocks' ? { properties: stored.properties } : stored.schemaRows,
    error: null,
  });
  // Filters are ignored. The chain ends in `maybeSingle` for the block or in `order` for the
  // schema rows, and awaiting their plain results works as with promises.
  const from = (table: string) => {
    const query = {
      select: () => query,
      eq: () => query,
      maybeSingle: () => answer(table),
      order: () => answer(table),
    };
    return query;
  };
  return { BackendClient: { from } };
});

const property = (id: string, position: number) => ({
  property_id: id,
  property_name: id,
  property_type: 'text',
  property_config: {},
  property_position: position,
});

afterEach(() => {
  signInAs();
  stored.properties = {};
  stored.schemaRows = [];
});

describe('getDatabaseSchema', () => {
  it('asks once for each database, and again after a change', async () => {
    vi.mocked(apiRequest)
      .mockReset()
      .mockResolvedValue({ schemas: [property('a', 0)] });
    // Both spellings are trimmed to `d`, so the two simultaneous calls share one request, and the
    // read after them is answered from the cache.
    await Promise.all([getDatabaseSchema('d'), getDatabaseSchema(' d ')]);
    expect(await getDatabaseSchema('d')).toEqual([property('a', 0)]);
    expect(apiRequest).toHaveBeenCalledTimes(1);
    invalidateSchemaCaches('d');
    await getDatabaseSchema('d');
    expect(apiRequest).toHaveBeenCalledTimes(2);
  });

  // Each case also fixes the precedence: `columns` is present in the first two but loses to the
  // inline schema and to the table rows. In the first, `a` comes before `b` by position and
  // becomes the title because it has position 0 and no type.
  it.each<[string, JsonRecord, object[], [string, string][]]>([
    [
      'the database itself',
      { schema: { b: { name: 'B', position: 1 }, a: { position: 0 } }, columns: ['C'] },
      [],
      [
        ['a', 'title'],
        ['b', 'text'],
      ],
    ],
    ['the schema table, once each', { columns: ['C'] }, [property('x', 1), property('x', 2)], [['x', 'text']]],
    [
      'columns of an old import',
      { columns: ['Name', 'Due date!!'] },
      [],
      [
        ['title', 'title'],
        ['due_date', 'text'],
      ],
    ],
  ])('falls back to %s', async (_name, properties, rows, expected) => {
    vi.mocked(apiRequest).mockReset().mockResolvedValue({ schemas: [] });
    Object.assign(stored, { properties, schemaRows: rows });
    const schema = await getDatabaseSchema('d');
    expect(schema.map(({ property_id, property_type }) => [property_id, property_type])).toEqual(expected);
  });

  it('does not take an outage for an empty database', async () => {
    signInAs('ann');
    for (const level of ['warn', 'error'] as const) vi.spyOn(logger, level).mockImplementation(() => {});
    vi.mocked(apiRequest).mockReset().mockRejectedValue(new Error('offline'));
    await expect(getDatabaseSchema('d')).rejects.toThrow('offline');
    // Creating reads the schema first to find a position, so the failed read stops it before a
    // POST.
    await expect(createDatabaseProperty('d', { name: 'New', type: 'text' })).rejects.toThrow('offline');
    expect(vi.mocked(apiRequest).mock.calls.every(([, options]) => options?.method === undefined)).toBe(true);
    // Once the server answers, an empty list is a valid result.
    vi.mocked(apiRequest).mockResolvedValue({ schemas: [] });
    expect(await getDatabaseSchema('d')).toEqual([]);
  });
});

it.each<[string, unknown, string[]]>([
  ['number', { precision: 7, progress_max: 0 }, ['Number precision must be', 'Number progress max must be']],
  ['button', { color: 'default' }, ['Button label is required', 'Invalid button color']],
  ['button', { label: 'Go', action: { type: 'set_property' } }, ['Button set property action requires']],
  ['relation', { imported_static: true }, []],
  ['relation', { database_id: ' ' }, ['Select a related database']],
  ['date', null, ['Invalid configuration format']],
  ['text', null, []],
])('checks the settings of a %s property: %j', (type, config, messages) => {
  const { valid, errors } = validatePropertyConfig(type, config);
  expect(valid).toBe(messages.length === 0);
  // Length and order count too: an additional or missing error fails the case, while each text
  // need only contain the given part.
  expect(errors).toEqual(messages.map((message) => expect.stringContaining(message)));
});
