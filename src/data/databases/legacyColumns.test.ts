/*
 * Checks that columns whose names share a slug, or have none, still end up with distinct ids.
 */
import { expect, it } from 'vitest';
import { legacyColumnsToProperties } from './legacyColumns';

it('keeps every column, whatever script it is named in', () => {
  const ids = legacyColumnsToProperties(['Task', 'Due date!!', 'Цена', '名前 1', 'Имя 1']).map(
    ({ property_id }) => property_id,
  );
  expect(ids).toEqual(['title', 'due_date', 'Цена', '1', 'Имя 1']);
});
