import { expect, it } from 'vitest';
import { readingLimitMs } from './importSettings';

// A slow machine reads a megabyte of packed text in a minute, and takes an hour for the largest exports.
it.each([
  ['a small archive that was made to be slow holds others up for minutes', 100_000, 1, 5],
  ['a long text has time on a slow machine', 20e6, 30, 60],
  ['the largest export has hours', 20e9, 300, 400],
])('%s', (_, uploadBytes, atLeast, atMost) => {
  const minutes = readingLimitMs(uploadBytes) / 60_000;
  expect(minutes).toBeGreaterThan(atLeast);
  expect(minutes).toBeLessThan(atMost);
});
