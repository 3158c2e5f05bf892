/*
 * Swaps a recorded name in a mention for the current one, keeping what trails it, and expects text
 * that no known name fits to come back unchanged.
 */
import { expect, test } from 'vitest';
import { renameMention } from './mentionNames';

test.each([
  ['@Plans', 'Garden', ['Plans'], '@Garden'],
  ['@Plans, and so on', 'Garden', ['Plans'], '@Garden, and so on'],
  ['@Planning', 'Garden', ['Plan'], '@Planning'],
  ['@Plans for May', 'Garden', ['Plans '], '@Plans for May'],
  ["@Plans's", 'Garden', ['Plans'], "@Garden's"],
  ['@Plans (old)', 'Plans', ['Plans (old)'], '@Plans'],
  ['@Plans for May', 'Plans for May', ['Plans'], '@Plans for May'],
  ['@Plans for May', 'Garden', ['Plans'], '@Plans for May'],
  ['@Pl by phone: 0612345', 'Plans', ['Plans'], '@Pl by phone: 0612345'],
])('"%s" of a page named "%s" now', (text, name, known, renamed) => {
  expect(renameMention(text, name, known)).toBe(renamed);
});
