import { buildUniqueIdValue } from '../../database/engine/rows/rows';
import { findOption, getPropertyOptions, normalizePlaceValue } from '../../database/engine/values/values';
import type { PropertyType, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { JsonRecord } from '../../shared/records';

/** An option as a value keeps it. */
function toOption(entry: unknown): JsonRecord {
  const { id, name, color } = isPlainRecord(entry) ? entry : { name: entry };
  return { ...(id ? { id } : null), name: name ?? '', color: color ?? 'gray' };
}

/** An edited value in the form in which the row keeps it: older rows wrap theirs, and their readers expect that. */
export function toStoredRowValue(property: SchemaProperty, stored: unknown, value: PropertyValue): PropertyValue {
  const previous = asRecord(stored);
  const type = property.property_type;
  const inWrapper = (key: string, own: PropertyValue) => (key in previous ? { ...previous, [key]: own } : own);
  switch (type) {
    case 'select':
    case 'status': {
      const key = ['select', 'status'].find((name) => name in previous);
      // Newer rows keep the option's id alone.
      if (!key && !('name' in previous)) return value;
      const option = value ? toOption(findOption(getPropertyOptions(property), value) ?? value) : null;
      return key ? { ...previous, [key]: option } : option;
    }
    case 'multi_select':
      return inWrapper(type, Array.isArray(value) ? value.map(toOption) : []);
    case 'checkbox':
      return inWrapper(type, value);
    case 'number':
      return inWrapper(type, value === '' ? null : value);
    case 'email':
    case 'phone_number':
      return typeof value === 'string' ? value.trim() : value;
    default:
      return value;
  }
}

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
