// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { fieldSelection, placeFieldCaret, readLines, rewriteField, showLines } from './fieldCaret';

// The caret starts at 9, the end of "begin\nend". Four characters put in above carry it to 13,
// while the same four put in behind it leave it at 9 unless the change is the editor's own redo.
it.each([
  ['others write above it', 'new begin\nend', 13],
  ['others write below it', 'begin\nend new', 9],
  ['others take its word away', 'begin', 5],
  ['a redo brings words back at it', 'begin\nend new', 13, true],
])('a caret keeps its place in the text after a change: %s', (_where, after, expected, isOwnStep = false) => {
  const field = document.createElement('code');
  field.tabIndex = 0;
  field.textContent = 'begin\nend';
  document.body.replaceChildren(field);
  // Only the field that has the focus gets its caret back, and a code element takes the focus only
  // with a tabIndex.
  field.focus();
  placeFieldCaret(field, 9);
  const write = () => {
    field.textContent = after;
  };
  rewriteField(field, write, isOwnStep);
  expect(fieldSelection(field)).toEqual({ start: expected, end: expected });
});

it.each([
  ['', ''],
  ['one\ntwo', 'one\ntwo'],
  // What a browser leaves behind when somebody has pressed Enter at the end.
  ['one\n\n', 'one\n<br>'],
])('the lines %j are drawn with an empty last one, and read again as they are', (text, markup) => {
  // One final line break becomes the br, so "one\n\n" keeps its first break as text and regains
  // the second when read.
  const field = document.createElement('div');
  showLines(field, text);
  expect([field.innerHTML, readLines(field)]).toEqual([markup, text]);
});
