/*
 * Reads, caches and changes the property definitions of databases. A read goes through a shared
 * cache, whose loader asks the schema resource first and turns to the older storage places if that
 * fails or has nothing. Creating, updating and deleting run through one function that sends the
 * request and, after success, drops the cached schemas of the database and of related ones.
 * Updates of one property also wait for each other.
 */
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import type { NamedChange } from '../../core/backend/changeNames';
import { onMissedChanges } from '../../core/backend/missedChanges';
import { createSharedRequest } from '../../core/sharedRequest';
import type { PropertyReader } from '../../database/engine/formula/readerNames';
import { normalizeSchemaProperties, normalizeSchemaProperty } from '../../database/engine/values/schema';
import type { SelectOption } from '../../shared/databaseTypes';
import { asRecord, isPlainRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, JsonRecord, SchemaProperty } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { momentNow } from '../autosave/editOrigins';
import type { Recall } from '../autosave/recall';
import { type ChangeOptions, makeOnce } from '../autosave/reconnect';
import { legacyColumnsToProperties } from './legacyColumns';
import { invalidateSchemaCaches, onDatabaseSchemaChanged } from './schemaChanges';

/**
 * For a new property `id` wins over `property_id`; with neither, an id is made from the name of
 * the change.
 */
export interface PropertyDraft {
  id?: string;
  property_id?: string;
  name: string;
  type: string;
  config?: JsonRecord;
}

/**
 * `position` is filled in on creation; updates leave it out.
 */
export interface SavedProperty {
  property_id: string;
  name: string;
  type: string;
  config: JsonRecord;
  position?: number;
}

/**
 * One shape for the different replies of the resource, so every field is optional and each caller
 * supplies its own default or check. Related ids may stand at the top or inside `receipt`.
 */
interface SchemaReply {
  schemas?: SchemaProperty[];
  schema?: SchemaProperty;
  readers?: PropertyReader[];
  next_number?: number;
  related_database_ids?: string[];
  receipt?: { related_database_ids?: string[] };
}

/** A request to the schema resource as the signed-in user. */
export function schemaApiRequest(
  path: string,
  options: Pick<ApiRequestOptions, 'method' | 'body' | 'change'> = {},
): Promise<SchemaReply> {
  return apiRequest<SchemaReply>(`/database-schema${path}`, {
    ...options,
    fallbackMessage: (status) => `Database schema request failed with status ${status}`,
  });
}

/**
 * Encoding keeps an id within one path segment: `a/b` becomes `a%2Fb`.
 */
const databasePath = (databaseId: string) => `/${encodeURIComponent(databaseId)}`;
const propertyPath = (databaseId: string, propertyId: string) =>
  `${databasePath(databaseId)}/${encodeURIComponent(propertyId)}`;

function inlineSchema(schema: unknown): SchemaProperty[] {
  return Object.entries(asRecord(schema))
    .map(([id, entry]) => {
      const { name, type, config, position } = asRecord(entry);
      // A missing position sorts as 0, but the title check below looks at the raw value. So `{ a:
      // { position: 0 }, b: {} }` gives a title and a text property, both at place 0, in that
      // order because the sort is stable.
      const place = typeof position === 'number' ? position : 0;
      return {
        property_id: id,
        property_name: nonEmptyText(name) ?? id,
        property_type: nonEmptyText(type) ?? (position === 0 ? 'title' : 'text'),
        property_config: isPlainRecord(config) ? config : {},
        property_position: place,
      };
    })
    .sort((a, b) => a.property_position - b.property_position);
}

/** Where older databases keep their properties. */
async function loadLegacySchema(databaseId: string): Promise<SchemaProperty[]> {
  const { data: block } = await BackendClient.from<BlockRecord>('blocks')
    .select('properties')
    .eq('id', databaseId)
    .maybeSingle();
  const properties = asRecord(block?.properties);
  const inline = inlineSchema(properties.schema);
  if (inline.length > 0) return inline;

  const { data: rows } = await BackendClient.from<SchemaProperty>('database_schemas')
    .select('property_id,property_name,property_type,property_config,property_position')
    .eq('database_id', databaseId)
    .order('property_position', { ascending: true });
  // Rows arrive by ascending position, so of two rows for `x` at 1 and 2 the one at 1 stays. The
  // map keeps insertion order, so the result is still sorted.
  const firstOfEach = new Map<string, SchemaProperty>();
  for (const row of rows ?? []) if (!firstOfEach.has(row.property_id)) firstOfEach.set(row.property_id, row);
  if (firstOfEach.size > 0) return [...firstOfEach.values()];

  return legacyColumnsToProperties(properties.columns);
}

/** `isCurrent` is false when the request failed: the legacy fallback is returned but not cached. */
async function loadSchema(databaseId: string): Promise<{ schema: SchemaProperty[]; isCurrent: boolean }> {
  // Kept to tell a server that did not answer from one that answered with an empty list; both go
  // on to the legacy places.
  let failure: unknown = null;
  try {
    const { schemas = [] } = await schemaApiRequest(databasePath(databaseId));
    if (schemas.length > 0) return { schema: normalizeSchemaProperties(schemas), isCurrent: true };
  } catch (error) {
    failure = error;
    logger.warn('Database schema API fallback triggered:', error);
  }
  try {
    const schema = normalizeSchemaProperties(await loadLegacySchema(databaseId));
    // An outage must not make a database look empty: the next edit would write that state.
    if (failure && schema.length === 0) throw failure;
    // If the request failed and the block holds two properties, these are returned with
    // `isCurrent` false. If the server answered with none, the legacy result counts as current,
    // even when empty.
    return { schema, isCurrent: !failure };
  } catch (error) {
    logger.error('Error fetching database schema:', error);
    throw error;
  }
}

/**
 * Entries do not expire by age, so correctness rests on the two listeners below: one empties the
 * cache when changes may have been missed, the other drops a database whose schema changed.
 */
const schemas = createSharedRequest({ lifetime: Number.POSITIVE_INFINITY, load: loadSchema });
onMissedChanges(schemas.clear);
onDatabaseSchemaChanged(schemas.forget);

/** A database's properties in their order. */
export async function getDatabaseSchema(databaseId: string | null | undefined): Promise<SchemaProperty[]> {
  const id = (databaseId ?? '').trim();
  if (id === '') return [];
  const result = await schemas.get(id);
  // The cache may have moved on during the await, so the entry is dropped only while it is still
  // this very result. Otherwise a caller with an old fallback could throw away a newer read.
  if (!result.isCurrent && schemas.peek(id) === result) schemas.forget(id);
  return result.schema;
}

/** Keeps properties that were read for a screen, so that they need not be asked for again. */
export const rememberSchema = (databaseId: string, schema: SchemaProperty[]): void =>
  schemas.set({ schema, isCurrent: true }, databaseId);

/**
 * Caches are invalidated after the request succeeds; on failure they stay as they were and the
 * error reaches the caller, logged or not.
 */
async function changeSchema(
  action: 'creating' | 'updating' | 'deleting',
  databaseId: string,
  request: (change: NamedChange) => Promise<SchemaReply>,
  options: ChangeOptions = {},
): Promise<SchemaProperty | undefined> {
  try {
    const { schema, related_database_ids, receipt } = await makeOnce(request, options);
    const related = related_database_ids ?? receipt?.related_database_ids ?? [];
    // The set removes repeats: for `d` with related ids `d` and `e`, each is invalidated once.
    for (const id of new Set([databaseId, ...related])) invalidateSchemaCaches(id);
    return schema;
  } catch (error) {
    if (!options.recall?.isAsked) logger.error(`Error ${action} database property:`, error);
    throw error;
  }
}

/**
 * A reply without a schema is an error here, although the caches have been invalidated by then, so
 * the next read asks the server again.
 */
function toSaved(schema: SchemaProperty | undefined): SavedProperty {
  if (!schema) throw new Error('The saved property was not returned');
  const { property_id, property_name, property_type, property_config } = normalizeSchemaProperty(schema);
  return { property_id, name: property_name, type: property_type, config: property_config };
}

const definition = ({ name, type, config }: PropertyDraft) => ({
  property_name: name,
  property_type: type,
  property_config: config ?? {},
});

export async function createDatabaseProperty(
  databaseId: string,
  draft: PropertyDraft,
  recall?: Recall,
): Promise<SavedProperty> {
  const property = definition(draft);
  const create = async (change: NamedChange) => {
    // Read inside the request, so a schema that cannot be loaded rejects the creation before
    // anything is posted.
    const last = (await getDatabaseSchema(databaseId)).at(-1);
    // `||` also passes over empty ids. The fallback depends on the change's name alone, so sending
    // the same named change again asks for the same property id.
    const property_id = draft.id || draft.property_id || `prop_${change.name}`;
    // One past the last in the list: after position 4 comes 5, and the first property of an empty
    // database gets 1.
    const property_position = (last?.property_position || 0) + 1;
    const body = { database_id: databaseId, property_id, ...property, property_position };
    return schemaApiRequest('/', { method: 'POST', body, change });
  };
  const schema = await changeSchema('creating', databaseId, create, { recall });
  // Taken from the reply, since the server's position may differ from the one sent and `toSaved`
  // omits it.
  return { ...toSaved(schema), position: schema?.property_position };
}

/** Changes of one property go one after the other, or an earlier one could arrive last. */
const changeProperty = (
  databaseId: string,
  propertyId: string,
  request: () => Promise<{ method: 'PUT' | 'PATCH'; body: object }>,
  recall?: Recall,
): Promise<SavedProperty> => {
  // Taken before queueing, so it marks when the change was asked for, not when its turn came.
  const madeAt = momentNow();
  return runSerially(`property ${databaseId} ${propertyId}`, async () => {
    const path = propertyPath(databaseId, propertyId);
    // Built when the turn comes and outside `send`, so if `send` is called again it sends the same
    // body.
    const options = await request();
    const send = (change: NamedChange) => schemaApiRequest(path, { ...options, change });
    return toSaved(await changeSchema('updating', databaseId, send, { recall, madeAt }));
  });
};

/**
 * Stores a property as it was changed. With the draft that it was changed `from`, only the difference is sent, so that
 * what other windows have changed meanwhile stays.
 */
export const updateDatabaseProperty = (
  databaseId: string,
  propertyId: string,
  draft: PropertyDraft,
  from?: PropertyDraft,
  recall?: Recall,
): Promise<SavedProperty> =>
  changeProperty(
    databaseId,
    propertyId,
    async () => {
      if (!from) return { method: 'PUT', body: definition(draft) };
      // Most pages never need it.
      const { findPropertyChange } = await import('../../database/engine/values/propertyChanges');
      // Both sides are cut to the same three fields, with a missing config as `{}`, so ids or an
      // omitted config do not show up as a difference.
      const [before, after] = [from, draft].map(({ name, type, config = {} }) => ({ name, type, config }));
      return { method: 'PATCH', body: before && after ? findPropertyChange(before, after) : {} };
    },
    recall,
  );

/**
 * Sends the one option under its id instead of the whole list, as in `{ options: { o1: option }
 * }`, and shares the queue with other updates of the property.
 */
export const addPropertyOption = (databaseId: string, propertyId: string, option: SelectOption) =>
  changeProperty(databaseId, propertyId, async () => ({
    method: 'PATCH',
    body: { options: { [option.id]: option } },
  }));

/** What would lack a property's values if it was deleted, wherever that stands. */
export async function getPropertyReaders(databaseId: string, propertyId: string): Promise<PropertyReader[]> {
  const { readers = [] } = await schemaApiRequest(`${propertyPath(databaseId, propertyId)}/readers`);
  return readers;
}

/** The number that the next row gets from a unique id, after all that were given to others, also to deleted ones. */
export async function getNextNumber(databaseId: string, propertyId: string): Promise<number> {
  // Asked afresh on each call, outside the schema cache; a reply without a number counts as 1.
  const { next_number = 1 } = await schemaApiRequest(`${propertyPath(databaseId, propertyId)}/next-number`);
  return next_number;
}

/**
 * The reply's schema is not needed, unlike for an update. `true` means the request succeeded; a
 * failure throws.
 */
export async function deleteDatabaseProperty(databaseId: string, propertyId: string): Promise<true> {
  const path = propertyPath(databaseId, propertyId);
  await changeSchema('deleting', databaseId, (change) => schemaApiRequest(path, { method: 'DELETE', change }));
  return true;
}
