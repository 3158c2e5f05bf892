/*
 * Takes one value per case through `firstEntries`, `withEntry` and `submittedValues`, using a
 * schema with a single property. Each case checks the field's first entry, an untouched form, a
 * changed one, an emptied one, and a change that is taken back.
 */
import { expect, it } from 'vitest';
import type { PropertyType } from '../../../shared/databaseTypes';
import { property, row } from '../../engine/testing';
import { toRichText } from '../../engine/values/text';
import { type FormEntries, firstEntries, submittedValues, withEntry } from './formEntries';

/**
 * The case with `option_gone` relies on that id being absent here: its field has to begin empty.
 */
const options = [
  { id: 'todo', name: 'To do', color: 'red' },
  { id: 'done', name: 'Done', color: 'blue' },
];
/**
 * The field shows just Hi, yet an untouched form must store this value with its bold annotation.
 */
const bold = [{ type: 'text', text: { content: 'Hi' }, plain_text: 'Hi', annotations: { bold: true } }];
/**
 * When Ben joins, Ann must stay this object, while Ben is stored as a bare name.
 */
const ann = { id: 'ann', name: 'Ann' };

/** The value that a new row begins with, how its field shows that, what somebody enters, and what is stored then. */
it.each<[PropertyType, unknown, unknown, unknown, unknown]>([
  ['status', 'todo', 'todo', 'done', 'done'],
  ['select', { id: 'done', name: 'Done' }, 'done', 'todo', 'todo'],
  ['select', 'option_gone', '', 'todo', 'todo'],
  ['multi_select', ['todo'], ['todo'], ['todo', 'done'], ['todo', 'done']],
  ['text', bold, 'Hi', 'Ho', toRichText('Ho')],
  ['number', 12.5, '12.5', '3', 3],
  ['checkbox', true, true, false, false],
  ['people', [ann], 'Ann', 'Ben', ['Ben']],
  ['people', [ann], 'Ann', 'Ann, Ben', [ann, 'Ben']],
  ['phone_number', '+49 30', '+49 30', '110', '110'],
  ['url', 'https://a.example', 'https://a.example', 'https://b.example', 'https://b.example'],
  [
    'date',
    { start: '2027-01-01', reminder: 'at_time' },
    expect.anything(),
    { start: '2027-02-02' },
    { start: '2027-02-02' },
  ],
])('a form begins with the %s of a new row, which is stored unless it is changed or emptied', (...given) => {
  const [type, value, shown, typed, stored] = given;
  const fields = [property('It', type, { options })];
  const first = row('', { It: value });
  const begun = firstEntries(fields, first);
  expect(begun.It).toEqual(shown);
  const submitted = (entered: FormEntries) => submittedValues(fields, first, entered).It;
  const entered = withEntry({}, begun, 'It', typed);
  // A field that begins blank has nothing to pass on.
  expect(submitted({})).toEqual(shown === '' ? undefined : value);
  expect(submitted(entered)).toEqual(stored);
  // `|| undefined` lets any falsy result count as emptied.
  expect(submitted(withEntry(entered, begun, 'It', Array.isArray(typed) ? [] : '')) || undefined).toBe(undefined);
  expect(withEntry(entered, begun, 'It', begun.It)).toEqual({});
});
