/*
 * Checks how `BlockService` reacts when the table refuses a write, with a fake backend in place of
 * the real one. The shared `table` says which columns are missing and whether ids are taken, and
 * records the writes in order. A test sets those conditions, calls the service and then reads from
 * `table.writes` which requests were attempted.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { logger } from '../../shared/logger';
import { BlockService } from './BlockService';

/** A table that lacks some columns and refuses ids that are taken. */
const table = vi.hoisted(() => ({ missing: [] as string[], taken: '', writes: [] as [string, string[]][] }));

vi.mock('../../core/backend/BackendClient', () => {
  const stored = { id: 'b1', properties: { text: 'stored' } };
  const write = (kind: string, values: object) => {
    // Recorded before any refusal, so failed attempts count too. For an insert of several rows the
    // keys are the indexes of the array, not columns.
    table.writes.push([kind, Object.keys(values)]);
    const column = table.missing.find((name) => name in values);
    // The message has to name the column, because the service learns from the error which stamp to
    // leave out.
    if (column) return { data: null, error: { message: `Could not find the '${column}' column of 'blocks'` } };
    if (kind === 'insert' && table.taken) {
      return { data: null, error: { code: '23505', message: 'duplicate key: "blocks_pkey"' } };
    }
    return { data: stored, error: null };
  };
  const answer = (result: unknown) => {
    const query: Record<string, unknown> = { single: async () => result };
    // biome-ignore lint/suspicious/noThenProperty: a query is sent by awaiting it.
    query.then = (done: (value: unknown) => void) => done(result);
    // Only the steps that these tests reach can be chained; a query that uses another one, such as
    // `in`, needs its name here.
    for (const name of ['select', 'eq', 'or']) query[name] = () => query;
    return query;
  };
  const blocks = {
    select: () => answer({ data: stored, error: null }),
    insert: (row: object) => answer(write('insert', row)),
    update: (values: object) => answer(write('update', values)),
  };
  const session = { user: { id: 'u1' } };
  return {
    BackendClient: {
      from: () => blocks,
      auth: { ensureFreshSession: async () => ({ data: { session }, error: null }) },
    },
  };
});

beforeEach(() => {
  // The object itself stays the same, since the mock holds on to it; only its contents are
  // replaced.
  Object.assign(table, { missing: [], taken: '', writes: [] });
  for (const level of ['warn', 'error'] as const) vi.spyOn(logger, level).mockImplementation(() => {});
});

describe('BlockService', () => {
  // With both stamps missing, the first attempt is refused for `updated_at`, the second for
  // `last_edited_by`, and the third sends `type` alone.
  it.each([
    ['all columns', [], 1],
    ['no time of the last edit', ['updated_at'], 2],
    ['neither time nor editor', ['updated_at', 'last_edited_by'], 3],
  ])('updates a table with %s', async (_name, missing, attempts) => {
    table.missing = missing;
    await BlockService.updateBlock('b1', { type: 'quote', last_edited_time: 'never sent' });
    expect(table.writes).toHaveLength(attempts);
    expect(table.writes.at(-1)?.[1]).toContain('type');
    expect(table.writes.flatMap(([, columns]) => columns)).not.toContain('last_edited_time');
  });

  // Only stamps may be left out. Retrying without `type` would report success for an edit that was
  // never stored.
  it('does not drop a column that the edit is about', async () => {
    table.missing = ['type'];
    await expect(BlockService.updateBlock('b1', { type: 'quote' })).rejects.toMatchObject({
      message: expect.stringContaining("'type'"),
    });
    expect(table.writes).toHaveLength(1);
  });

  it('refuses a taken id as a conflict, and leaves the parent alone', async () => {
    table.taken = 'b1';
    const created = BlockService.createBlocks([{ id: 'b1', type: 'paragraph', parentId: 'p1' }]);
    await expect(created).rejects.toBeTruthy();
    // An "update" here would be the mark on the parent, which is set only after all inserts have
    // succeeded.
    expect(table.writes.map(([kind]) => kind)).toEqual(['insert']);
  });

  // The second block has another parent, so the missing update cannot come from the list of
  // parents already marked. The service remembers the lack for as long as the module lives and
  // `beforeEach` does not undo it: tests that expect a mark to be written must run before this
  // one.
  it('stops marking parents once the table shows that it has no such mark', async () => {
    table.missing = ['has_children'];
    await BlockService.createBlocks([{ type: 'paragraph', parentId: 'p1' }]);
    await BlockService.createBlocks([{ type: 'paragraph', parentId: 'p2' }]);
    expect(table.writes.map(([kind]) => kind)).toEqual(['insert', 'update', 'insert']);
  });
});
