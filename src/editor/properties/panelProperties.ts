import { getDefaultPropertyConfig } from '../../database/engine/rows/firstSettings';
import { SYSTEM_PROPERTY_TYPES } from '../../database/engine/rows/rows';
import { ownPropertiesOf, toPageProperty } from '../../database/engine/values/pageProperties';
import { getDefaultPropertyNames } from '../../database/engine/values/presentation';
import type { PropertyType, SchemaProperty } from '../../shared/databaseTypes';
import { randomSuffix } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import type { JsonRecord } from '../../shared/records';

/** The times and authors that every page has. */
export const SYSTEM_PROPERTIES: readonly SchemaProperty[] = [
  toPageProperty('created_time', { name: 'Created time', type: 'created_time' }),
  toPageProperty('last_edited_time', { name: 'Last edited time', type: 'last_edited_time' }),
  toPageProperty('created_by', { name: 'Created by', type: 'created_by' }),
  toPageProperty('last_edited_by', { name: 'Last edited by', type: 'last_edited_by' }),
];

/** The page's own properties, then those of its database. Where both have one, the database's definition holds. */
export function listPanelProperties(metadata: JsonRecord, schema: readonly SchemaProperty[]): SchemaProperty[] {
  const own = ownPropertiesOf(metadata);
  for (const property of schema) {
    if (!SYSTEM_PROPERTY_TYPES.has(property.property_type)) own.set(property.property_id, property);
  }
  const order = Object.keys(asRecord(metadata._properties));
  const rank = ({ property_id }: SchemaProperty) => (order.includes(property_id) ? 0 : 1);
  // The database does not keep the order of keys, but own keys begin with the time at which they were made.
  return [...own.values()].sort(
    (a, b) => rank(a) - rank(b) || (rank(a) === 0 ? a.property_id.localeCompare(b.property_id) : 0),
  );
}

/** The changed metadata keys after a definition has been added or changed. */
export function withDefinition(metadata: JsonRecord, id: string, changes: JsonRecord): JsonRecord {
  const definitions = asRecord(metadata._properties);
  return {
    _properties: { ...definitions, [id]: { ...asRecord(definitions[id]), ...changes, _lastUpdated: Date.now() } },
  };
}

export function withNewProperty(metadata: JsonRecord, type: PropertyType): JsonRecord {
  return withDefinition(metadata, `prop_${Date.now()}_${randomSuffix(5)}`, {
    name: getDefaultPropertyNames()[type] ?? 'Property',
    type,
    config: getDefaultPropertyConfig(type),
  });
}

/** The server merges metadata key by key, so the value has to be cleared by name. */
export function withoutProperty(metadata: JsonRecord, id: string): JsonRecord {
  const { [id]: _removed, ...kept } = asRecord(metadata._properties);
  return { _properties: kept, [id]: null };
}
