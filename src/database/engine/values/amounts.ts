import type { PropertyValue } from '../../../shared/databaseTypes';
import { compileAmountReader } from './numberText';
import { isEmptyValue, toNumberValue } from './plainValues';

const isText = (value: PropertyValue): value is string => typeof value === 'string';

/** The numbers that totals count, also those in texts such as "1.250,00 €", and how many values are none. */
export function readAmounts(values: readonly PropertyValue[]): { numbers: number[]; uncounted: number } {
  const readText = compileAmountReader(values.filter(isText));
  const numbers: number[] = [];
  let uncounted = 0;
  for (const value of values) {
    const number = isText(value) ? readText(value) : typeof value === 'boolean' ? null : toNumberValue(value);
    if (number !== null) numbers.push(number);
    else if (!isEmptyValue(value)) uncounted += 1;
  }
  return { numbers, uncounted };
}

/** Stands beside such a total. */
export const uncountedText = (uncounted: number | undefined): string =>
  uncounted ? `${uncounted} not counted: no ${uncounted === 1 ? 'number' : 'numbers'}` : '';
