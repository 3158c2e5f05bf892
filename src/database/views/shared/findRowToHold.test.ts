/*
 * Each string stands for a list of one-letter row ids, spread into an array: 'cde' in sight and
 * 'bcdef' next must hold 'c'.
 */
import { expect, it } from 'vitest';
import { findRowToHold } from './findRowToHold';

it.each([
  ['a row above has left', 'cde', 'bcdef', 'c'],
  ['the first one in sight has left', 'cde', 'abdef', 'd'],
  ['the first one in sight was moved down', 'cde', 'abdefc', 'd'],
  ['the only one in sight', 'c', 'bcd', 'c'],
  ['none of them is left', 'cde', 'abf', undefined],
])('holds the first row in sight that does not move by itself: %s', (_, inSight, next, held) => {
  expect(findRowToHold([...inSight], [...next])).toBe(held);
});
