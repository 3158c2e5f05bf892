import { expect, it } from 'vitest';
import { formatFormulaValue, formatRollupValue } from '../computed/display';
import { ON_DEVICE } from '../dates/calendar';
import { compileFormula } from '../formula/evaluate';
import { computeColumnCalculation } from '../query/calculations';
import { property, row } from '../testing';
import { roundTo, Tally } from './figures';

/** An amount of whole cents, such as 1249 for 12.49, without binary fractions. */
const written = (cents: number) => `${Math.trunc(cents / 100)}.${String(cents % 100).padStart(2, '0')}`;
const shortly = (text: string) => text.replace(/\.?0+$/, '');

it('rounds as a pocket calculator does, whatever the amount and the tax', () => {
  const price = property('price', 'number');
  const wrong: string[] = [];
  for (const percent of [7, 19, 21, 25, 5.5]) {
    const total = compileFormula(`price * ${1 + percent / 100}`, [price], ON_DEVICE);
    for (let cents = 1; cents < 4000; cents += 1) {
      const exact = written(Math.floor((cents * (1000 + percent * 10) + 500) / 1000));
      const shown = formatFormulaValue(total(row('1', { price: cents / 100 })) as number, ON_DEVICE);
      const rounded = roundTo((cents / 100) * (1 + percent / 100), 2);
      if (shown !== shortly(exact) || rounded !== Number(exact)) wrong.push(`${cents} + ${percent}%: ${shown}`);
    }
  }
  expect(wrong).toEqual([]);
});

it.each([
  [10.5 * 1.19, 2, 12.5],
  [-2.5, 0, -3],
  [1.005, 2, 1.01],
  [1e21, 2, 1e21],
  [-0.001, 2, 0],
])('rounds %d to %i decimals', (number, decimals, rounded) => {
  expect(roundTo(number, decimals)).toBe(rounded);
});

it('adds a hundred thousand amounts to the cent', () => {
  const amounts = Array.from({ length: 100_000 }, () => 4999.99);
  expect(Tally.of(amounts).sum).toBe(499_999_000);
  const rows = amounts.map((amount, index) => row(`${index}`, { amount }));
  const money = property('amount', 'number', { format: 'dollar' });
  expect(computeColumnCalculation(rows, money, 'sum', ON_DEVICE)?.value).toBe('$499,999,000');
  expect(formatRollupValue(Tally.of([0.1, 0.2, 1234.5005]).sum, 'sum', ON_DEVICE)).toBe('1,234.801');
});
