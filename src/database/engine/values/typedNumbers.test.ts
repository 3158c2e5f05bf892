/*
 * Checks how typed text becomes a number: first with the default decimal point, then with a comma
 * as the decimal sign, and last with the sign that a column's format settles. The last table also
 * writes numbers out and reads them back.
 */
import { expect, it } from 'vitest';
import { property } from '../testing';
import { decimalSignIn } from './format';
import { decimalSignOf, withDecimalSign } from './numberText';
import { readTypedNumber } from './typedNumbers';

// Null stands for an empty text, undefined for one that is no number or would lose digits:
// 123456789012345678 turns into 123456789012345680 as a double, so its digits no longer match the
// typed ones.
it.each<[string, number | null | undefined]>([
  ['', null],
  [' ', null],
  ['-', undefined],
  ['+40', 40],
  ['.5', 0.5],
  ['1e-5', 0.00001],
  ['-1,5', -1.5],
  [',5', 0.5],
  ['0,125', 0.125],
  ['1,234', 1234],
  ['1.234,50 €', 1234.5],
  ['$-1,200.00', -1200],
  ['\u22121.234,56 €', -1234.56],
  ['\u20137', -7],
  ['１２．５', 12.5],
  ["1'234.50 CHF", 1234.5],
  ['70 EUR', 70],
  ['0.1000', 0.1],
  ['123456789012345678', undefined],
  ['0.12345678901234567891', undefined],
  ['1e999', undefined],
  ['1,,5', undefined],
  ['1/2', undefined],
  ['10:30', undefined],
  ['1.234.567', undefined],
  ['$(1,200.00)', -1200],
  ['(1,250.00)', -1250],
  ['1.250,00- €', -1250],
  ['(-5)', undefined],
  ['1990-', undefined],
  ['12\t500', undefined],
  ['11\t22', undefined],
  ['3 m²', undefined],
  ['0x10', undefined],
])('reads %j as %j', (text, number) => {
  expect(readTypedNumber(text)).toBe(number);
});

it.each<[string, number | undefined]>([
  ['1.250', 1250],
  ['1,250', 1.25],
  ['1.234.567', 1_234_567],
  ['0.125', 0.125],
  ['1.5', 1.5],
  ['1,234.50', 1234.5],
  [',5', 0.5],
  ['1,,5', undefined],
])('reads %j as %j in a language that begins decimals with a comma', (text, number) => {
  expect([decimalSignOf('de-DE'), decimalSignOf('en-US')]).toEqual(['comma', 'point']);
  // The sign settles what a single separator means: 1,250 gives 1.25 here, while 1,234 gives 1234
  // in the table above.
  expect(readTypedNumber(text, 'comma')).toBe(number);
});

it.each<[string, object, number]>([
  ['€2,000', { format: 'euro' }, 2000],
  ['(1,250)', { format: 'number_with_commas' }, -1250],
  ['2,000', { format: 'number' }, 2],
  ['2,000', { format: 'euro', precision: 3 }, 2],
  ['1234,567', { format: 'euro' }, 1234.567],
  ['12,50', { format: 'euro' }, 12.5],
  ['1.250', { format: 'euro' }, 1250],
])('reads %j where commas begin decimals and the column is %j', (text, config, number) => {
  // The column can overrule the device's comma: 2,000 is 2000 in a euro column, but 2 once its
  // precision is 3.
  const sign = decimalSignIn(property('it', 'number', config), 'comma');
  expect(readTypedNumber(text, sign)).toBe(number);
  // A field shows the number so that it is read as the same again.
  for (const stored of [number, 1.255, -0.125]) {
    expect(readTypedNumber(withDecimalSign(String(stored), sign), sign)).toBe(stored);
  }
});
