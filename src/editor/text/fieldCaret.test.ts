// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { fieldSelection, placeFieldCaret, rewriteField } from './fieldCaret';

it.each([
  ['above it', 'new begin\nend', 13],
  ['below it', 'begin\nend new', 9],
  ['around it, taking its word away', 'begin', 5],
])('a caret keeps its place in the text when others write %s', (_where, after, expected) => {
  const field = document.createElement('code');
  field.tabIndex = 0;
  field.textContent = 'begin\nend';
  document.body.replaceChildren(field);
  field.focus();
  placeFieldCaret(field, 9);
  rewriteField(field, () => {
    field.textContent = after;
  });
  expect(fieldSelection(field)).toEqual({ start: expected, end: expected });
});
