/*
 * Checks how indenting moves lines and selection together, with both written into one string. The
 * helper turns the marks into offsets, runs the function and draws the marks again at the offsets
 * it returns, so one comparison covers text and selection.
 */
import { expect, it } from 'vitest';
import { indentLines } from './indentLines';

/** The selection stands between "[" and "]", and a caret is "|". */
function press(marked: string, isBack: boolean): string {
  const text = marked.replace(/[[\]|]/g, '');
  const start = marked.search(/[[|]/);
  // The "[" before it shifts "]" by one: in "one\nt[wo\n\nth]ree" they stand at 5 and 12, which
  // gives 5 to 11.
  const end = marked.includes(']') ? marked.indexOf(']') - 1 : start;
  const next = indentLines(text, { start, end }, isBack);
  const [before, chosen, after] = [
    next.text.slice(0, next.start),
    next.text.slice(next.start, next.end),
    next.text.slice(next.end),
  ];
  return `${before}${chosen ? `[${chosen}]` : '|'}${after}`;
}

it.each([
  ['[one\ntwo\nthree]', '  [one\n  two\n  three]'],
  ['one\nt[wo\n\nth]ree', 'one\n  t[wo\n\n  th]ree'],
  ['[one\n]two', '  [one\n]two'],
])('indents the lines that are chosen, and no other: %j', (before, after) => {
  expect(press(before, false)).toBe(after);
});

// A step back is a tab or up to two spaces, so four spaces become two and a single one goes
// entirely.
it.each([
  ['  [one\n  two\n  three]', '[one\ntwo\nthree]'],
  ['if a:\n    b()\n    |', 'if a:\n    b()\n  |'],
  ['if a:\n\tb|()', 'if a:\nb|()'],
  ['  if a:\n b|()', '  if a:\nb|()'],
  ['one\n|two', 'one\n|two'],
])('takes the lines back by one step as far as they have one: %j', (before, after) => {
  expect(press(before, true)).toBe(after);
});
