import type { SchemaProperty } from '../../../shared/databaseTypes';
import { normalizePropertyType, PROPERTY_TYPE_CONFIGS } from './propertyTypes';

/** Names and values that the system makes stay what they are. */
export function canChangeType({ property_type: type }: SchemaProperty): boolean {
  return type !== 'title' && !PROPERTY_TYPE_CONFIGS[normalizePropertyType(type)]?.isComputed;
}
