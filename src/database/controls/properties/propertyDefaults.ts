import { getDefaultButtonConfig } from '../../engine/buttons';
import { getDefaultDateConfig } from '../../engine/dates';
import { getDefaultNumberConfig } from '../../engine/format';
import { getDefaultOptions } from '../../engine/options';
import { normalizePropertyType, PROPERTY_TYPE_CONFIGS } from '../../engine/propertyTypes';
import { normalizeRelationConfig } from '../../engine/relations';
import { getDefaultUniqueIdConfig } from '../../engine/rows';
import type { JsonRecord, PropertyType, SchemaProperty } from '../../engine/types';
import { getDefaultPlaceConfig } from '../../engine/values';

const DEFAULTS = new Map<PropertyType, () => object>([
  ['button', getDefaultButtonConfig],
  ['unique_id', getDefaultUniqueIdConfig],
  ['place', getDefaultPlaceConfig],
  ['number', getDefaultNumberConfig],
  ['date', getDefaultDateConfig],
  ['relation', () => normalizeRelationConfig({})],
  ['status', () => ({ options: getDefaultOptions('status') })],
]);

/** The settings that a property of a type starts with. */
export const getDefaultPropertyConfig = (type: PropertyType): JsonRecord => ({ ...DEFAULTS.get(type)?.() });

const OPTION_TYPES = new Set<PropertyType>(['select', 'multi_select', 'status']);

/** The settings of a property that changes its type: options stay options, everything else starts anew. */
export function configForType(property: SchemaProperty, type: PropertyType): JsonRecord {
  const { property_type: before, property_config: config } = property;
  return OPTION_TYPES.has(before) && OPTION_TYPES.has(type)
    ? { options: config.options ?? [] }
    : getDefaultPropertyConfig(type);
}

/** Values that the system makes stay what they are. */
export function canChangeType({ property_type: type }: SchemaProperty): boolean {
  return type !== 'title' && !PROPERTY_TYPE_CONFIGS[normalizePropertyType(type)]?.isComputed;
}
