import type { SchemaProperty } from '../../../shared/databaseTypes';
import { PROPERTY_TYPE_CONFIGS } from './propertyTypes';

/** The title and computed types cannot be converted. */
export function canChangeType({ property_type: type }: SchemaProperty): boolean {
  return type !== 'title' && !PROPERTY_TYPE_CONFIGS[type]?.isComputed;
}
