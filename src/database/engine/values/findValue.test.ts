/*
 * Checks under which key of a row a column finds its value, and which keys it must leave alone.
 * The helpers build a column with a fixed id and a row with metadata, and the table pairs them
 * with the expected value. An empty string stands for nothing found.
 */
import { expect, it } from 'vitest';
import type { DatabaseRow, PropertyType } from '../../../shared/databaseTypes';
import { property, row } from '../testing';
import { toRichText } from './text';
import { getPropertyValue } from './values';

const column = (name: string, type: PropertyType = 'text', config: object = {}) => ({
  ...property('prop_1', type, config),
  property_name: name,
});
const withMetadata = (metadata: object, properties = {}): DatabaseRow => ({
  ...row('1', properties),
  metadata: { ...metadata },
});
/**
 * `audioFilePath` among the properties is what marks a recording; without it, `duration` counts as
 * a value, as the last case shows.
 */
const recording = { audioFilePath: 'a.webm', fileName: 'a.webm', duration: 12 };

// Names match in any letter case, but `taken_keys` are compared exactly: `status` is refused while
// `Status` still passes. A `description` in the metadata alone is a note, yet the same key in the
// properties is a value.
it.each([
  ['its own, whatever stands under its name', column('Due'), row('1', { prop_1: 'own', Due: 'other' }), 'own'],
  ['one that a script wrote by name', column('Due'), row('1', { Due: 'Monday' }), 'Monday'],
  ['one that a script wrote in other letter case', column('Due'), row('1', { due: 'Monday' }), 'Monday'],
  ['one that older software kept in the metadata', column('Due'), withMetadata({ Due: 'Monday' }), 'Monday'],
  ['not the name of the row', column('Title'), row('1', { title: toRichText('Plan') }), ''],
  ['not the name of the row as a tick', column('Title', 'checkbox'), row('1', { title: 'Plan' }), ''],
  ['the name of the row in the column of names', column('Title', 'title'), row('1', { title: 'Plan' }), 'Plan'],
  [
    'not that of another or a deleted column',
    column('Status', 'text', { taken_keys: ['status'] }),
    row('1', { status: 'not-started' }),
    '',
  ],
  [
    'one by name beside that of a deleted column',
    column('Status', 'text', { taken_keys: ['status'] }),
    row('1', { status: 'not-started', Status: 'Open' }),
    'Open',
  ],
  ['not the description of the template', column('Description'), withMetadata({ description: 'For bugs' }), ''],
  [
    'one by name that the metadata repeat',
    column('Description'),
    withMetadata({ description: 'Leaks' }, { description: 'Leaks' }),
    'Leaks',
  ],
  ['not the length of a recording', column('Duration'), row('1', recording), ''],
  ['one by the name of such a fact', column('Duration'), row('1', { duration: 'long' }), 'long'],
])('a column shows %s', (_what, shown, held, value) => {
  expect(getPropertyValue(held, shown)).toBe(value);
});
