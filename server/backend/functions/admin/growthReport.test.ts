/*
 * Checks `computeGrowth` with short stories such as "import 0, find 1 a", which `growthOf` turns
 * into one user's events in a ten-day period from the epoch. A story's own kinds are the measured
 * ones, so leaving a kind out is how a test gets a null figure.
 */
import { expect, test } from 'vitest';
import { type BusinessEvent, computeGrowth } from './growthReport';

const DAY = 86_400_000;
const TYPES: Record<string, string> = {
  land: 'landing_page_view',
  signup: 'signup_complete',
  import: 'source_import_success',
  find: 'useful_retrieval',
  again: 'repeat_retrieval',
};

/** "find 2 b" is a retrieval on day 2 in the session, or from the channel, b. */
function growthOf(story: string) {
  const events = story.split(', ').map((step): BusinessEvent => {
    const [kind = '', day, tag] = step.split(' ');
    return { type: TYPES[kind] ?? kind, time: Number(day) * DAY, user: 'ada', session: tag, source: tag };
  });
  return computeGrowth(events, { start: 0, days: 10, measured: new Set(events.map(({ type }) => type)) });
}

// Day 7 after the import still counts and day 8 does not. The second story stays in one session,
// the fourth finds things only before its import, and the last has no importer to divide by.
test.each([
  ['import 0, find 1 a, again 7 b', 100],
  ['import 0, find 1 a, again 1 a', 0],
  ['import 0, find 1 a, again 8 b', 0],
  ['find 0 a, again 1 b, import 2', 0],
  ['find 0 a, again 1 b', null],
])('the activation rate of "%s" is %s', (story, rate) => {
  expect(growthOf(story).totals.activation).toBe(rate);
});

test('a quiet day is a zero, a kind that nobody records is no figure, and the best channel comes first', () => {
  expect(growthOf('land 0, land 0.9, land 2').chartData.slice(0, 3)).toEqual([
    { date: '1970-01-01', traffic: 2, signups: null },
    { date: '1970-01-02', traffic: 0, signups: null },
    { date: '1970-01-03', traffic: 1, signups: null },
  ]);
  expect(
    growthOf('land 0 ads, land 0 ads, land 0 Ads, signup 0 ads, land 1 mail, signup 1 mail').utmPerformance,
  ).toEqual([
    { source: 'mail', land: 1, signup: 1, rate: 100 },
    { source: 'ads', land: 3, signup: 1, rate: 33.3 },
  ]);
});
