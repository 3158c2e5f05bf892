import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { asRecord } from '../../../src/shared/json';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { listProperties } from '../databases/databaseSchemas';
import { PROPERTY_COLUMNS } from '../databases/relationProperties';
import { findChildren, toPage } from './blockRecords';

/** A page's current blocks: its stored content merged with its child block rows. */
export async function readBlocks(sql: Sql, page: BlockRecord): Promise<EditorBlock[]> {
  const { content } = mergePageChildrenIntoContent(toPage(page), await findChildren(sql, page.id));
  return normalizeBlockContent(content, { recoverImages: false });
}

/** Keys that belong to the original page and are not copied. */
const UNCOPIED_METADATA = [
  'is_talvodocs_home',
  'is_favorite',
  'last_opened_at',
  'version_history',
  'is_template',
  'is_default',
];

export function copiedProperties(properties: JsonRecord): JsonRecord {
  const { is_favorite: _favorite, metadata, ...rest } = properties;
  const kept = Object.entries(asRecord(metadata)).filter(([key]) => !UNCOPIED_METADATA.includes(key));
  return { ...rest, metadata: Object.fromEntries(kept) };
}

/** Gives a copied database the properties and views of the first, but no rows. */
export async function copyDatabaseSetup(sql: Sql, from: string, to: string): Promise<void> {
  const properties = await listProperties(sql, from);
  // A relation belongs to its own database; the copy gets new ones when somebody sets them up.
  const copied = properties.filter((property) => !['relation', 'rollup'].includes(property.property_type));
  await sql.query(
    `insert into talvo_mindra.database_schemas (${PROPERTY_COLUMNS})
     select $1, property_id, property_name, property_type, property_config, property_position
     from jsonb_to_recordset($2::jsonb) as given
       (property_id text, property_name text, property_type text, property_config jsonb, property_position float8)`,
    [to, storedJson(copied)],
  );
  await sql.query(
    `insert into talvo_mindra.database_views (database_id, name, view_type, config, format, query, is_default)
     select $2, name, view_type, config, format, query, is_default
     from talvo_mindra.database_views where database_id = $1 order by created_at`,
    [from, to],
  );
}
