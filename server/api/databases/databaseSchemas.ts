/*
 * Serves the HTTP routes for the properties of a database and keeps them as rows of
 * `database_schemas`. A route reads its input, then works in one `asUser` callback, where access
 * checks and writes share the `sql` handle. Later changes to a property go through
 * `withNamesFollowing` and `syncRelationProperty`, whose list of other databases goes back to the
 * client as `related_database_ids`. Rows get their unique ids after that callback has ended, as
 * `numberExistingRows` takes the database and not the handle.
 */
import { Hono } from 'hono';
import { getNextUniqueIdNumber } from '../../../src/database/engine/rows/rows';
import {
  applyPropertyChange,
  type PropertyChange,
  readPropertyChange,
} from '../../../src/database/engine/values/propertyChanges';
import { SYSTEM_TYPES } from '../../../src/database/engine/values/propertyTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { isOneOf } from '../../../src/shared/objects';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { withNamesFollowing } from './followedNames';
import { listPageReaders, listReaders } from './propertyReaders';
import {
  changeRelationLinks,
  deleteRelationProperty,
  nameNewRow,
  newPropertyId,
  PROPERTY_COLUMNS,
  readPairs,
  type StoredProperty,
  showInTables,
  syncRelationProperty,
} from './relationProperties';
import { removeFromRows } from './removedOptions';
import { highestUniqueIds, numberExistingRows } from './uniqueIds';
import { removeRules } from './viewRules';

export function databaseSchemas(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  // Clients call the collection with and without the slash.
  for (const path of ['/database-schema', '/database-schema/']) {
    api.post(path, async (c) => {
      const body = await readBody(c);
      const result = await database.asUser(c.get('caller'), (sql) => createProperty(sql, body));
      // Goes by the stored type, not the requested one, so a repeated request for a unique id that
      // exists already comes through here as well.
      if (result.schema?.property_type === 'unique_id') {
        await numberExistingRows(database, c.get('caller'), result.schema);
      }
      return c.json(result, 201);
    });
  }

  api.post('/database-schema/relations/links', async (c) => {
    const { property_id, action, pairs: sent, new_row_id } = await readBody(c);
    if (action !== 'add' && action !== 'remove') throw new ApiFailure(400, 'The action must be "add" or "remove".');
    const pairs = readPairs(sent);
    await database.asUser(c.get('caller'), async (sql) => {
      // Comes before the links, in the same callback. A `new_row_id` that is not a text is
      // ignored.
      if (typeof new_row_id === 'string') await nameNewRow(sql, new_row_id);
      await changeRelationLinks(sql, String(property_id), action, pairs);
    });
    // Reached only when the callback threw nothing, so `failed` can be a constant. `success`
    // counts the pairs that were sent, not the links that are new.
    return c.json({ success: pairs.length, failed: 0, errors: [] });
  });

  api.get('/database-schema/:databaseId', async (c) => {
    const databaseId = c.req.param('databaseId');
    const schemas = await database.asUser(c.get('caller'), async (sql) => {
      await requireDatabase(sql, databaseId);
      return listProperties(sql, databaseId);
    });
    return c.json({ schemas });
  });

  api.get('/database-schema/:databaseId/:propertyId/readers', async (c) => {
    const { databaseId, propertyId } = c.req.param();
    const readers = await database.asUser(c.get('caller'), async (sql) => {
      await requireDatabase(sql, databaseId);
      return listReaders(sql, databaseId, propertyId);
    });
    return c.json({ readers });
  });

  api.get('/database-schema/:databaseId/:propertyId/next-number', async (c) => {
    const { databaseId, propertyId } = c.req.param();
    const next_number = await database.asUser(c.get('caller'), async (sql) => {
      const { schema } = await findProperty(sql, databaseId, propertyId);
      // The highest numbers are passed as the properties of a single row, since
      // `getNextUniqueIdNumber` takes a list of rows.
      return getNextUniqueIdNumber([{ id: '', properties: await highestUniqueIds(sql, databaseId) }], schema);
    });
    return c.json({ next_number });
  });

  api.get('/v1/pages/:id/readers', async (c) => {
    const readers = await database.asUser(c.get('caller'), (sql) => listPageReaders(sql, c.req.param('id')));
    return c.json({ readers });
  });

  // Must be registered before the route with `:propertyId`, because Hono tries routes in the order
  // they were added and would otherwise take `reorder` for the id of a property.
  api.put('/database-schema/:databaseId/reorder', async (c) => {
    const { properties } = await readBody(c);
    const databaseId = c.req.param('databaseId');
    // Anything but a list counts as an empty one: the database is still checked, but no property
    // is stored.
    const store = (sql: Sql) =>
      storeProperties(sql, databaseId, Array.isArray(properties) ? properties.map(asRecord) : []);
    const related = await database.asUser(c.get('caller'), store, { onRepeat: async () => [] });
    return c.json({ success: true, related_database_ids: related });
  });

  api.put('/database-schema/:databaseId/:propertyId', async (c) => {
    const { databaseId, propertyId } = c.req.param();
    const body = await readBody(c);
    const update = (sql: Sql) => updateProperty(sql, databaseId, propertyId, body);
    // Reads the property as it stands, in the shape that `updateProperty` returns, so the reply
    // below needs no second case.
    const onRepeat = (sql: Sql) => findProperty(sql, databaseId, propertyId);
    const result = await database.asUser(c.get('caller'), update, { onRepeat });
    // Looks at the sent type: a new name alone skips the numbering, while a client that sends the
    // whole property again runs it once more.
    if (body.property_type === 'unique_id') await numberExistingRows(database, c.get('caller'), result.schema);
    return c.json(result);
  });

  // Says only what has changed, so that it can be laid into what others have stored meanwhile.
  api.patch('/database-schema/:databaseId/:propertyId', async (c) => {
    const { databaseId, propertyId } = c.req.param();
    const change = readPropertyChange(await readBody(c));
    const update = (sql: Sql) => changeProperty(sql, databaseId, propertyId, change);
    const onRepeat = (sql: Sql) => findProperty(sql, databaseId, propertyId);
    const result = await database.asUser(c.get('caller'), update, { onRepeat });
    if (change.type === 'unique_id') await numberExistingRows(database, c.get('caller'), result.schema);
    return c.json(result);
  });

  api.delete('/database-schema/:databaseId/:propertyId', async (c) => {
    const { databaseId, propertyId } = c.req.param();
    // The order counts: `deleteRelationProperty` runs while the row of the property is still
    // stored, and its result names the other databases that changed.
    const remove = async (sql: Sql) => {
      await requireDatabase(sql, databaseId);
      const changed = await deleteRelationProperty(sql, databaseId, propertyId);
      await sql.query(
        'delete from talvo_mindra.database_schemas where database_id = $1 and property_id = $2',
        [databaseId, propertyId],
        { isAskedFor: true },
      );
      await removeFromBlock(sql, databaseId, propertyId);
      await removeFromViews(sql, databaseId, propertyId);
      return changed;
    };
    const related = await database.asUser(c.get('caller'), remove, { onRepeat: async () => [] });
    return c.json({ receipt: { property_id: propertyId, related_database_ids: related } });
  });

  return api;
}

/** Older databases also list their properties in their own block, from where a deleted one would come back. */
async function removeFromBlock(sql: Sql, databaseId: string, propertyId: string): Promise<void> {
  // `#-` cuts out one path. The `?` is the jsonb test for a key, not a placeholder, and keeps
  // blocks without an entry for the property from being written.
  await sql.query(
    `update talvo_mindra.blocks set properties = properties #- array['schema', $2::text]
     where id = $1 and properties -> 'schema' ? $2::text`,
    [databaseId, propertyId],
  );
}

/** No view stays filtered, sorted or grouped by a property that is gone. */
async function removeFromViews(sql: Sql, databaseId: string, propertyId: string): Promise<void> {
  for (const list of ['sorts', 'groups']) {
    // Rebuilds the list in its old order without the entries that name the property. `is distinct
    // from` also keeps entries that have neither key, where `<>` would give null and drop them.
    // `jsonb_agg` over nothing gives null, hence the `'[]'`. Removing `area` from entries for
    // `area` and `note` leaves the one for `note`. Views whose list has no such entry are not
    // written and keep their `updated_at`.
    await sql.query(
      `update talvo_mindra.database_views set updated_at = now(), query = jsonb_set(query, array[$3::text], coalesce((
         select jsonb_agg(entry order by place) from jsonb_array_elements(query -> $3::text) with ordinality as entries (entry, place)
         where coalesce(entry ->> 'property_id', entry ->> 'property') is distinct from $2), '[]'))
       where database_id = $1 and (query -> $3::text @> jsonb_build_array(jsonb_build_object('property_id', $2::text))
         or query -> $3::text @> jsonb_build_array(jsonb_build_object('property', $2::text)))`,
      [databaseId, propertyId, list],
    );
  }
  await removeRules(sql, { databaseId, propertyId });
}

/**
 * A missing block, one of another type and one that the caller cannot see give the same 404, so
 * the answer does not tell which it was.
 */
export async function requireDatabase(sql: Sql, id: string): Promise<void> {
  const found = await sql.query(`select 1 from talvo_mindra.blocks where id = $1 and type = 'database'`, [id]);
  if (found.length === 0) {
    throw new ApiFailure(404, 'This database does not exist, or you have no access to it.', 'not_found');
  }
}

export function listProperties(sql: Sql, databaseId: string): Promise<StoredProperty[]> {
  return sql.query<StoredProperty>(
    `select ${PROPERTY_COLUMNS} from talvo_mindra.database_schemas
     where database_id = $1 order by property_position, created_at, property_id`,
    [databaseId],
  );
}

async function createProperty(sql: Sql, body: JsonRecord) {
  const databaseId = String(body.database_id ?? '');
  await requireDatabase(sql, databaseId);
  const id = nonEmptyText(body.property_id) ?? newPropertyId();
  // A number sent as position is taken as it is. Otherwise the property goes behind the last one:
  // positions 0, 1 and 4 lead to 5, and an empty database starts with -1 + 1 = 0. On a taken id
  // the insert returns no row, so `created` is undefined.
  const [created] = await sql.query<StoredProperty>(
    `insert into talvo_mindra.database_schemas (${PROPERTY_COLUMNS})
     values ($1, $2, $3, $4, $5::jsonb, coalesce($6,
       (select coalesce(max(property_position), -1) + 1 from talvo_mindra.database_schemas where database_id = $1)))
     on conflict (database_id, property_id) do nothing returning ${PROPERTY_COLUMNS}`,
    [
      databaseId,
      id,
      nonEmptyText(body.property_name) ?? 'Property',
      nonEmptyText(body.property_type) ?? 'text',
      storedJson(asRecord(body.property_config)),
      typeof body.property_position === 'number' ? body.property_position : null,
    ],
  );
  if (created) {
    // Every database has the times and authors by itself, and tables show them when somebody asks for them.
    if (!isOneOf(SYSTEM_TYPES, created.property_type)) await showInTables(sql, databaseId, id);
    return { schema: created, related_database_ids: await syncRelationProperty(sql, created) };
  }
  // Several windows may add the same system properties at once; the first insert wins.
  return findProperty(sql, databaseId, id);
}

async function findProperty(sql: Sql, databaseId: string, id: string) {
  const [schema] = await sql.query<StoredProperty>(
    `select ${PROPERTY_COLUMNS} from talvo_mindra.database_schemas where database_id = $1 and property_id = $2`,
    [databaseId, id],
  );
  if (!schema) throw new ApiFailure(404, 'This property does not exist.', 'not_found');
  return { schema, related_database_ids: [] };
}

/**
 * In an update with `from given` both tables have these column names, and a bare one in
 * `returning` would be ambiguous. `$&` is the matched name: `property_id` becomes
 * `database_schemas.property_id`. This needs a list of plain names.
 */
const qualifiedColumns = PROPERTY_COLUMNS.replace(/\w+/g, 'database_schemas.$&');

/** Marks a property that gets another type, as its rows go on holding values of the earlier one. */
const typeHistory = (newType: string) => `case
  when database_schemas.property_type <> ${newType} or database_schemas.property_config ? 'had_other_type'
  then '{"had_other_type": true}'::jsonb else '{}' end`;

/**
 * Fields that are missing or empty keep their stored value, but given settings replace the stored
 * ones whole, with the mark of `typeHistory` laid over them. `{a: 1}` becomes `{a: 1,
 * had_other_type: true}` on a type change, and `{b: 1}` sent later is stored with the mark too.
 * The right side of a `set` sees the row before the update, so the comparison is with the earlier
 * type.
 */
async function updateProperty(sql: Sql, databaseId: string, propertyId: string, body: JsonRecord) {
  const store = () =>
    sql.query<StoredProperty>(
      `update talvo_mindra.database_schemas set
       property_name = coalesce($3, property_name), property_type = coalesce($4, property_type),
       property_config = coalesce($5::jsonb, property_config) || ${typeHistory('$4')}, updated_at = now()
     where database_id = $1 and property_id = $2 returning ${PROPERTY_COLUMNS}`,
      [
        databaseId,
        propertyId,
        nonEmptyText(body.property_name),
        nonEmptyText(body.property_type),
        body.property_config === undefined ? null : storedJson(asRecord(body.property_config)),
      ],
      { isAskedFor: true },
    );
  // `store` goes in as a function, not as a started query, so the helper decides when the write
  // happens.
  const [schema] = await withNamesFollowing(sql, databaseId, store);
  if (!schema) throw new ApiFailure(404, 'This property does not exist.', 'not_found');
  // Called for each type, unlike in `storeProperties`, so a property that has just stopped being a
  // relation passes here as well.
  return { schema, related_database_ids: await syncRelationProperty(sql, schema) };
}

async function changeProperty(sql: Sql, databaseId: string, propertyId: string, change: PropertyChange) {
  // `for update` makes changes to the same property wait for each other. Without it two changes
  // that each add an option would start from the same list, and the later write would drop the
  // option of the earlier one.
  const [stored] = await sql.query<StoredProperty>(
    `select ${PROPERTY_COLUMNS} from talvo_mindra.database_schemas
     where database_id = $1 and property_id = $2 for update`,
    [databaseId, propertyId],
  );
  if (!stored) throw new ApiFailure(404, 'This property does not exist.', 'not_found');
  const { property_name: name, property_type: type, property_config: config } = stored;
  const changed = applyPropertyChange({ name, type, config }, change);
  const result = await updateProperty(sql, databaseId, propertyId, {
    property_name: changed.name,
    property_type: changed.type,
    property_config: changed.config,
  });
  // An option that is changed to null is one to delete. `flatMap` drops the empty lists and keeps
  // the ids: `{low: null, high: {name: 'Highest'}}` gives `['low']`.
  const optionIds = Object.entries(change.options ?? {}).flatMap(([id, fields]) => (fields ? [] : id));
  // Gets the property as it was read before the change, when the options to remove were still part
  // of it.
  if (optionIds.length > 0) await removeFromRows(sql, { property: stored, optionIds });
  return result;
}

/** Stores the given fields of some properties. Those that do not exist are created, unless only their place is given. */
export async function storeProperties(sql: Sql, databaseId: string, properties: JsonRecord[]): Promise<string[]> {
  await requireDatabase(sql, databaseId);
  // `changed` updates what exists and `created` inserts the rest. Both see the table as it was
  // before the statement, so existing ids reach the insert as well and fall out at `on conflict`.
  // If only `size` is stored, a place for `size` moves it, while a place for an unknown id is
  // dropped, having no name or type to create from.
  const stored = await withNamesFollowing(sql, databaseId, () =>
    sql.query<StoredProperty>(
      `with given as (
         select distinct on (property_id) * from jsonb_to_recordset($2::jsonb) as given
           (property_id text, property_name text, property_type text, property_config jsonb, property_position float8)
         where property_id <> ''
       ), changed as (
         update talvo_mindra.database_schemas set
           property_name = coalesce(given.property_name, database_schemas.property_name),
           property_type = coalesce(given.property_type, database_schemas.property_type),
           property_config = coalesce(given.property_config, database_schemas.property_config)
             || ${typeHistory('coalesce(given.property_type, database_schemas.property_type)')},
           property_position = coalesce(given.property_position, database_schemas.property_position),
           updated_at = now()
         from given where database_id = $1 and database_schemas.property_id = given.property_id
         returning ${qualifiedColumns}
       ), created as (
         insert into talvo_mindra.database_schemas (${PROPERTY_COLUMNS})
         select $1, property_id, coalesce(property_name, 'Property'), coalesce(property_type, 'text'),
           coalesce(property_config, '{}'), coalesce(property_position, 0)
         from given where coalesce(property_name, property_type) is not null
         on conflict (database_id, property_id) do nothing returning ${PROPERTY_COLUMNS}
       )
       select * from changed union all select * from created`,
      [databaseId, storedJson(properties)],
      { isAskedFor: true },
    ),
  );
  // A set, because two relations may lead to the same database.
  const related = new Set<string>();
  for (const property of stored.filter((entry) => entry.property_type === 'relation')) {
    for (const id of await syncRelationProperty(sql, property)) related.add(id);
  }
  return [...related];
}
