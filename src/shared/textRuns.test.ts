/*
 * Feeds `runsToText` each stored form of rich text, alone and mixed, and expects the plain text.
 */
import { expect, it } from 'vitest';
import { runsToText } from './textRuns';

it.each([
  ['plain text', 'a', 'a'],
  ['editor runs', [{ text: 'a ' }, { text: 'b', bold: true }], 'a b'],
  ['runs without plain_text', [{ type: 'text', text: { content: 'a' } }], 'a'],
  ['an empty plain_text beside the content', [{ plain_text: '', text: { content: 'a' } }], 'a'],
  ['mixed forms', ['a', { plain_text: 'b' }, { text: 'c' }], 'abc'],
  ['an older code block', [{ text: { text: 'a' } }], 'a'],
  ['a title cell', { type: 'title', title: [{ plain_text: 'a' }] }, 'a'],
  ['values that are no text', [null, 3, { text: {} }], ''],
])('reads %s', (_name, value, text) => {
  // An empty `plain_text` must not hide the content beside it, and entries without text add
  // nothing instead of "null" or "3".
  expect(runsToText(value)).toBe(text);
});
