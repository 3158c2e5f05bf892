import { getDefaultPropertyConfig } from '../../database/engine/rows/firstSettings';
import { SYSTEM_PROPERTY_TYPES } from '../../database/engine/rows/rows';
import { ownPropertiesOf, toPageProperty } from '../../database/engine/values/pageProperties';
import { getDefaultPropertyNames } from '../../database/engine/values/presentation';
import type { PropertyType, SchemaProperty } from '../../shared/databaseTypes';
import { randomSuffix } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import type { JsonRecord, PageRecord } from '../../shared/records';

const SYSTEM_FIELDS = [
  ['created_time', 'Created time', 'created_at'],
  ['last_edited_time', 'Last edited time', 'updated_at'],
  ['created_by', 'Created by', 'created_by'],
  ['last_edited_by', 'Last edited by', 'last_edited_by'],
] as const;

/** The times and authors that every page has, with their values. */
export const systemProperties = (page: PageRecord) =>
  SYSTEM_FIELDS.map(([type, name, field]) => ({ property: toPageProperty(type, { name, type }), value: page[field] }));

/** A property of a time's or an author's type reads the page's own field, whatever its key. */
export function systemValueOf(page: PageRecord, { property_type }: SchemaProperty) {
  const field = SYSTEM_FIELDS.find(([type]) => type === property_type)?.[2];
  return field && page[field];
}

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
