/*
 * Picks the starting value by the kind of a type, so types of one kind share it. Kinds without a
 * case of their own start as an empty string.
 */
import { buildUniqueIdValue } from '../../database/engine/rows/rows';
import { kindOf } from '../../database/engine/values/propertyTypes';
import { normalizePlaceValue } from '../../database/engine/values/values';
import type { PropertyType, PropertyValue } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/records';

/** What a row holds of a property that has just been made. */
export function getDefaultRowPropertyValue(type: PropertyType, config: JsonRecord = {}): PropertyValue {
  switch (kindOf(type)) {
    case 'button':
      return { type: 'button', click_count: 0 };
    case 'id':
      // The one case that reads the settings: prefix `T-` with next number 7 displays `T-7`.
      return buildUniqueIdValue({ config });
    case 'place':
      return normalizePlaceValue('');
    case 'checkbox':
      return false;
    case 'number':
      return { type: 'number', number: null };
    case 'option':
      return null;
    case 'options':
      // A list even when nothing is chosen, unlike the null of a single option.
      return [];
    case 'date':
      return { start: '' };
    default:
      return '';
  }
}
