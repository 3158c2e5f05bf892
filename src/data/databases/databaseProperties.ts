import { BackendClient } from '../../core/backend/BackendClient';
import { onMissedChanges } from '../../core/backend/missedChanges';
import { createSharedRequest, WHILE_IN_FLIGHT } from '../../core/sharedRequest';
import { freeName } from '../../database/engine/layouts/visibility';
import { buildMissingSystemProperties, isSystemProperty, withSystemProperties } from '../../database/engine/rows/rows';
import { normalizeSchemaProperty } from '../../database/engine/values/schema';
import type { SchemaProperty, SchemaPropertyInput } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, JsonRecord } from '../../shared/records';
import { buildVisibilityFilter } from '../currentUser';
import { rememberSchema, schemaApiRequest } from './databaseSchemas';
import { legacyColumnsToProperties } from './legacyColumns';
import { invalidateSchemaCaches, onDatabaseSchemaChanged } from './schemaChanges';

/** Normalizes a stored property and fills in its short aliases (`name`, `type`, `config`, `position`). */
function toProperty(databaseId: string, input: SchemaPropertyInput, fallbackType = 'text'): SchemaProperty {
  const { type, property_type } = asRecord(input);
  const property = normalizeSchemaProperty({ ...input, property_type: property_type || type || fallbackType });
  const known = property.property_type === 'file' ? 'files' : property.property_type;
  return {
    ...property,
    database_id: databaseId,
    property_type: known,
    name: property.property_name,
    type: known,
    config: property.property_config,
    position: property.property_position,
  };
}

/** The properties that older databases keep in their own block, by id. The first one is the title. */
function inlineProperties(databaseId: string, schema: unknown): SchemaProperty[] {
  return Object.entries(asRecord(schema))
    .map(([id, entry], index) => {
      const stored = asRecord(entry);
      const position = Number(stored.property_position ?? stored.position ?? index);
      return { ...stored, property_id: id, property_position: position };
    })
    .sort((a, b) => a.property_position - b.property_position)
    .map((entry, index) => toProperty(databaseId, entry, index === 0 ? 'title' : 'text'));
}

const titleProperty = (databaseId: string, property_position: number) =>
  toProperty(databaseId, { property_id: 'title', property_name: 'Name', property_type: 'title', property_position });

/** Ensures a single title property and unique names. Returns the same array when nothing needs repair. */
function repair(properties: SchemaProperty[]): SchemaProperty[] {
  const taken = new Set<string>();
  let hasTitle = false;
  let isChanged = false;
  const repaired = properties.map((property) => {
    const isSecondTitle = property.property_type === 'title' && hasTitle;
    hasTitle ||= property.property_type === 'title';
    const type = isSecondTitle ? 'text' : property.property_type;
    const name = freeName(property.property_name || 'Property', taken);
    taken.add(name);
    if (type === property.property_type && name === property.property_name) return property;
    isChanged = true;
    return { ...property, property_type: type, type, property_name: name, name };
  });
  return isChanged ? repaired : properties;
}

/** Stores the given fields of some properties. */
export async function storeProperties(
  databaseId: string,
  properties: readonly Partial<SchemaProperty>[],
): Promise<void> {
  const { related_database_ids = [] } = await schemaApiRequest(`/${encodeURIComponent(databaseId)}/reorder`, {
    method: 'PUT',
    body: { properties },
  });
  for (const id of [databaseId, ...related_database_ids]) invalidateSchemaCaches(id);
}

/**
 * The list with the title and the system properties that every database has. Those it lacked are stored, and so are the
 * `unstored` ones: once anything is stored, the server and the next reading know nothing else.
 */
async function addMissingProperties(
  databaseId: string,
  properties: SchemaProperty[],
  unstored: readonly SchemaProperty[],
): Promise<SchemaProperty[]> {
  const hasTitle = properties.some((property) => property.property_type === 'title');
  const title = hasTitle ? [] : [titleProperty(databaseId, (properties[0]?.property_position ?? 1) - 1)];
  const titled = [...title, ...properties];
  const missing = [...title, ...unstored, ...buildMissingSystemProperties(databaseId, titled)];
  await Promise.all(
    missing.map(async ({ property_id, property_name, property_type, property_config, property_position }) => {
      const definition = { property_id, property_name, property_type, property_config, property_position };
      try {
        await schemaApiRequest('', { method: 'POST', body: { database_id: databaseId, ...definition } });
      } catch (error) {
        const reason = errorText(error, `Failed to persist system property ${property_id}`);
        logger.error(`[loadProperties] Failed to persist system property ${property_id}:`, reason);
      }
    }),
  );
  if (missing.length > 0) invalidateSchemaCaches(databaseId);
  const complete = withSystemProperties(databaseId, titled);
  rememberSchema(databaseId, complete);
  return complete;
}

async function readDatabaseProperties(databaseId: string, userId: string | null): Promise<JsonRecord> {
  const { data, error } = await BackendClient.from<BlockRecord>('blocks')
    .select('properties')
    .eq('id', databaseId)
    .eq('type', 'database')
    .or(buildVisibilityFilter(userId))
    .maybeSingle();
  if (error) throw error;
  return asRecord(data?.properties);
}

async function repairStored(databaseId: string, properties: SchemaProperty[]): Promise<SchemaProperty[]> {
  const repaired = repair(properties);
  if (repaired === properties) return properties;
  const changed = repaired.filter((property, index) => property !== properties[index]);
  try {
    await storeProperties(
      databaseId,
      changed.map(({ property_id, property_name, property_type }) => ({ property_id, property_name, property_type })),
    );
  } catch (error) {
    logger.warn('Schema normalization failed (non-fatal):', error);
  }
  return repaired;
}

/** The properties kept in the database block itself: a legacy inline schema, or the columns of an import. */
function legacyProperties(databaseId: string, { schema, columns }: JsonRecord): SchemaProperty[] {
  const inline = inlineProperties(databaseId, schema);
  if (inline.length > 0) {
    logger.debug(`[loadProperties] Loaded ${inline.length} properties from legacy database block schema`);
    return inline;
  }
  const imported = legacyColumnsToProperties(columns).map((property) => toProperty(databaseId, property));
  if (imported.length > 0) logger.debug(`[loadProperties] Converted ${imported.length} columns to properties`);
  return imported;
}

/** The normalized stored properties, followed by those that exist only in the legacy inline schema. */
async function completeStoredProperties(
  databaseId: string,
  stored: readonly SchemaProperty[],
  block: PromiseSettledResult<JsonRecord>,
): Promise<SchemaProperty[]> {
  const known = new Set(stored.map((property) => property.property_id));
  const inline = block.status === 'fulfilled' ? inlineProperties(databaseId, block.value.schema) : [];
  if (block.status === 'rejected') {
    logger.warn('Warning: could not load database block for schema merge:', block.reason);
  }
  const unstored = inline.filter((property) => !known.has(property.property_id));
  const properties = [...stored, ...unstored];
  logger.debug(`[loadProperties] Loaded ${properties.length} properties from database_schemas table`);
  return addMissingProperties(databaseId, await repairStored(databaseId, properties), unstored);
}

/**
 * A database's properties, read afresh. Old and imported schemas are brought into shape, and the properties that every
 * database has are added. While the server cannot be asked, nothing is guessed and nothing is written: an outage must
 * not make a database look empty.
 */
async function readProperties(databaseId: string, userId: string | null): Promise<SchemaProperty[]> {
  const [schema, block] = await Promise.allSettled([
    schemaApiRequest(`/${encodeURIComponent(databaseId)}`),
    readDatabaseProperties(databaseId, userId),
  ]);
  const schemas = schema.status === 'fulfilled' ? (schema.value.schemas ?? []) : [];
  const stored = schemas.map((property) => toProperty(databaseId, property));
  // Of an old database, earlier clients have stored the system properties alone.
  if (!stored.every(isSystemProperty)) return completeStoredProperties(databaseId, stored, block);
  if (block.status === 'rejected') {
    logger.error('Error loading database block:', block.reason);
    throw block.reason;
  }
  const older = legacyProperties(databaseId, block.value);
  if (schema.status === 'fulfilled') {
    if (older.length === 0)
      logger.warn('[loadProperties] No properties found in database block or database_schemas table');
    return addMissingProperties(databaseId, [...older, ...stored], older);
  }
  logger.warn('[loadProperties] Falling back from database_schemas to inline database block schema:', schema.reason);
  if (older.length > 0) return withSystemProperties(databaseId, older);
  logger.error('Error loading properties:', schema.reason);
  throw schema.reason;
}

/** A page can show one database several times. Whoever asks after a change gets a read of their own. */
const propertyReads = createSharedRequest({ lifetime: WHILE_IN_FLIGHT, load: readProperties, keyOf: (id) => id });
onDatabaseSchemaChanged((databaseId) => propertyReads.forget(databaseId, null));
onMissedChanges(propertyReads.clear);

export const loadProperties = propertyReads.get;
