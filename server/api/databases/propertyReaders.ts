/*
 * Finds what reads a property, or what reads across to databases that go with a page, so that it
 * can be named before a deletion. Both ways gather schemas around the databases concerned, let
 * `findReaders` search them for dependents, and turn the properties found into a type, a name and
 * a place. For a single property, the automations and views of its own database are searched as
 * well. Nothing is written.
 */
import type { PropertyReader } from '../../../src/database/engine/formula/readerNames';
import { findReaders } from '../../../src/database/engine/formula/readers';
import { isBuiltOn } from '../../../src/database/engine/layouts/layouts';
import { doSettingsName } from '../../../src/database/engine/rows/automations';
import type { JsonRecord, SchemaProperty } from '../../../src/shared/databaseTypes';
import type { Sql } from '../../database/database';
import { runAtOnce } from '../../workers/turns';
import { readSchemasAround } from './followedNames';

/** Names the other databases that properties stand in. What lies in the trash is left out, as nobody sees it. */
async function withPlaces(sql: Sql, properties: readonly SchemaProperty[], ownId?: string): Promise<PropertyReader[]> {
  const databases = await sql.query<{ id: string; title_text: string | null }>(
    'select id, title_text from talvo_mindra.live_pages where id = any($1::text[])',
    [properties.map(({ database_id }) => database_id)],
  );
  // An empty title becomes a text here, so that below only a database missing from the result has
  // no place.
  const titles = new Map(databases.map(({ id, title_text }) => [id, title_text || 'Untitled']));
  // The default for `database_id` keeps a property without one from equalling an `ownId` that was
  // not given.
  return properties.flatMap(({ database_id = '', property_type: type, property_name: name }) => {
    if (database_id === ownId) return { type, name };
    const place = titles.get(database_id);
    return place === undefined ? [] : { type, name, place };
  });
}

/** What would lack the values of a property if it was deleted, in its own database and in related ones. */
export async function listReaders(sql: Sql, databaseId: string, propertyId: string): Promise<PropertyReader[]> {
  const schemas = await readSchemasAround(sql, databaseId);
  const readers = runAtOnce(() =>
    findReaders(schemas, (one) => one.database_id === databaseId && one.property_id === propertyId),
  );
  // The three settings come as one array, so a single search covers them all.
  const automations = await sql.query<{ name: string; settings: unknown }>(
    `select name, jsonb_build_array(triggers, conditions, actions) as settings
     from talvo_mindra.database_automations where database_id = $1`,
    [databaseId],
  );
  const views = await sql.query<{ name: string; view_type: string; format: JsonRecord; query: unknown }>(
    'select name, view_type, format, query from talvo_mindra.database_views where database_id = $1',
    [databaseId],
  );
  const schema = schemas.get(databaseId) ?? [];
  const isNamed = (settings: unknown) => doSettingsName(settings, propertyId, schema);
  return [
    ...(await withPlaces(sql, readers, databaseId)),
    ...automations.flatMap(({ name, settings }) => (isNamed(settings) ? { type: 'automation', name } : [])),
    ...views.flatMap((view) =>
      isNamed(view.query) || isBuiltOn(view, propertyId, schema) ? { type: 'view', name: view.name } : [],
    ),
  ];
}

/** The columns elsewhere that would lack something if a page was deleted, with the databases on it and below. */
export async function listPageReaders(sql: Sql, pageId: string): Promise<PropertyReader[]> {
  // A database can have any number of rows, so the related ones look upward for the page.
  const found = await sql.query<{ id: string }>(
    `with recursive above as (
       select id as database, id from (
         select from_database_id as id from talvo_mindra.relations where from_database_id <> to_database_id
         union select to_database_id from talvo_mindra.relations where from_database_id <> to_database_id) related
       union select above.database, block.parent_id
         from above join talvo_mindra.blocks block on block.id = above.id where block.parent_id is not null
     ) select database as id from above where id = $1`,
    [pageId],
  );
  // The query pairs each related database with itself and all that it lies in. For a database D on
  // page P inside page Q these are D, P and Q, so asking for P or Q finds D. `union` drops
  // repeated pairs, which also ends the climb.
  const deleted = new Set<string | undefined>(found.map(({ id }) => id));
  // Databases found may have neighbors in common. Keyed by database, each schema is kept once, and
  // so no reader is listed twice on that account.
  const schemas = new Map<string | undefined, SchemaProperty[]>();
  for (const { id } of found) for (const [key, schema] of await readSchemasAround(sql, id)) schemas.set(key, schema);
  const isElsewhere = ({ database_id }: SchemaProperty) => !deleted.has(database_id);
  // Relations that point at a deleted database lose their target, so they are listed themselves
  // and also serve as the start for finding what is built on them.
  const relations = [...schemas.values()]
    .flat()
    .filter((one) => one.property_type === 'relation' && deleted.has(String(one.property_config.database_id)));
  // `includes` compares by identity. That works because the relations were taken from the very
  // schemas that are searched.
  const readers = runAtOnce(() => findReaders(schemas, (one) => relations.includes(one)));
  // Without an `ownId`, every reader gets the title of its database as its place.
  return withPlaces(sql, [...relations, ...readers].filter(isElsewhere));
}
