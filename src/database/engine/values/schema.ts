import type { JsonRecord, SchemaProperty, SchemaPropertyInput } from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { normalizePropertyType } from './propertyTypes';

/* What pages need to know of a database before its values are read. */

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

export function getTitlePropertyId(schema: unknown): string {
  const title = normalizeSchemaProperties(schema).find(
    (property) => property.property_type === 'title' || property.property_id === 'title',
  );
  return title?.property_id ?? 'title';
}

export const ROW_OPEN_MODES = ['side_peek', 'center_peek', 'full_page'] as const;
export type RowOpenMode = (typeof ROW_OPEN_MODES)[number];

/** How a row opens; the native Android app has room for full pages only. */
export function resolveRowOpenMode({
  requestedOpenMode,
  isNativeAndroid = false,
}: {
  requestedOpenMode?: unknown;
  isNativeAndroid?: boolean;
}): RowOpenMode {
  if (isNativeAndroid) return 'full_page';
  return isOneOf(ROW_OPEN_MODES, requestedOpenMode) ? requestedOpenMode : 'side_peek';
}

/** A row opens as a full page only on a user action, never programmatically. */
export function canOpenFullPage({
  openMode = 'side_peek',
  event,
}: {
  openMode?: string;
  event?: { isTrusted?: boolean; nativeEvent?: { isTrusted?: boolean } } | null;
}): boolean {
  return openMode === 'full_page' && Boolean(event?.isTrusted || event?.nativeEvent?.isTrusted);
}
