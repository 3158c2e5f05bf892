/*
 * Runs the real query path over made-up rows held in memory, so no database is needed. The rows
 * sit behind the same interface as stored ones, and each query is parsed, filtered and sorted for
 * a first page of 100, once per property as the sort key. The pages found are discarded.
 */
import { propertyStub } from '../../../src/database/engine/values/values';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { Turns } from '../../workers/turns';
import { findFirstPage } from './firstPage';
import type { MatchingRows } from './matchingRows';
import { parseRowQuery } from './rowQuery';

const ROWS = 10_000;
const options = ['One', 'Two', 'Three'].map((name) => ({ id: name, name, color: 'gray' }));
const schema = [
  { ...propertyStub('choice', 'select'), property_config: { options } },
  propertyStub('day', 'date'),
  propertyStub('text', 'text'),
];
const filters = [
  { property: 'choice', condition: 'not_equals', value: 'One' },
  { property: 'day', condition: 'after', value: '2020-06-01' },
];

function sampleRow(index: number): DatabaseRow {
  // 37 and 700 share no factor, so the dates visit all 700 days in scattered order: row 0 gets
  // 2020-01-01, row 1 gets 2020-02-07.
  const start = new Date(Date.UTC(2020, 0, 1 + ((index * 37) % 700))).toISOString();
  // Even rows hold an object, odd ones a plain date, so both forms get exercised.
  const day = index % 2 === 0 ? { start } : start.slice(0, 10);
  return { id: `row ${index}`, properties: { choice: options[index % options.length], day, text: `Row ${index}` } };
}

/**
 * Filters and sorts some sample rows while this thread waits for the database to start. Code runs at half its speed until
 * it has been optimized, which would otherwise happen during somebody's first query.
 */
export async function warmUpRowQueries(): Promise<void> {
  const rows = Array.from({ length: ROWS }, (_, index) => sampleRow(index));
  const stored: MatchingRows = {
    scan: (onSlice) => onSlice(rows),
    find: async (among) => rows.filter(({ id }) => among?.has(id)),
    read: async () => [],
  };
  for (const { property_id } of schema) {
    const query = parseRowQuery({ filters, sorts: [{ property_id }], timeZone: 'Europe/London' }, new Date());
    await Turns.run('', (turns) =>
      findFirstPage(stored, 100, { query, queried: { schema, access: null, userId: '' }, turns }),
    );
  }
}
