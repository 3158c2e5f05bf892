import { dequal } from 'dequal';
import type { PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord, isPlainRecord } from '../../../shared/json';
import type { JsonRecord } from '../../../shared/records';
import { compileTextWriter } from '../../engine/values/earlierValues';
import { kindOf } from '../../engine/values/propertyTypes';
import { extractTextFromRichText, toRichText } from '../../engine/values/text';
import { findOption, getPropertyOptions } from '../../engine/values/values';

const isEmpty = (value: PropertyValue) =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

/** Whether a stored value already says what would be saved: an untouched text must not lose its formatting. */
export function isSameCellValue(stored: PropertyValue, value: PropertyValue): boolean {
  if (isEmpty(stored) && isEmpty(value)) return true;
  if (typeof value === 'string' && Array.isArray(stored)) return extractTextFromRichText(stored) === value;
  return dequal(stored, value);
}

/** An option as a value keeps it. */
function toOption(entry: unknown): JsonRecord {
  const { id, name, color } = isPlainRecord(entry) ? entry : { name: entry };
  return { ...(id ? { id } : null), name: name ?? '', color: color ?? 'gray' };
}

/** An edited value in the form in which the row keeps it: older rows wrap theirs, and their readers expect that. */
export function coerceRowPropertyValue(property: SchemaProperty, stored: unknown, value: PropertyValue): PropertyValue {
  const previous = asRecord(stored);
  const type = property.property_type;
  const inWrapper = (key: string, own: PropertyValue) => (key in previous ? { ...previous, [key]: own } : own);
  switch (kindOf(type)) {
    case 'text':
      if (type !== 'title') return compileTextWriter(property)(value);
      return Array.isArray(value) ? value : toRichText(String(value ?? ''));
    case 'option': {
      const key = ['select', 'status'].find((name) => name in previous);
      // Newer rows keep the option's id alone.
      if (!key && !('name' in previous)) return value;
      const option = value ? toOption(findOption(getPropertyOptions(property), value) ?? value) : null;
      return key ? { ...previous, [key]: option } : option;
    }
    case 'options':
      return inWrapper(
        type,
        Array.isArray(value)
          ? value.map((entry) => toOption(findOption(getPropertyOptions(property), entry) ?? entry))
          : [],
      );
    case 'checkbox':
      return inWrapper(type, value);
    case 'number':
      return inWrapper(type, value === '' ? null : value);
    case 'contact':
      return typeof value === 'string' ? value.trim() : value;
    default:
      return value;
  }
}
