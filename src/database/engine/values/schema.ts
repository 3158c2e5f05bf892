import type { JsonRecord, SchemaProperty, SchemaPropertyInput } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { normalizePropertyType } from './propertyTypes';

/**
 * Fills the five canonical keys from whatever names a stored property uses; every other key stays. Called where a schema
 * is loaded, so the rest of the code can rely on `SchemaProperty`.
 */
export function normalizeSchemaProperty(input: SchemaPropertyInput, fallbackId = ''): SchemaProperty {
  const stored: JsonRecord = { ...input };
  const id = firstText(stored.property_id, stored.id, fallbackId);
  const config = stored.property_config || stored.config;
  return Object.assign({}, input, {
    property_id: id,
    property_name: firstText(stored.property_name, stored.name, id),
    property_type: normalizePropertyType(firstText(stored.property_type, stored.type, 'text')),
    property_config: isRecord(config) ? config : {},
    property_position: Number(stored.property_position ?? stored.position ?? 0) || 0,
  });
}

function firstText(...candidates: unknown[]): string {
  for (const candidate of candidates) {
    if (typeof candidate === 'string' && candidate !== '') return candidate;
    if (typeof candidate === 'number') return String(candidate);
  }
  return '';
}

/** A schema in any stored form: a list, or a record of properties by id. */
export function normalizeSchemaProperties(schema: unknown): SchemaProperty[] {
  if (Array.isArray(schema)) return schema.filter(isRecord).map((property) => normalizeSchemaProperty(property));
  if (!isRecord(schema)) return [];
  const byId = isRecord(schema.properties) ? schema.properties : schema;
  return Object.entries(byId).flatMap(([id, property]) =>
    isRecord(property) ? normalizeSchemaProperty(property, id) : [],
  );
}
