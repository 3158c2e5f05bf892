/*
 * Checks the order in which `findByTitle` returns matching titles.
 */
import { expect, it } from 'vitest';
import { findByTitle } from './titleSearch';

const TITLES = ['Take the bread out', 'My (real) plan', 'Reading list', 'Area 51', 'Lunch', 'Rea', 'Real estate'];

// " rea" is trimmed, then ranks "Rea" 0, "Reading list" and "Real estate" 1, "(real)" 2, "bread"
// and "Area" 3.
it.each([
  [' rea', ['Rea', 'Reading list', 'Real estate', 'My (real) plan', 'Take the bread out', 'Area 51']],
  ['reading l', ['Reading list']],
  ['5', ['Area 51']],
  ['', TITLES],
])('puts first what fits best, and leaves the order among equals: %j', (typed, expected) => {
  expect(findByTitle(TITLES, typed, (title) => title)).toEqual(expected);
});
