/*
 * Checks which properties the panel lists for a page's metadata and a schema, in which order, and
 * what a new one looks like. The table of cases compares names only.
 */
import { expect, it } from 'vitest';
import { normalizeSchemaProperty } from '../../database/engine/values/schema';
import type { JsonRecord } from '../../shared/records';
import { listPanelProperties, withNewProperty, withoutProperty } from './panelProperties';

/**
 * `a` has the same id as the property in `place`, so the two definitions compete. `Made` is of a
 * system type and is expected in no list.
 */
const schema = [
  { property_id: 'a', property_name: 'Stage', property_type: 'select' },
  { property_id: 'made', property_name: 'Made', property_type: 'created_time' },
].map((property) => normalizeSchemaProperty(property));

/**
 * The second `a` is a value. Its type and name must not replace the definition's "Where" with
 * "Oslo".
 */
const place = { _properties: { a: { name: 'Where', type: 'place' } }, a: { type: 'place', name: 'Oslo' } };

it.each<[string, JsonRecord, boolean, string[]]>([
  ['a value that looks like a definition', place, false, ['Where']],
  ['a deleted property whose value has a type', { ...place, ...withoutProperty(place, 'a') }, false, []],
  [
    'a cover beside an older definition',
    { cover: { type: 'color' }, b: { type: 'text' } },
    false,
    ['Untitled Property'],
  ],
  ['a property that the database has too', place, true, ['Stage']],
  ['keys in any order', { _properties: { prop_2: { name: 'B' }, prop_1: { name: 'A' } } }, true, ['A', 'B', 'Stage']],
])('lists %s', (_name, metadata, hasDatabase, names) => {
  expect(listPanelProperties(metadata, hasDatabase ? schema : []).map(({ property_name }) => property_name)).toEqual(
    names,
  );
});

// Ids of own properties are sorted, and "a" comes before "prop_", so the new one is second.
it('adds a select with no options beside the properties that are there', () => {
  const [, added] = listPanelProperties(withNewProperty(place, 'select'), []);
  expect(added).toMatchObject({
    property_id: expect.stringMatching(/^prop_\d+_[a-z0-9]{5}$/),
    property_config: { options: [] },
  });
});
