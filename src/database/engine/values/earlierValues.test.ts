/*
 * Checks what a property shows of values that were stored while it had another type. The tables
 * store one value, read it through a property marked as having had another type, and compare the
 * result as an exported cell would show it. Separate cases cover the order of day and month,
 * values of the property's own type, renamed options, and filters over converted rows.
 */
import { describe, expect, it } from 'vitest';
import type { PropertyType, PropertyValue } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { filterRows } from '../query/filter';
import { property, row } from '../testing';
import { getExportCellText } from '../transfer/exportTable';
import { toRichText } from './text';
import { getPropertyValue } from './values';

const RED = { id: 'option_red', name: 'Red', color: 'red' };
/**
 * The comma in the name shows that a choice found by its id keeps its whole name and is not split
 * into "Salt" and "pepper".
 */
const BLUE = { id: 'option_blue', name: 'Salt, pepper', color: 'blue' };
/**
 * An option whose name is a figure lets a choice turn into a number: "option_5" is read as "5" and
 * then as 5.
 */
const options = [RED, BLUE, { id: 'option_5', name: '5', color: 'gray' }];
const ADA = { id: 'u1', name: 'Ada', email: 'ada@example.com' };
const FILE = { id: 'm1', name: 'a.png', url: 'https://example.com/a.png' };
/**
 * The type marks the record as a place; without it a place property would read the record as a
 * text.
 */
const ROME = { type: 'place', name: 'Rome', address: '', latitude: null, longitude: null, map_url: '' };

/** What a property of the type shows of a value that it stored as another type. */
function shown(type: PropertyType, stored: PropertyValue): PropertyValue {
  // The type is the one that the property has now, while the value keeps the form that its earlier
  // type gave it.
  const value = getPropertyValue(row('1', { p: stored }), property('p', type, { had_other_type: true, options }));
  // Numbers and booleans stay as they are, so that 5 and "5" or false and an empty text cannot
  // pass for each other.
  return typeof value === 'number' || typeof value === 'boolean' ? value : getExportCellText(value);
}

describe('a property that had another type shows its values', () => {
  // "Red, Green" shows the difference between the two kinds of choice. A list splits it at the
  // comma, finds the option Red and keeps Green as a bare name; a single choice keeps the whole
  // text as one name. Both look alike once exported.
  it.each<[string, PropertyValue, Partial<Record<PropertyType, PropertyValue>>]>([
    [
      'choice',
      'option_red',
      { multi_select: 'Red', status: 'Red', text: 'Red', url: 'Red', people: 'Red', checkbox: false },
    ],
    ['choice with a comma', 'option_blue', { multi_select: 'Salt, pepper', select: 'Salt, pepper' }],
    ['choice of a number', 'option_5', { number: 5, text: '5', date: '' }],
    ['list of choices', [RED, BLUE], { select: 'Red', status: 'Red', text: 'Red, Salt, pepper', number: '' }],
    ['empty list', [], { select: '', text: '', checkbox: false, number: '', date: '' }],
    ['older choice', { select: RED }, { multi_select: 'Red', text: 'Red' }],
    ['deleted choice', 'option_gone', { multi_select: '', select: '' }],
    ['text', 'red', { select: 'Red', multi_select: 'Red', number: '', checkbox: false, date: '', files: '' }],
    ['list in a text', 'Red, Green', { select: 'Red, Green', multi_select: 'Red, Green' }],
    [
      'imported text',
      toRichText('12'),
      { number: 12, select: '12', multi_select: '12', email: '12', date: '', place: '12' },
    ],
    ['price', '1,234.50', { number: 1234.5 }],
    ['price with a decimal comma', toRichText('1.234,50 €'), { number: 1234.5 }],
    ['share', '50%', { number: 50, text: '50%' }],
    ['text with a number', 'Room 12', { number: '' }],
    ['yes or no', 'no', { checkbox: false, select: 'no' }],
    ['mark', toRichText('x'), { checkbox: true }],
    ['number', 0, { text: '0', select: '0', multi_select: '0', checkbox: false, date: '' }],
    ['tick', true, { text: 'true', number: 1, select: 'true', date: '' }],
    ['day', { start: '2026-05-01' }, { text: '2026-05-01', select: '2026-05-01', number: '', checkbox: false }],
    ['range', { start: '2026-05-01', end: '2026-05-03' }, { text: '2026-05-01 → 2026-05-03' }],
    ['written day', toRichText('May 1, 2026'), { date: '2026-05-01' }],
    ['written time', 'March 5, 2026 3:30 PM', { date: '2026-03-05T15:30:00' }],
    ['time as browsers write it', '3/5/2026, 3:30:10\u202fPM', { date: '2026-03-05T15:30:10' }],
    ['written time with its day in numbers', '2026-03-05 15:30', { date: '2026-03-05T15:30:00' }],
    ['instant', '2026-03-05T15:30:00.000Z', { date: '2026-03-05T15:30:00.000Z' }],
    ['day of leap years', '29 February 2028', { date: '2028-02-29' }],
    ['day that its month lacks', '2026-02-30', { date: '' }],
    ['time of a day that its month lacks', '2026-02-30T10:00:00.000Z', { date: '' }],
    ['written day that its month lacks', 'February 30, 2026', { date: '' }],
    ['day of no month', '2026-13-45', { date: '', text: '2026-13-45' }],
    ['day in numbers', '5/1/2026', { date: '2026-05-01', text: '5/1/2026' }],
    ['day in numbers that no month has', '31/12/2026', { date: '' }],
    ['day in another language', '5. März 2026', { date: '2026-03-05' }],
    ['short year', '5/1/26', { date: '2026-05-01' }],
    ['written range', 'May 1, 2026 → May 3, 2026', { date: '2026-05-01 → 2026-05-03' }],
    ['text that browsers take for a date', 'Room 12', { date: '' }],
    ['person', [ADA], { text: 'Ada', select: 'Ada', multi_select: 'Ada', files: '' }],
    ['file', [FILE], { text: 'a.png', url: FILE.url, select: 'a.png' }],
    ['address', FILE.url, { files: FILE.url, text: FILE.url }],
    ['place', ROME, { text: 'Rome', select: 'Rome', date: '' }],
  ])('%s', (_, stored, expected) => {
    const types = Object.keys(expected);
    // Only the types that a row of the table lists are compared, and all of them at once, so that
    // a failure shows every type that differs.
    expect(Object.fromEntries(types.map((type) => [type, shown(type, stored)]))).toEqual(expected);
  });

  it('as days before months where the column says so', () => {
    // The flag turns "03/04/2026" into 3 April. "12/31/2026" then has no valid month and gives an
    // empty text; the order is not swapped to make it fit.
    const due = property('p', 'date', { had_other_type: true, is_day_first: true });
    const read = (text: string) => getPropertyValue(row('1', { p: text }), due);
    expect(['03/04/2026', '31/12/2026', '12/31/2026'].map(read)).toEqual(['2026-04-03', '2026-12-31', '']);
  });

  it('of its own type as before', () => {
    // These properties are marked as having had another type too, so their own values pass through
    // the same conversion and must survive it, including the older forms that wrap a checkbox or a
    // number in a record.
    const values: Array<[PropertyType, PropertyValue, PropertyValue]> = [
      ['people', [ADA], 'Ada'],
      ['files', [FILE], 'a.png'],
      ['place', ROME, 'Rome'],
      ['date', { start: '2026-05-01' }, '2026-05-01'],
      ['checkbox', { checkbox: false }, false],
      ['number', { number: 5 }, 5],
      ['multi_select', [RED, 'option_5'], 'Red, 5'],
    ];
    // The second argument names the type in the message when one of them fails.
    for (const [type, stored, text] of values) expect(shown(type, stored), type).toBe(text);
  });

  it('under the new name of an option that was made from them', () => {
    // The option remembers the text it was made from. That text contains a comma, so the whole of
    // it has to be looked up before it is split, or it would become "Sea" and "sun".
    const beach = { id: 'option_sea', name: 'Beach', value: 'Sea, sun', color: 'blue' };
    const tags = property('p', 'multi_select', { had_other_type: true, options: [beach] });
    expect(getPropertyValue(row('1', { p: 'Sea, sun' }), tags)).toEqual([beach]);
  });

  it('one choice each, which filters find', () => {
    // The cases below change the type of this same object, so their order matters: list, single
    // choice, text.
    const tags = property('p', 'multi_select', { had_other_type: true, options });
    const rows = [row('1', { p: 'option_red' }), row('2', { p: 'option_5' }), row('3')];
    // Rows and property are looked up at each call, so the helper sees a later change of type and
    // the row that is added further down.
    const find = (condition: string, value?: unknown) =>
      filterRows(rows, [{ property: 'p', condition, value }], [tags], ON_DEVICE).map(({ id }) => id);
    expect(getPropertyValue(rows[0], tags)).toEqual([RED]);
    expect(find('contains_any', ['Red'])).toEqual(['1']);
    // The third row has no value at all, and the conversion leaves a missing value as it is.
    expect(find('is_empty')).toEqual(['3']);
    // A filter that was made while the property was a list still holds when it is a single choice again.
    tags.property_type = 'select';
    expect(find('contains_any', ['Red'])).toEqual(['1']);
    // A row without a value contains none of the names, so the empty third row is found as well.
    expect(find('contains_none', ['Red'])).toEqual(['2', '3']);
    // A text names all choices of the list.
    tags.property_type = 'text';
    // As a text, this row reads "5, Red": the ids are replaced by the names and joined with a
    // comma, which is why both names can be found in it.
    rows.push(row('4', { p: ['option_5', 'option_red'] }));
    expect(find('contains_any', ['Red'])).toEqual(['1', '4']);
    expect(find('contains_all', ['Red', '5'])).toEqual(['4']);
    expect(find('contains_none', 'Red')).toEqual(['2', '3']);
  });
});
