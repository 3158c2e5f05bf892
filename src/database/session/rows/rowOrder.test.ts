import { expect, it } from 'vitest';
import { computeRowReorder, planRowMove, type RowPositionUpdate } from './rowOrder';

/** "a10 b c30": rows by their letter, each with its position, if it has one. */
const rowsOf = (text: string) =>
  text
    .split(' ')
    .map((word) => ({ id: word.charAt(0), properties: {}, position: word[1] ? Number(word.slice(1)) : null }));

/** The rows in their order after the updates; those without a position come last. */
function mergeRowPositions(rows: ReturnType<typeof rowsOf>, updates: readonly RowPositionUpdate[]) {
  const positions = new Map(updates.map(({ id, position }) => [id, position]));
  return rows
    .map((row) => ({ ...row, position: positions.get(row.id) ?? row.position }))
    .sort((one, other) => (one.position ?? Number.MAX_VALUE) - (other.position ?? Number.MAX_VALUE));
}

it.each([
  // rows, moved, after, before, order afterwards, rows written
  ['a10 b20 c30', 'c', 'a', 'b', 'acb', 'c'],
  ['a10 b20 c30', 'c', null, 'a', 'cab', 'c'],
  ['a10 b20 c30', 'a', 'c', null, 'bca', 'a'],
  ['a10 b20 c30 d40', 'b', 'a', 'd', 'abcd', ''],
  ['a10 b20', 'a', null, null, 'ab', ''],
  ['a10 b c', 'c', 'a', 'b', 'acb', 'c'],
  ['a b c d', 'd', null, 'a', 'dabc', 'd'],
  ['a b c d e', 'a', 'c', 'd', 'bcade', 'bca'],
  ['a10 b10 c20 d50 e60', 'e', 'a', 'b', 'aebcd', 'ebc'],
])('%s: %s dropped between %s and %s gives %s and writes "%s"', (text, id, afterId, beforeId, order, written) => {
  const rows = rowsOf(text);
  const updates = planRowMove(rows, id, { afterId, beforeId });
  const ids = (list: ReadonlyArray<{ id: string }>) => list.map((row) => row.id).join('');
  expect([ids(mergeRowPositions(rows, updates)), ids(updates)]).toEqual([order, written]);
});

it('keeps the order through a hundred drops into the same gap', () => {
  let rows = rowsOf('a10 b20 c30');
  for (let drop = 0; drop < 100; drop += 1) {
    const [, second = '', last = ''] = rows.map(({ id }) => id);
    rows = mergeRowPositions(rows, planRowMove(rows, last, { afterId: 'a', beforeId: second }));
    expect(rows.map(({ id }) => id)).toEqual(['a', last, second]);
  }
});

it.each([
  // What is not loaded follows the last position; cards that were dropped between others stand closer than a step.
  ['a10 b15 c20', true, 'b0 c10 a20'],
  ['a10 b20 c70', true, 'b10 c20 a30'],
  ['a b c', true, 'b10 c20 a30'],
  ['a10 b15 c20', false, 'b10 c20 a30'],
])('%s with later rows on the server (%s): a dropped on c gives %s', (text, hasLaterRows, expected) => {
  const updates = computeRowReorder(rowsOf(text), 'a', 'c', hasLaterRows);
  expect(updates.map(({ id, position }) => `${id}${position}`).join(' ')).toBe(expected);
});
