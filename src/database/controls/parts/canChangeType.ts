import { normalizePropertyType, PROPERTY_TYPE_CONFIGS } from '../../engine/propertyTypes';
import type { SchemaProperty } from '../../engine/types';

/** Names and values that the system makes stay what they are. */
export function canChangeType({ property_type: type }: SchemaProperty): boolean {
  return type !== 'title' && !PROPERTY_TYPE_CONFIGS[normalizePropertyType(type)]?.isComputed;
}
