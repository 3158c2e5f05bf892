import { createHash } from 'node:crypto';
import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { withInnerBlocks } from '../../../src/shared/blocks/blockTree';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { type SlicedTask, slicedTask } from '../../jobs/slicedTask';
import { ApiFailure } from '../frame';
import { PAGE_COLUMNS, toPage } from '../pages/blockRecords';
import { copyReminders } from '../reminders/copyReminders';

/** The ids of the databases that are copied together, by those of their originals. */
type DatabaseCopies = Readonly<Record<string, string>>;

interface RowCopying {
  from: string;
  to: string;
  /** Left out, the database is copied alone. */
  copies?: DatabaseCopies;
  /** The copies that this one lies in, itself, and those made together with it. */
  made: string[];
}

export const rowCopying: SlicedTask<RowCopying> = {
  ...slicedTask<RowCopying>('copy-rows', [copyRows, copyConnections]),
  // Its request was told of the failure, and a deleted original never comes back.
  maxAttempts: 8,
  /**
   * The task stays, so that a repeated request tries the rest again, instead of taking the copy for complete. Tasks of
   * copies that were deleted go, or they would gather.
   */
  async onFailure({ database }) {
    await database.asService((sql) =>
      sql.query(
        `delete from jobs.sliced_tasks
         where details ? 'to' and not exists (select from talvo_mindra.blocks where id = details ->> 'to')`,
      ),
    );
  },
};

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
  made: readonly string[] = [],
): Promise<void> {
  const wanted = blocks.flatMap(({ id, type, properties }) => {
    const sourceId = type === 'database' ? nonEmptyText(asRecord(properties)._copyOf) : null;
    return sourceId && !made.includes(sourceId) ? [{ id, sourceId }] : [];
  });
  if (wanted.length === 0) return;
  const sources = await sql.query<BlockRecord>(
    `select id, properties from talvo_mindra.blocks where id = any($1::text[]) and type = 'database'
     order by coalesce(position, 0), created_at, id`,
    [wanted.map(({ sourceId }) => sourceId)],
  );
  const groups: Map<string, string>[] = [];
  for (const { id, sourceId } of wanted) {
    const place = sources.findIndex((source) => source.id === sourceId);
    const source = sources[place];
    if (!source) continue;
    // The sidebar lists databases without a position by their age, so each copy needs one of its own.
    const created = await sql.query(
      `insert into talvo_mindra.blocks (id, type, parent_id, teamspace_id, properties, created_at)
       values ($1, 'database', $2, (select teamspace_id from talvo_mindra.blocks where id = $2), $3::jsonb,
         now() + $4 * interval '1 millisecond')
       on conflict (id) do nothing returning id`,
      [id, pageId, storedJson(withoutOwnMarks(source.properties)), place],
    );
    if (created.length === 0) continue;
    // When the same blocks are pasted twice, each copy of a database belongs with those beside it.
    if (groups.at(-1)?.has(sourceId) !== false) groups.push(new Map());
    groups.at(-1)?.set(sourceId, id);
  }
  for (const copies of groups) await copyDatabases(sql, Object.fromEntries(copies), made);
}

const needsBlocks = (content: unknown): content is string =>
  typeof content === 'string' && /"(_copyOf|page_link)"/.test(content);

/** Makes the blocks that the text of a new page or row needs besides: its page links, and its copies of databases. */
export async function createBlocksIn(
  sql: Sql,
  { id, content }: Pick<BlockRecord, 'id' | 'content'>,
  made: readonly string[] = [],
): Promise<void> {
  if (!needsBlocks(content)) return;
  const blocks = normalizeBlockContent(content, { recoverImages: false });
  await createPageLinks(sql, id, blocks, content);
  await createDatabaseCopies(sql, id, blocks.flatMap(withInnerBlocks), made);
}

/** The same for many new rows, few at once: each may get whole databases. */
export const rowFilling = slicedTask<{ firstRow?: string }>(
  'fill-rows',
  [
    async (sql, ids) => {
      const rows = await sql.query<BlockRecord>(
        `select id, content from talvo_mindra.blocks where id = any($1::text[])`,
        [ids],
      );
      for (const row of rows) await createBlocksIn(sql, row);
    },
  ],
  5,
);

/** Rows that were just made from one template. */
export async function createBlocksInRows(sql: Sql, rows: readonly Pick<BlockRecord, 'id' | 'content'>[]) {
  const ids = rows.map(({ id }) => id);
  if (needsBlocks(rows[0]?.content)) await rowFilling.start(sql, ids, { firstRow: ids[0] });
}

/** Backlinks are found by the blocks that link to a page, not by the text around them. */
async function createPageLinks(sql: Sql, pageId: string, blocks: readonly EditorBlock[], content: string) {
  const links = blocks.filter(
    ({ id, type, properties }) =>
      // A block that is stored without an id has another one at each reading.
      type === 'page_link' && asRecord(properties).page_id && content.includes(JSON.stringify(id)),
  );
  if (links.length === 0) return;
  await sql.query(
    `insert into talvo_mindra.blocks (id, type, parent_id, properties)
     select id, 'page_link', $1, properties from jsonb_to_recordset($2::jsonb) as given (id text, properties jsonb)
     on conflict (id) do nothing`,
    [pageId, storedJson(links.map(({ id, properties }) => ({ id, properties })))],
  );
}

/** Gives empty databases the properties, views, rows and relation links of others. */
export async function copyDatabases(sql: Sql, copies: DatabaseCopies, made: readonly string[] = []): Promise<void> {
  for (const [from, to] of Object.entries(copies)) await copySchemaAndViews(sql, from, to, copies);
  for (const [from, to] of Object.entries(copies)) {
    const [rows] = await sql.query<{ ids: string[] | null }>(
      `select json_agg(id order by position nulls last, created_at, id) as ids from talvo_mindra.blocks
       where database_id = $1 and type = 'database_row' and not in_trash and not archived`,
      [from],
    );
    await rowCopying.start(sql, rows?.ids ?? [], { from, to, copies, made: [...made, ...Object.values(copies)] });
  }
  if (made.length === 0) finishDatabaseCopies(sql, Object.values(copies));
}

/**
 * Completes the copies of databases that these blocks are or hold, before the caller goes on. A request that is sent
 * again finds them half filled: the first one may still be at work on them, or the server has stopped meanwhile.
 */
export function finishDatabaseCopies(sql: Sql, blockIds: string[]): void {
  const findTask = async (next: Sql) => {
    const [task] = await next.query<{ id: string }>(
      `select id from jobs.sliced_tasks where details -> 'made' ?| array(
         select id from talvo_mindra.blocks where type = 'database' and (id = any($1::text[]) or parent_id = any($1::text[])))
       limit 1`,
      [blockIds],
    );
    return task;
  };
  sql.afterCommit(async (transact) => {
    // Copied rows can hold databases, whose copies are begun on the way.
    for (let task = await transact(findTask); task; task = await transact(findTask))
      await rowCopying.finish(transact, task.id);
  });
}

/** A row's copy gets an id that follows from its own, so that a link finds a copy made in another slice. */
function copyId(databaseId: string, rowId: string): string {
  const hash = createHash('sha256').update(`${databaseId}\n${rowId}`).digest('hex');
  return hash.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5');
}

/** The settings of a relation in a copied database; `$3` names the copies. */
const copiedRelation = (config: string) => `case
  when $3::jsonb ? (${config} ->> 'database_id')
    then ${config} || jsonb_build_object('database_id', $3::jsonb -> (${config} ->> 'database_id'))
  else ${config} - 'to_property_id' - 'synced_property_id' || '{"relation_type": "one_way", "two_way": false}' end`;

/**
 * A relation among the copied databases, or inside one, stays among the copies. One to another database becomes one-way:
 * the property on its other side belongs to the original. The same holds for what has been a relation, and may become one
 * again.
 */
async function copySchemaAndViews(sql: Sql, from: string, to: string, copies: DatabaseCopies): Promise<void> {
  // The copied rows keep the values of deleted columns too.
  await sql.query(
    `insert into talvo_mindra.deleted_properties (database_id, property_id)
     select $2, property_id from talvo_mindra.deleted_properties where database_id = $1`,
    [from, to],
  );
  await sql.query(
    `insert into talvo_mindra.database_schemas
       (database_id, property_id, property_name, property_type, property_position, property_config)
     select $2, property_id, property_name, property_type, property_position, case
         when property_type = 'relation' then ${copiedRelation('property_config')}
         when property_config #> '{kept_settings,relation}' is null then property_config
         else jsonb_set(property_config, '{kept_settings,relation}',
           ${copiedRelation("(property_config #> '{kept_settings,relation}')")})
       end
     from talvo_mindra.database_schemas where database_id = $1`,
    [from, to, storedJson(copies)],
  );
  await sql.query(
    `insert into talvo_mindra.relations (from_database_id, from_property_id, to_database_id, to_property_id, relation_type)
     select $2, from_property_id, coalesce($3::jsonb ->> to_database_id, to_database_id),
       case when $3::jsonb ? to_database_id then to_property_id end,
       case when $3::jsonb ? to_database_id then relation_type else 'one_way' end
     from talvo_mindra.relations where from_database_id = $1`,
    [from, to, storedJson(copies)],
  );
  await sql.query(
    `insert into talvo_mindra.database_views (database_id, name, view_type, config, format, query, is_default, created_at)
     select $2, name, view_type, config, format, query, is_default, created_at
     from talvo_mindra.database_views where database_id = $1`,
    [from, to],
  );
}

async function copyRows(sql: Sql, ids: string[], { from, to, made }: RowCopying, offset: number): Promise<void> {
  // Either database may be deleted between two slices.
  const rows = await sql.query<BlockRecord & { parts: BlockRecord[] | null }>(
    `select ${PAGE_COLUMNS}, (
       select json_agg(json_build_object('id', part.id, 'type', part.type, 'properties', part.properties,
         'children', part.children) order by part.created_at, part.id)
       from talvo_mindra.blocks part where part.parent_id = source.id and not part.in_trash and not part.archived
     ) as parts
     from talvo_mindra.blocks source
     where id = any($1::text[]) and exists (select from talvo_mindra.blocks where id = $2)`,
    [ids, to],
  );
  if (rows.length < ids.length) await checkSourceRemains(sql, from, to);
  const copies = rows.map((row) => {
    const { content } = mergePageChildrenIntoContent(toPage(row), row.parts);
    const own = normalizeBlockContent(content, { recoverImages: false }).filter(({ id }) => !made.includes(id));
    const blocks = copyBlocks(own);
    return {
      id: copyId(to, row.id),
      position: (offset + ids.indexOf(row.id) + 1) * 10,
      icon: row.icon,
      properties: withoutOwnMarks(row.properties),
      content: blocks.length > 0 ? JSON.stringify(blocks) : null,
    };
  });
  await sql.query(
    `insert into talvo_mindra.blocks (id, type, parent_id, database_id, teamspace_id, position, icon, properties, content)
     select id, 'database_row', $1, $1, (select teamspace_id from talvo_mindra.blocks where id = $1),
       position, icon, properties, content
     from jsonb_to_recordset($2::jsonb) as given (id text, position float8, icon jsonb, properties jsonb, content text)`,
    [to, storedJson(copies)],
  );
  for (const copy of copies) await createBlocksIn(sql, copy, made);
}

/** A single row may be deleted meanwhile. When their whole database is, the copy must not pass for complete. */
async function checkSourceRemains(sql: Sql, from: string, to: string): Promise<void> {
  const live = await sql.query<{ id: string }>(
    'select id from talvo_mindra.blocks where id in ($1, $2) and not in_trash',
    [from, to],
  );
  if (live.length !== 1 || live[0]?.id !== to) return;
  const message = 'The database was deleted while it was being copied, so the copy lacks some of its rows.';
  throw new ApiFailure(410, message, 'source_deleted');
}

/** The ids of the copies by those of their originals, for the rows that have one. */
async function findCopies(sql: Sql, databaseId: string, ids: string[]): Promise<Map<string, string>> {
  const pairs = ids.map((id) => [id, copyId(databaseId, id)] as const);
  const stored = await sql.query<{ id: string }>('select id from talvo_mindra.blocks where id = any($1::text[])', [
    pairs.map(([, copy]) => copy),
  ]);
  const copies = new Set(stored.map(({ id }) => id));
  return new Map(pairs.filter(([, copy]) => copies.has(copy)));
}

/** What refers to rows, once all of them are there: links, reminders, and the choice of the default template. */
async function copyConnections(sql: Sql, ids: string[], { from, to, copies }: RowCopying): Promise<void> {
  const rows = await findCopies(sql, to, ids);
  await copyLinks(sql, from, [...rows.keys()], copies ?? { [from]: to });
  await copyReminders(sql, rows);
  await sql.query(
    `update talvo_mindra.blocks
     set properties = jsonb_set(properties, '{metadata,default_template_id}',
       $2::jsonb -> (properties #>> '{metadata,default_template_id}'))
     where id = $1 and $2::jsonb ? (properties #>> '{metadata,default_template_id}')`,
    [to, storedJson(Object.fromEntries(rows))],
  );
}

/**
 * Copies the links of these rows of a database, and those to them from databases that are copied with it: of two linked
 * rows, one may get its copy long after the other, and only then can their copies be linked. Both sides of a two-way
 * relation are written at once, because each has its own order.
 */
async function copyLinks(sql: Sql, from: string, ids: string[], copies: DatabaseCopies): Promise<void> {
  const links = await sql.query<{ from_page_id: string; to_page_id: string; owner: string; target: string | null }>(
    `select copy.id as relation_id, link.from_page_id, link.to_page_id, link.created_time,
       copy.from_database_id as owner, $2::jsonb ->> source.to_database_id as target
     from talvo_mindra.relations source
     join talvo_mindra.relations copy on copy.from_database_id = $2::jsonb ->> source.from_database_id
       and copy.from_property_id = source.from_property_id
     join talvo_mindra.relation_links link on link.relation_id = source.id
     where (source.from_database_id = $1 and link.from_page_id = any($3::text[]))
       or (source.to_database_id = $1 and source.from_database_id <> $1 and link.to_page_id = any($3::text[]))`,
    [from, storedJson(copies), ids],
  );
  if (links.length === 0) return;
  const copied = links.map(({ owner, target, ...link }) => ({
    ...link,
    from_page_id: copyId(owner, link.from_page_id),
    to_page_id: target ? copyId(target, link.to_page_id) : link.to_page_id,
  }));
  await sql.query(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id, created_time)
     select link.* from jsonb_to_recordset($1::jsonb)
       as link (relation_id text, from_page_id text, to_page_id text, created_time timestamptz)
     join talvo_mindra.blocks source on source.id = from_page_id
     join talvo_mindra.blocks target on target.id = to_page_id
     order by link.created_time
     on conflict (relation_id, from_page_id, to_page_id) do nothing`,
    [storedJson(copied)],
  );
}
