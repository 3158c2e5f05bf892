/*
 * Checks how stored values are read as typed ones. Most cases build a row and a property and pass
 * both to getPropertyValue, which finds the stored value by id or name and then converts it by the
 * property's type; times and authors come from the row itself. The last two tests call the text,
 * number, id and place helpers directly.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PropertyType } from '../../../shared/databaseTypes';
import { property, row } from '../testing';
import { extractTextFromRichText } from './text';
import {
  formatPlaceValue,
  formatUniqueIdValue,
  getPropertyValue,
  getUniqueIdNumber,
  normalizePlaceValue,
  toNumberValue,
} from './values';

const options = [
  { id: 'opt_done', name: 'Done', color: 'green' },
  { id: 'opt_open', name: 'Open', color: 'gray' },
];
const [done, open] = options;

describe('getPropertyValue', () => {
  // Each entry gives the type, what is stored and what is read. A checkbox goes by truthiness, so
  // the text "false" counts as checked. A choice that matches no option keeps its text as the
  // name, while a multi-select that isn't stored as a list reads as empty.
  it.each<[PropertyType, unknown, unknown]>([
    ['title', [{ plain_text: 'a' }, { text: { content: 'b' } }, null], 'ab'],
    ['number', '12.5', 12.5],
    ['number', { number: 5 }, 5],
    ['number', { value: null, amount: '7' }, 7],
    ['number', 'abc', null],
    ['number', ' ', null],
    ['checkbox', 'false', true],
    ['checkbox', 0, false],
    ['select', 'opt_done', done],
    ['select', 'Done', done],
    ['select', ' {"id":"x","name":"X"}', { id: 'x', name: 'X' }],
    ['status', 'Gone', { name: 'Gone' }],
    ['status', '{broken', { name: '{broken' }],
    ['select', '', null],
    ['multi_select', [done, 'opt_open', 'new'], [done, open, { name: 'new', value: 'new' }]],
    ['multi_select', 'Done', []],
    ['people', ['Ada', { id: '1' }], [{ id: 'Ada', name: 'Ada' }, { id: '1' }]],
    ['files', ['a.pdf'], [{ name: 'a.pdf', url: 'a.pdf' }]],
    ['date', '2024-05-01', '2024-05-01'],
    ['date', { reminder: 'at_time' }, { start: '', reminder: 'at_time' }],
    ['date', {}, ''],
    ['relation', ['a'], ['a']],
    ['formula', { plain_text: 'x' }, 'x'],
    ['some_later_type', [{ plain_text: 'x' }], 'x'],
    ['text', null, ''],
    // Older rows wrap their values.
    ['title', { type: 'title', title: [{ plain_text: 'a' }] }, 'a'],
    ['text', { rich_text: [{ plain_text: 'a' }] }, 'a'],
    ['email', { email: 'a@b.c' }, 'a@b.c'],
    ['checkbox', { checkbox: false }, false],
    ['select', { select: { name: 'Later' } }, { name: 'Later' }],
    ['status', { type: 'status', status: null }, null],
    ['multi_select', { multi_select: ['Done'] }, [done]],
  ])('reads a stored %s of %j', (type, stored, typed) => {
    expect(getPropertyValue(row('1', { p: stored }), property('p', type, { options }))).toEqual(typed);
  });

  it.each([
    ['opt_done', 'Done'],
    [[done, 'opt_open'], 'Done, Open'],
    ['typed since', 'typed since'],
  ])('reads %j in a text that was a choice before as %s', (stored, text) => {
    // The kept options still turn ids into names after the property has become a text; what
    // matches none of them passes through unchanged.
    expect(getPropertyValue(row('1', { p: stored }), property('p', 'text', { kept_options: options }))).toBe(text);
  });

  it('finds a value by id, then by name in any letter case, and in properties before metadata', () => {
    const due = { ...property('p1', 'text'), property_name: 'Due' };
    const held = { ...row('1', { DUE: 'by name' }), metadata: { due: 'old' } };
    // The lowercase key in metadata wins over the uppercase one in properties. With the same key
    // in both, as in the next check, properties win.
    expect(getPropertyValue(held, due)).toBe('old');
    expect(getPropertyValue({ ...held, metadata: { DUE: 'old' } }, due)).toBe('by name');
    expect(getPropertyValue({ ...held, metadata: { p1: 'by id' } }, due)).toBe('by id');
    // A null stored under the id still counts as found, so the value under the name is not used
    // instead.
    expect(getPropertyValue(row('1', { p1: null, due: 'x' }), due)).toBe('');
  });

  it('never takes built-in members or the body of the page for a value', () => {
    for (const name of ['constructor', '__proto__', 'toString']) {
      expect(getPropertyValue(row('1'), property(name, 'text'))).toBe('');
      // JSON.parse makes "__proto__" an own key, whereas an object literal would set the prototype
      // and the row would hold no such value.
      expect(getPropertyValue(row('1', JSON.parse(`{"${name}": "own"}`)), property(name, 'text'))).toBe('own');
    }
    const content = { ...property('p1', 'text'), property_name: 'Content' };
    expect(getPropertyValue(row('1', { content: '[{"type":"paragraph"}]' }), content)).toBe('');
  });

  it("reads times and authors from the row's own fields, also under their older names", () => {
    // The entry in properties must lose against the row's own field, even though its key equals
    // the property's id.
    const held = { ...row('1', { created_time: 'stored' }), $createdAt: '2024-01-01' };
    expect(getPropertyValue(held, property('created_time', 'created_time'))).toBe('2024-01-01');
    // Without any edit time, the creation time stands in for it.
    expect(getPropertyValue(held, property('x', 'last_edited_time'))).toBe('2024-01-01');
    expect(getPropertyValue({ ...held, updated_at: '2024-02-01' }, property('x', 'last_edited_time'))).toBe(
      '2024-02-01',
    );
    expect(getPropertyValue(held, property('x', 'created_by'))).toBe('');
    expect(getPropertyValue(null, property('x', 'text'))).toBe('');
  });
});

it('extracts text from whatever is stored', () => {
  // False and 0 have a text of their own, unlike an empty record. Nested lists are joined without
  // separators, and a record with no known text field is written as JSON.
  const cases: Array<[unknown, string]> = [
    [false, 'false'],
    [0, '0'],
    [{}, ''],
    [{ start: '2024-05-01' }, '2024-05-01'],
    [['a', ['b', { text: 'c' }], {}], 'abc'],
    [{ other: 1 }, '{"other":1}'],
  ];
  for (const [stored, text] of cases) expect(extractTextFromRichText(stored)).toBe(text);

  // The mock keeps the expected error out of the test output and counts it.
  const log = vi.spyOn(console, 'error').mockReturnValue(undefined);
  const endless: Record<string, unknown> = { a: 1 };
  // A record that holds itself cannot be written as JSON, so the failure must end in an empty text
  // and one logged error instead of an exception.
  endless.self = endless;
  expect(extractTextFromRichText(endless)).toBe('');
  expect(log).toHaveBeenCalledOnce();
});

it('reads numbers, unique ids and places', () => {
  // 1e999 overflows to Infinity and so gives null, like NaN. True counts as 1 here, although
  // compileNumberReader leaves booleans out.
  expect([true, '', undefined, [], Number.NaN, '1e999'].map(toNumberValue)).toEqual([1, null, null, null, null, null]);
  expect(formatUniqueIdValue({ prefix: 'TASK-', number: 7 })).toBe('TASK-7');
  expect(formatUniqueIdValue({ prefix: 'TASK-', number: 7, display: ' T7 ' })).toBe('T7');
  // Only whole numbers above zero count as unique ids, so 0 and 2.5 give null.
  expect(['TASK-12', 'TASK-0', { number: '3' }, 2.5, 'x'].map(getUniqueIdNumber)).toEqual([12, null, 3, null, null]);

  expect(normalizePlaceValue(' Rome ')).toMatchObject({ address: 'Rome', name: '', latitude: null });
  expect(formatPlaceValue({ name: 'Rome', address: 'Rome' })).toBe('Rome');
  expect(formatPlaceValue({ latitude: '41.9', longitude: 12.5 })).toBe('41.9, 12.5');
  // Coordinates are shown only as a pair: the latitude 0 alone gives no text.
  expect(formatPlaceValue({ latitude: 0, longitude: '' })).toBe('');
});
