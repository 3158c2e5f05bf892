/*
 * Tests the marks for pending and failed cell edits, the ids and labels used for comments, and the
 * paging of rows from the query code.
 */
import { expect, it } from 'vitest';
import { getRowPageSize, getRowPaginationState, paginateRows } from '../query/pagination';
import { row } from '../testing';
import {
  buildCellCommentBlockId,
  getCellCommentLabel,
  markCellUpdateFailed,
  markCellUpdatePending,
  toIdentifierText,
} from './cellState';

it('puts the old value back when saving fails, until a later edit succeeds', () => {
  const rows = [row('1', { _uiState: { isNew: true } })];
  // "__proto__" is the hardest property id: plain assignment would set an object's prototype, so
  // the entry must be created as an own key.
  const failed = markCellUpdateFailed(markCellUpdatePending(rows, '1', '__proto__', 'x'), '1', '__proto__', 'Offline');
  const [held] = failed;
  // The row had no value under this id before, so a failure removes the key instead of leaving it
  // undefined.
  expect(Object.keys(held?.properties ?? {})).toEqual(['_uiState']);
  expect(held?.properties._uiState).toEqual({
    isNew: true,
    pendingCellUpdates: {},
    failedCellUpdates: Object.fromEntries([['__proto__', { message: 'Offline', attemptedValue: 'x' }]]),
  });
  const [again] = markCellUpdatePending(failed, '1', '__proto__', 'y');
  expect(again?.properties._uiState).toMatchObject({ failedCellUpdates: {} });
});

it('addresses and names a cell for comments', () => {
  // The space becomes a hyphen first, giving "one:-two", then the colon does too, giving
  // "one--two".
  expect(buildCellCommentBlockId({ rowId: 'one: two', propertyId: 7 })).toBe('database-cell:database:one--two:7');
  expect(getCellCommentLabel({})).toBe('Property');
  expect(getCellCommentLabel({ propertyName: 'Due', rowTitle: [{ plain_text: 'Trip' }] })).toBe('Due on Trip');
  expect(toIdentifierText({ title: { text: { content: ' a ' } }, name: 'b' })).toBe('a');
});

it('pages the rows', () => {
  // Each pair holds the normal size and the Android one, which stops at 25. Unusable sizes give
  // the default, while 0.5 is raised to 1.
  const sizes = [undefined, 0, -5, 'abc', 0.5, 10, 50].map((configuredPageSize) => [
    getRowPageSize({ configuredPageSize }),
    getRowPageSize({ configuredPageSize, isNativeAndroid: true }),
  ]);
  expect(sizes).toEqual([
    [100, 25],
    [100, 25],
    [100, 25],
    [100, 25],
    [1, 1],
    [10, 10],
    [50, 25],
  ]);

  // With 100 rows to a page, 250 rows make three pages, so index 7 is pulled back to 2.
  const last = getRowPaginationState({ totalRows: 250, pageIndex: 7 });
  expect(last).toMatchObject({ pageIndex: 2, start: 200, end: 250, canNext: false, canPrevious: true });
  expect(paginateRows([...Array(250).keys()], last)).toHaveLength(50);
  expect(getRowPaginationState()).toMatchObject({ enabled: false, pageCount: 1, pageIndex: 0, start: 0, end: 0 });
  expect(getRowPaginationState({ totalRows: 100 }).enabled).toBe(false);
});
