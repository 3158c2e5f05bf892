/*
 * Checks that the prefix `T-` and the next number 7 are displayed as `T-7`.
 */
import { expect, it } from 'vitest';
import { getDefaultRowPropertyValue } from './rowValues';

it('gives a new unique id the next number of its settings', () => {
  expect(getDefaultRowPropertyValue('unique_id', { prefix: 'T-', next_number: 7 })).toMatchObject({ display: 'T-7' });
});
