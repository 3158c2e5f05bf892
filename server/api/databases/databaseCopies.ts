import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { chunksOf } from '../../../src/shared/chunks';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { PAGE_COLUMNS, toPage } from '../pages/blockRecords';
import { copyReminders } from '../reminders/copyReminders';

const ROWS_PER_STATEMENT = 500;

type CopiedBlock = Pick<EditorBlock, 'id' | 'type' | 'properties'>;

/** Without the marks that describe only the original. A row template stays one. */
function withoutOwnMarks({ is_favorite: _favorite, _copyOf, metadata, ...values }: JsonRecord): JsonRecord {
  const { is_favorite, is_talvodocs_home, last_opened_at, version_history, ...kept } = asRecord(metadata);
  return Object.keys(kept).length > 0 ? { ...values, metadata: kept } : values;
}

/**
 * Makes the databases that these blocks of a page ask for with `_copyOf`. One that exists already is left alone, so a
 * request may be repeated. `made` keeps a database that is pasted into one of its own rows from copying itself forever.
 */
export async function createDatabaseCopies(
  sql: Sql,
  pageId: string,
  blocks: readonly CopiedBlock[],
  made = new Set<string>(),
): Promise<void> {
  for (const { id, type, properties } of blocks) {
    const sourceId = type === 'database' ? nonEmptyText(asRecord(properties)._copyOf) : null;
    if (!sourceId) continue;
    const [source] = await sql.query<BlockRecord>(
      `select properties from talvo_mindra.blocks where id = $1 and type = 'database'`,
      [sourceId],
    );
    if (!source) continue;
    const created = await sql.query(
      `insert into talvo_mindra.blocks (id, type, parent_id, teamspace_id, properties)
       values ($1, 'database', $2, (select teamspace_id from talvo_mindra.blocks where id = $2), $3::jsonb)
       on conflict (id) do nothing returning id`,
      [id, pageId, storedJson(withoutOwnMarks(source.properties))],
    );
    if (created.length > 0) await copyDatabase(sql, sourceId, id, made);
  }
}

/** The same for the text of a page or row that was just created. */
export async function createDatabaseCopiesIn(sql: Sql, { id, content }: BlockRecord): Promise<void> {
  if (typeof content !== 'string' || !content.includes('"_copyOf"')) return;
  await createDatabaseCopies(sql, id, normalizeBlockContent(content, { recoverImages: false }));
}

/** Gives an empty database the properties, views, rows and relation links of another. */
export async function copyDatabase(sql: Sql, from: string, to: string, made = new Set<string>()): Promise<void> {
  made.add(to);
  await copySchemaAndViews(sql, from, to);
  const rowIds = await copyRows(sql, from, to, made);
  await copyLinks(sql, from, to, rowIds);
  await copyReminders(sql, rowIds);
  await sql.query(
    `update talvo_mindra.blocks
     set properties = jsonb_set(properties, '{metadata,default_template_id}',
       $2::jsonb -> (properties #>> '{metadata,default_template_id}'))
     where id = $1 and $2::jsonb ? (properties #>> '{metadata,default_template_id}')`,
    [to, storedJson(Object.fromEntries(rowIds))],
  );
}

/**
 * A relation inside the database stays inside the copy. One to another database becomes one-way: the property on its
 * other side belongs to the original.
 */
async function copySchemaAndViews(sql: Sql, from: string, to: string): Promise<void> {
  await sql.query(
    `insert into talvo_mindra.database_schemas
       (database_id, property_id, property_name, property_type, property_position, property_config)
     select $2, property_id, property_name, property_type, property_position, case
         when property_type <> 'relation' then property_config
         when property_config ->> 'database_id' = $1 then property_config || jsonb_build_object('database_id', $2::text)
         else property_config - 'to_property_id' - 'synced_property_id' || '{"relation_type": "one_way", "two_way": false}'
       end
     from talvo_mindra.database_schemas where database_id = $1`,
    [from, to],
  );
  await sql.query(
    `insert into talvo_mindra.relations (from_database_id, from_property_id, to_database_id, to_property_id, relation_type)
     select $2, from_property_id, case when to_database_id = $1 then $2 else to_database_id end,
       case when to_database_id = $1 then to_property_id end,
       case when to_database_id = $1 then relation_type else 'one_way' end
     from talvo_mindra.relations where from_database_id = $1`,
    [from, to],
  );
  await sql.query(
    `insert into talvo_mindra.database_views (database_id, name, view_type, config, format, query, is_default, created_at)
     select $2, name, view_type, config, format, query, is_default, created_at
     from talvo_mindra.database_views where database_id = $1`,
    [from, to],
  );
}

/** Gives the ids of the copies by those of their originals. */
async function copyRows(sql: Sql, from: string, to: string, made: Set<string>): Promise<Map<string, string>> {
  const rows = await sql.query<BlockRecord & { parts: BlockRecord[] | null }>(
    `select ${PAGE_COLUMNS}, (
       select json_agg(json_build_object('id', part.id, 'type', part.type, 'properties', part.properties,
         'children', part.children) order by part.created_at, part.id)
       from talvo_mindra.blocks part
       where part.parent_id = source.id and not part.in_trash and not part.archived and part.id <> all($2::text[])
     ) as parts
     from talvo_mindra.blocks source where database_id = $1 and type = 'database_row' and not in_trash and not archived
     order by position nulls last, created_at, id`,
    [from, [...made]],
  );
  const copies = rows.map((row, index) => {
    const { content } = mergePageChildrenIntoContent(toPage(row), row.parts);
    const blocks = copyBlocks(normalizeBlockContent(content, { recoverImages: false }));
    const record = {
      id: generateUuid(),
      position: (index + 1) * 10,
      icon: row.icon,
      properties: withoutOwnMarks(row.properties),
      content: blocks.length > 0 ? JSON.stringify(blocks) : null,
    };
    return { sourceId: row.id, blocks, record };
  });
  for (const chunk of chunksOf(copies, ROWS_PER_STATEMENT)) {
    await sql.query(
      `insert into talvo_mindra.blocks (id, type, parent_id, database_id, teamspace_id, position, icon, properties, content)
       select id, 'database_row', $1, $1, (select teamspace_id from talvo_mindra.blocks where id = $1),
         position, icon, properties, content
       from jsonb_to_recordset($2::jsonb) as given (id text, position float8, icon jsonb, properties jsonb, content text)`,
      [to, storedJson(chunk.map(({ record }) => record))],
    );
  }
  for (const { record, blocks } of copies) await createDatabaseCopies(sql, record.id, blocks, made);
  return new Map(copies.map(({ sourceId, record }) => [sourceId, record.id]));
}

async function copyLinks(sql: Sql, from: string, to: string, rowIds: Map<string, string>): Promise<void> {
  await sql.query(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id, created_time)
     select copy.id, $3::jsonb ->> link.from_page_id,
       case when source.to_database_id = $1 then $3::jsonb ->> link.to_page_id else link.to_page_id end, link.created_time
     from talvo_mindra.relations source
     join talvo_mindra.relations copy on copy.from_database_id = $2 and copy.from_property_id = source.from_property_id
     join talvo_mindra.relation_links link on link.relation_id = source.id
     where source.from_database_id = $1 and $3::jsonb ? link.from_page_id
       and (source.to_database_id <> $1 or $3::jsonb ? link.to_page_id)
     order by link.created_time
     on conflict (relation_id, from_page_id, to_page_id) do nothing`,
    [from, to, storedJson(Object.fromEntries(rowIds))],
  );
}
