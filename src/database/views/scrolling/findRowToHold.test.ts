/*
 * Each case spells its rows as single letters: the ids in sight, the ids in their new order, the
 * id expected to be held and, in some, the id under the mouse. Spreading a string yields the id
 * list that findRowToHold takes.
 */
import { expect, it } from 'vitest';
import { findRowToHold } from './findRowToHold';

// In the second case c is gone from "abdef" while d still has e right below it, so d is held.
it.each([
  ['a row above has left', 'cde', 'bcdef', 'c'],
  ['the first one in sight has left', 'cde', 'abdef', 'd'],
  ['the first one in sight was moved down', 'cde', 'abdefc', 'd'],
  ['the only one in sight', 'c', 'bcd', 'c'],
  ['none of them is left', 'cde', 'abf', undefined],
  ['one above the mouse has left', 'cdefg', 'abcefgh', 'f', 'f'],
  ['one above the mouse on the last one has left', 'cdefg', 'abcefgh', 'g', 'g'],
  ['one was moved up to the mouse', 'cdefg', 'abcdgef', undefined, 'e'],
  ['the one under the mouse has left', 'cdefg', 'abcdegh', 'c', 'f'],
])('holds the row under the mouse, or the first in sight that does not move by itself: %s', (...given) => {
  const [, inSight, next, held, aimed] = given;
  expect(findRowToHold([...inSight], [...next], aimed)).toBe(held);
});
