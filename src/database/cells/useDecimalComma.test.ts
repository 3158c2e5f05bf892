// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import type { InputEvent } from 'react';
import { expect, it } from 'vitest';
import { readNumberText } from '../engine/values/numberText';
import { useDecimalComma } from './useDecimalComma';

/**
 * The field is a plain text input, so it keeps whatever value it is given. `value` is what it
 * holds before `data` is written, and `type` lets a case pass as the end of a composition. The
 * cast is needed because only three members of the event are filled in.
 */
const inputOf = (data: string, value: string, type = 'textInput') => {
  const currentTarget = Object.assign(document.createElement('input'), { value });
  return { data, currentTarget, nativeEvent: new Event(type) } as unknown as InputEvent<HTMLInputElement>;
};

// One comma with three digits after it parts thousands, so 1,234 is 1234, while in 1,234,5 the
// last comma is the decimal one.
it.each([
  ['12,5', '12.5'],
  ['1234,50', '1234.50'],
  ['1,234', '1234'],
  ['1,234,567', '1234567'],
  ['1,234.5', '1234.5'],
  ['1,234,5', '1234.5'],
])('reads "%s", from which the browser drops the commas, as %s', (typed, meant) => {
  const { result } = renderHook(useDecimalComma);
  let value = '';
  // The comma is watched but never added, as the browser would drop it: for "12,5" the field holds
  // 12 at the comma and 125 at the end, from which 12.5 has to be read.
  for (const key of typed) {
    result.current.watchComma(inputOf(key, value));
    if (key !== ',') value += key;
  }
  expect(result.current.readComma(value)).toBe(meant);

  // The same hook then gets the whole text in one piece over a 7, so nothing kept from the typing
  // before may change the result.
  result.current.watchComma(inputOf(typed, '7'));
  expect(result.current.readComma(typed.replaceAll(',', ''))).toBe(meant);
});

// A leading zero rules out thousands, so 0,125 stays a fraction although three digits follow its
// comma.
it.each([
  ['1,234', '1234', '1234'],
  ['0,125', '0125', '0.125'],
  ['€ 1 234,50', '123450', '1234.50'],
  ['1.234,50', '1.23450', '1234.50'],
  ['1.234.567,125', '1.234567125', '1234567.125'],
])('reads a pasted %s, of which the browser leaves %s, as %s', (pasted, left, meant) => {
  const { result } = renderHook(useDecimalComma);
  result.current.watchComma(inputOf(pasted, '7'));
  expect(result.current.readComma(left)).toBe(meant);
  // The pasted text read directly must give the same number as the digits that the browser leaves.
  expect(readNumberText(pasted)).toBe(Number(meant));
});

// 1250 begins with the 125 that is left of "12,5", so by its digits alone it could pass for one
// more digit typed after them.
it.each([
  ['12,5', '1250'],
  ['1,5', '125'],
  ['12,', '1250'],
])('forgets the comma of "%s" when another number takes its place', (first, second) => {
  const { result } = renderHook(useDecimalComma);
  let value = '';
  for (const key of first) {
    result.current.watchComma(inputOf(key, value));
    if (key !== ',') value += key;
  }
  // The first key still finds the old number in the field, and each later one finds the new keys
  // before it: 125, then 1, 12 and 125 again for 1250.
  const typeOver = (keys: string[], selected: string) => {
    for (const [at, key] of keys.entries()) {
      result.current.watchComma(inputOf(key, at === 0 ? selected : keys.slice(0, at).join('')));
    }
  };
  typeOver([...second], value);
  expect(result.current.readComma(second)).toBe(second);
  // Now the first number comes in one piece into an empty field, and the second in one piece over
  // what is left of it.
  result.current.watchComma(inputOf(first, ''));
  typeOver([second], value);
  expect(result.current.readComma(second)).toBe(second);
});

// The dot appears with the first digit after the comma, goes when three digits make thousands, and
// comes back for the second comma.
it.each([
  ['12,50', '1 12 12 12.5 12.50'],
  ['1,234,5', '1 1 1.2 1.23 1234 1234 1234.5'],
  ['0,125', '0 0 0.1 0.12 0.125'],
])('shows %s while it is typed', (typed, shown) => {
  const { result } = renderHook(useDecimalComma);
  const field = document.createElement('input');
  const texts = [...typed].map((key) => {
    result.current.watchComma(inputOf(key, field.value));
    if (key !== ',') {
      field.value += key;
      result.current.showComma(field);
    }
    return field.value;
  });
  expect(texts.join(' ')).toBe(shown);
  // A dot that is already shown must not be put in a second time.
  expect(result.current.readComma(field.value)).toBe(field.value);
});

// The digits are in the field before the composed text is reported, so ",5" over 125 means a comma
// before the last digit. A dot that the browser has written itself stays.
it.each([
  ['12,50', '1250', '12.50'],
  [',5', '125', '12.5'],
  ['1,234', '1234', '1234'],
  ['1,234', '1.234', '1.234'],
])('reads a composed %s, of which the browser leaves %s, as %s', (composed, left, meant) => {
  const { result } = renderHook(useDecimalComma);
  const field = Object.assign(document.createElement('input'), { value: left });
  result.current.watchComma(inputOf(composed, left, 'compositionend'));
  result.current.showComma(field);
  expect(field.value).toBe(meant);
});
