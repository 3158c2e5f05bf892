/*
 * Checks that computed numbers come out as decimal arithmetic on paper gives them, although
 * floating point misses by a hair. Expected amounts are worked out in whole cents, so they carry
 * no such error themselves. The rounding helpers are tested directly and through formulas,
 * footers, charts and rollups.
 */
import { expect, it } from 'vitest';
import { formatFormulaValue, formatRollupValue } from '../computed/display';
import { ON_DEVICE } from '../dates/calendar';
import { compileFormula } from '../formula/evaluate';
import { buildChartSeries } from '../layouts/charts';
import { computeColumnCalculation } from '../query/calculations';
import { property, row } from '../testing';
import { roundAverage, roundTo, Tally } from './figures';

/** An amount of whole cents, such as 1249 for 12.49, without binary fractions. */
const written = (cents: number) => `${Math.trunc(cents / 100)}.${String(cents % 100).padStart(2, '0')}`;
/**
 * Drops trailing zeros, 12.50 to 12.5 and 3.00 to 3. It needs the two decimals that `written`
 * adds: a bare 100 would shrink to 1.
 */
const shortly = (text: string) => text.replace(/\.?0+$/, '');

it('rounds as a pocket calculator does, whatever the amount and the tax', () => {
  const price = property('price', 'number');
  const wrong: string[] = [];
  for (const percent of [7, 19, 21, 25, 5.5]) {
    const total = compileFormula(`price * ${1 + percent / 100}`, [price], ON_DEVICE);
    for (let cents = 1; cents < 4000; cents += 1) {
      // Adding 500 before dividing by 1000 rounds halves up: 1050 cents at 19% give 1249500, then
      // 1250000 and so 12.50.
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
  // `toBe` tells -0 from 0, so the last case needs the `|| 0` at the end of `roundTo`.
  expect(roundTo(number, decimals)).toBe(rounded);
});

const DOLLAR = { format: 'dollar' };
// Without a set precision, the longest input decides: 0.012 and 0.017 have three decimals, so
// 0.01533 becomes 0.015. An average of 0.00333 would vanish at two decimals and keeps its own.
it.each<[number[], object, string]>([
  [[1, 2, 2], {}, '1.67'],
  [[0.012, 0.017, 0.017], {}, '0.015'],
  // The sum is 0.3 with an error behind it, and no number with seventeen decimals.
  [[0.1 + 0.2, 0.3, 0.4], {}, '0.33'],
  [[0, 0, 0.01], {}, '0.003333'],
  [[1 / 3, 1 / 3, 1], {}, '0.555556'],
  [[1, 2, 2], { precision: 3 }, '1.667'],
  [[2.998, 3], DOLLAR, '$3'],
  [[1.0049, 1.005], DOLLAR, '$1'],
])('shows the average of %j under %j as %s, in footers and in charts', (numbers, settings, shown) => {
  const [group, rate] = [property('group', 'select'), property('rate', 'number', settings)];
  const rows = numbers.map((number, index) => row(`${index}`, { rate: number }));
  expect(computeColumnCalculation(rows, rate, 'average', ON_DEVICE)?.value).toBe(shown);
  const chart = { measureProperty: rate, aggregation: 'average' } as const;
  expect(buildChartSeries(rows, group, chart, ON_DEVICE).map(({ text }) => text)).toEqual([shown]);
});

it.each([
  [1.00001, [1, 1.00002], 1.00001],
  [1e-20, [1e-20], 1e-20],
  [123456789.0625, [123456789.125, 123456789], 123456789.063],
])('rounds the average %d of %j to %d', (average, numbers, rounded) => {
  expect(roundAverage(average, numbers)).toBe(rounded);
});

it('adds a hundred thousand amounts to the cent', () => {
  const amounts = Array.from({ length: 100_000 }, () => 4999.99);
  // Plain adding would drift over so many steps; `Tally` gathers what they lose in `#rest` and
  // adds it back when `sum` is read.
  expect(Tally.of(amounts).sum).toBe(499_999_000);
  const rows = amounts.map((amount, index) => row(`${index}`, { amount }));
  const money = property('amount', 'number', { format: 'dollar' });
  expect(computeColumnCalculation(rows, money, 'sum', ON_DEVICE)?.value).toBe('$499,999,000');
  expect(formatRollupValue(Tally.of([0.1, 0.2, 1234.5005]).sum, 'sum', ON_DEVICE)).toBe('1,234.801');
});
