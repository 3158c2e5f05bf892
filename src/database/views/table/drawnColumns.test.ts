/*
 * Runs pickDrawnColumns over seven columns of 100 pixels each, with a range 200 pixels wide, and
 * compares the ids and gap counts it returns.
 */
import { expect, it } from 'vitest';
import { pickDrawnColumns } from './drawnColumns';

// From 350 to 550, d (300 to 400) through f (500 to 600) reach in; b and c add up to 2, g leaves
// 1.
it.each([
  [0, undefined, ['a', 'b', 5]],
  [350, undefined, ['a', 2, 'd', 'e', 'f', 1]],
  [500, 'c', ['a', 1, 'c', 2, 'f', 'g']],
])('keeps every column in its place from pixel %i on, while %s is edited', (left, editedId, drawn) => {
  const ids = [...'abcdefg'];
  expect(
    pickDrawnColumns(
      ids,
      ids.map(() => 100),
      { left, right: left + 200 },
      editedId,
    ),
  ).toEqual(drawn);
});
