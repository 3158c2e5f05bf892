/*
 * Checks the wording against a fixed clock.
 */
import { expect, it } from 'vitest';
import { relativeTime } from './relativeTime';

const now = Date.parse('2026-03-10T12:00:00Z');

// Units round down: 90 minutes read as 1h, and exactly 60,000 ms already count as 1m.
it.each([
  ['2026-03-10T11:59:30Z', 'Just now'],
  ['2026-03-10T10:30:00Z', '1h ago'],
  ['2026-03-10T11:01:00Z', '59m ago'],
  ['2026-03-07T12:00:00Z', '3d ago'],
  [now - 60_000, '1m ago'],
  ['soon', null],
  ['', null],
  [null, null],
])('says how long ago %s was', (time, words) => {
  expect(relativeTime(time, now)).toBe(words);
});
