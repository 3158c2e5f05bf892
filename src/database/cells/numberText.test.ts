import { expect, it } from 'vitest';
import { isNoNumber } from './numberText';

it.each([
  ['letters', 'abc', true],
  ['a block of cells', '11\t22\n33\t44', true],
  ['a date', '5/1/2026', true],
  ['a date with dots', '01.05.2026', true],
  ['a size', '3 m2', true],
  ['a key', '7', false],
  ['the sign of a number', '-', false],
  ['a cell', '1250\n', false],
  ['a price', '€ 1 234,50', false],
  ["a price with the thousands' sign of another country", "1'234.50 CHF", false],
  ['a price with dots and a comma', '1.234.567,50', false],
  ['a power', '1e-5', false],
])('tells whether %s can stand in a number field', (_, text, isRefused) => {
  expect(isNoNumber(text)).toBe(isRefused);
});
