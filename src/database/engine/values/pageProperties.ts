import type { SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../shared/json';
import { type JsonRecord, RESERVED_ROW_KEYS } from '../../../shared/records';
import { normalizeSchemaProperty } from './schema';

/* Any page can keep properties of its own in its metadata: definitions under `_properties`, values under their keys. */

export function toPageProperty(id: string, definition: JsonRecord): SchemaProperty {
  return normalizeSchemaProperty({
    property_id: id,
    property_name: nonEmptyText(definition.name) ?? 'Untitled Property',
    property_type: nonEmptyText(definition.type) ?? nonEmptyText(definition.property_type) ?? 'text',
    property_config: asRecord(definition.config),
  });
}

/** Older pages keep a definition directly in the metadata. A cover has a `type` too, and is none. */
function isLooseDefinition(key: string, value: unknown): boolean {
  const { type, property_type } = asRecord(value);
  return !key.startsWith('_') && !RESERVED_ROW_KEYS.has(key) && Boolean(type || property_type);
}

/** The properties that a page has by itself, by their ids. */
export function ownPropertiesOf(metadata: JsonRecord): Map<string, SchemaProperty> {
  const loose = Object.entries(metadata).filter(([key, value]) => isLooseDefinition(key, value));
  // A value can look like a definition (a place has a type and a name), so `_properties` comes last and wins.
  const definitions = [...loose, ...Object.entries(asRecord(metadata._properties))];
  return new Map(definitions.map(([id, definition]) => [id, toPageProperty(id, asRecord(definition))]));
}
