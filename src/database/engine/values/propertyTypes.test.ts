/*
 * Holds the table of property types against its aliases, icons, menu groups and the catalog of
 * rollup functions, so that a type added or regrouped in one place shows up here.
 */
import { expect, it } from 'vitest';
import { ROLLUP_FUNCTIONS } from '../rollup/catalog';
import { getOptionColor, getPropertyHeaderIcon, getPropertyTypeGroups } from './presentation';
import { normalizePropertyType, PROPERTY_TYPE_CONFIGS, PROPERTY_TYPES } from './propertyTypes';

it('knows every type once, and its aliases only as they are spelled', () => {
  // The order counts too: a new type has to stand at the same place in both tables. The Set drops
  // the second phone_number.
  expect(Object.keys(PROPERTY_TYPE_CONFIGS)).toEqual([...new Set(Object.values(PROPERTY_TYPES))]);
  expect(['link', 'phone', 'Link', 'constructor'].map(normalizePropertyType)).toEqual([
    'url',
    'phone_number',
    'Link',
    'constructor',
  ]);
  // A name inherited from Object.prototype must not pass for a type.
  expect(PROPERTY_TYPE_CONFIGS.constructor).toBeUndefined();
  expect(['number', 'rich_text', 'unknown'].map(getPropertyHeaderIcon)).toEqual(['#', 'Aa', 'Aa']);
  // 24 types less title and rich_text, whose group is null.
  expect(getPropertyTypeGroups().flatMap((group) => group.items)).toHaveLength(22);
  expect(getPropertyTypeGroups({ includeTitle: true })[0]?.items[0]?.type).toBe('title');
  expect(['', '#123456'].map(getOptionColor)).toEqual(['var(--color-default, #e9e8e5)', '#123456']);
});

it('offers each type the rollup functions that suit it', () => {
  const offered = (type: string) =>
    Object.values(ROLLUP_FUNCTIONS).filter(
      (entry) => !entry?.supportedTypes || entry.supportedTypes.some((one) => one === type),
    );
  // Functions without supportedTypes count for each type.
  expect(['number', 'checkbox', 'date', 'text'].map((type) => offered(type).length)).toEqual([15, 13, 14, 9]);
});
