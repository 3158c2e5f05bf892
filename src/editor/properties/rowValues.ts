import { buildUniqueIdValue } from '../../database/engine/rows/rows';
import { normalizePlaceValue } from '../../database/engine/values/values';
import type { PropertyType, PropertyValue } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/records';

/** What a row holds of a property that has just been made. */
export function getDefaultRowPropertyValue(type: PropertyType, config: JsonRecord = {}): PropertyValue {
  switch (type) {
    case 'button':
      return { type: 'button', click_count: 0 };
    case 'unique_id':
      return buildUniqueIdValue({ config });
    case 'place':
      return normalizePlaceValue('');
    case 'checkbox':
      return false;
    case 'number':
      return { type: 'number', number: null };
    case 'select':
    case 'status':
      return null;
    case 'multi_select':
      return [];
    case 'date':
      return { start: '' };
    default:
      return '';
  }
}
