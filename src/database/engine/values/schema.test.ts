/*
 * Checks how a stored property gets its canonical keys, and how the mode in which a row opens is
 * settled and guarded.
 */
import { expect, it } from 'vitest';
import { canOpenFullPage, resolveRowOpenMode } from './rowPages';
import { normalizeSchemaProperty } from './schema';

it('normalizes a schema property from either set of names and keeps its other keys', () => {
  const stored = { id: 'a', name: 'A', type: 'link', config: { x: 1 }, position: 3, later: true };
  expect(normalizeSchemaProperty(stored)).toMatchObject({
    property_id: 'a',
    property_name: 'A',
    property_type: 'url',
    property_config: { x: 1 },
    property_position: 3,
    later: true,
  });
  // The key stands in for the missing id, and the id for the missing name. Position 0 beats 5,
  // since only null or undefined gives way to the other name.
  expect(normalizeSchemaProperty({ property_position: 0, position: 5 }, 'key')).toMatchObject({
    property_id: 'key',
    property_name: 'key',
    property_type: 'text',
    property_position: 0,
  });
});

it('opens a row in a known mode, as a full page on Android, and over the whole screen only for a person', () => {
  expect(resolveRowOpenMode({ requestedOpenMode: 'center_peek' })).toBe('center_peek');
  expect(resolveRowOpenMode({ requestedOpenMode: 'modal' })).toBe('side_peek');
  expect(resolveRowOpenMode({ requestedOpenMode: 'center_peek', isNativeAndroid: true })).toBe('full_page');
  // The mark on the wrapped native event is enough by itself.
  expect(canOpenFullPage({ openMode: 'full_page', event: { nativeEvent: { isTrusted: true } } })).toBe(true);
  expect(canOpenFullPage({ openMode: 'full_page', event: { isTrusted: false } })).toBe(false);
});
