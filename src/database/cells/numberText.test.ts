/*
 * Pins down how typed or pasted text becomes a number. One table covers which texts a number field
 * turns away, the other how decimal and thousands' signs are told apart.
 */
import { expect, it } from 'vitest';
import { readNumberText } from '../engine/values/numberText';
import { isNoNumber, withDecimalPoint } from './numberText';

it.each([
  ['letters', 'abc', true],
  ['a block of cells', '11\t22\n33\t44', true],
  ['a date', '5/1/2026', true],
  ['a date with dots', '01.05.2026', true],
  ['a size', '3 m2', true],
  ['a negative amount in brackets', '$(1,200.00)', true],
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

// In "1,234" the comma parts thousands, but "0,125" starts with a zero and "3,1234" has four
// digits behind, so there it is the decimal sign.
it.each([
  ['12,5', '12.5'],
  ['-1234,50', '-1234.50'],
  ['3,1234', '3.1234'],
  ['0,125', '0.125'],
  ['1,234', '1234'],
  ['1,234,567', '1234567'],
  ['1,234.5', '1234.5'],
  ['1.234,50', '1234.50'],
  ['1.234.567,125', '1234567.125'],
  ['€ 1 234,50', '1234.50'],
])('writes %s with a decimal point as %s', (text, number) => {
  expect(withDecimalPoint(text)).toBe(number);
  // The engine reads the raw text, so both readers must agree on each row.
  expect(readNumberText(text)).toBe(Number(number));
});
