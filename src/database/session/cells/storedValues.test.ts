/*
 * Checks that an edited value takes the shape in which its row already stores that property. Each
 * table entry gives a name, the property, the stored value, the edit and the expected result, and
 * one test body runs them all.
 */
import { describe, expect, it } from 'vitest';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { coerceRowPropertyValue } from './storedValues';

const property = (property_type: string, property_config = {}): SchemaProperty => ({
  property_id: 'p',
  property_name: 'P',
  property_type,
  property_config,
  property_position: 0,
});
/**
 * The option has no color, so the wrapped case expects gray, the default. In the plain case the
 * stored value is a bare id, and the edit comes back unchanged as 'b'.
 */
const select = property('select', { options: [{ id: 'b', name: 'B' }] });
const A = { name: 'A', color: 'red' };

describe('an edited value', () => {
  it.each([
    ['an option where only its id is kept', select, 'a', 'b', 'b'],
    ['an option in an older wrapper', select, { select: A }, 'b', { select: { id: 'b', name: 'B', color: 'gray' } }],
    ['no option in an older wrapper', select, { select: A }, null, { select: null }],
    ['a tick in a wrapper', property('checkbox'), { checkbox: false }, true, { checkbox: true }],
    ['a plain tick', property('checkbox'), false, true, true],
    [
      'a number that was cleared',
      property('number'),
      { type: 'number', number: 3 },
      '',
      { type: 'number', number: null },
    ],
    ['an address with blanks', property('email'), '', ' ada@example.com ', 'ada@example.com'],
    ['a text with blanks', property('text'), '', ' as typed ', ' as typed '],
    ['files, whose addresses stay', property('files'), [], [{ name: 'a', url: 'u' }], [{ name: 'a', url: 'u' }]],
  ])('%s', (_name, of, stored, edited, kept) => {
    expect(coerceRowPropertyValue(of, stored, edited)).toEqual(kept);
  });
});
