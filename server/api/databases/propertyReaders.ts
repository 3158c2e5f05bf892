import { findReaders, type PropertyReader } from '../../../src/database/engine/formula/readers';
import { doSettingsName } from '../../../src/database/engine/rows/automations';
import { extractTitleFromProperties } from '../../../src/shared/titles';
import type { Sql } from '../../database/database';
import { runAtOnce } from '../../workers/turns';
import { readSchemasAround } from './followedNames';

/** What would lack the values of a property if it was deleted, in its own database and in related ones. */
export async function listReaders(sql: Sql, databaseId: string, propertyId: string): Promise<PropertyReader[]> {
  const schemas = await readSchemasAround(sql, databaseId);
  const readers = runAtOnce(() => findReaders(schemas, databaseId, propertyId));
  const databases = await sql.query<{ id: string; properties: Record<string, unknown> }>(
    'select id, properties from talvo_mindra.blocks where id = any($1::text[])',
    [readers.map(({ database_id }) => database_id).filter((id) => id !== databaseId)],
  );
  const titles = new Map(databases.map(({ id, properties }) => [id, extractTitleFromProperties(properties)]));
  const others = await sql.query<{ type: string; name: string; settings: unknown }>(
    `select 'automation' as type, name, jsonb_build_array(triggers, conditions, actions) as settings
       from talvo_mindra.database_automations where database_id = $1
     union all select 'view', name, query from talvo_mindra.database_views where database_id = $1`,
    [databaseId],
  );
  const schema = schemas.get(databaseId) ?? [];
  return [
    ...readers.map(({ database_id = '', property_type: type, property_name: name }) => ({
      type,
      name,
      place: titles.get(database_id),
    })),
    ...others.flatMap(({ type, name, settings }) =>
      doSettingsName(settings, propertyId, schema) ? { type, name } : [],
    ),
  ];
}
