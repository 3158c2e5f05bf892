import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { getTitleOrFirstPropertyId } from '../../../src/database/engine/layouts/visibility';
import { isRowVisibleToUser, normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import { SYSTEM_PROPERTY_TYPES } from '../../../src/database/engine/rows/rows';
import { buildPrintedTable } from '../../../src/database/engine/transfer/exportTable';
import { normalizeSchemaProperty } from '../../../src/database/engine/values/schema';
import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { type MentionedPage, renameMentions } from '../../../src/shared/mentionNames';
import { mergePageChildrenIntoContent, toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock } from '../../../src/shared/records';
import { extractTitleFromProperty } from '../../../src/shared/titles';
import { type Caller, type Database, preferIndexScans, type Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { checkJsonShape } from '../../http/jsonShape';
import { accountMemory, type Held, memoryOf } from '../../shares/held';
import { Turns } from '../../workers/turns';
import { computeContext } from '../databases/computedRows';
import { PROPERTY_COLUMNS, type StoredProperty } from '../databases/relationProperties';
import { ROW_SLICE, readInSlices } from '../databases/rowSlices';
import { ApiFailure } from '../frame';
import { BLOCK_COLUMNS, SUMMARY_COLUMNS, toPage } from '../pages/blockRecords';

/** A page with all that is needed to write it. */
export interface ExportedPages {
  root: BlockRecord;
  titleOf(page: BlockRecord): string;
  blocksOf(page: BlockRecord): EditorBlock[];
  /** Pages, databases and rows directly below a page. */
  pagesBelow(page: BlockRecord): BlockRecord[];
  databaseOf(id: string): BlockRecord | undefined;
  schemaOf(databaseId: string): SchemaProperty[];
  rowsOf(databaseId: string): DatabaseRow[];
  /** A row with the names of its authors in place of their ids. An id without a name stays whole. */
  withAuthors<Row extends DatabaseRow>(row: Row): Row;
  /** A database for a document: the properties' names, then one line for each of the rows with these ids. */
  tableOf(databaseId: string): { lines: string[][]; rowIds: string[]; titleColumn: number };
  /** The reader's calendar, in which a document shows its dates. */
  time: TimeContext;
}

/** A document leaves out the times and author ids that every database gets by itself. A CSV file keeps them. */
export const isPrinted = ({ property_id }: SchemaProperty) => !SYSTEM_PROPERTY_TYPES.has(property_id);

/** All texts of an export are in memory together. */
const MAX_TEXT_BYTES = 128 * MEGABYTE;

type StoredBlock = BlockRecord & { created_at: string };

/** What is exported: a page, and its subpages too when asked. */
export interface ExportRequest {
  id: string;
  withSubpages: boolean;
  /** Only the page itself: `readTable` reads its rows. */
  isTable: boolean;
  time: TimeContext;
}

type Tree = { id: string; bytes: number | null }[];

const tooLong = () =>
  new ApiFailure(413, 'These pages are too long for one export. Export the subpages one by one.', 'too_large');

/** The ids of an export's blocks, in the order that they have below their parents, and the lengths of the texts. */
const findTree = (database: Database, caller: Caller, { id, withSubpages }: ExportRequest): Promise<Tree> =>
  database.asUser(caller, (sql) =>
    sql.query<{ id: string; bytes: number | null }>(
      `with recursive tree as (
         select id, type, position, created_at from talvo_mindra.blocks where id = $1
         union
         select child.id, child.type, child.position, child.created_at
         from talvo_mindra.blocks child join tree on child.parent_id = tree.id
         where not child.in_trash and not child.archived
           and coalesce(child.properties #>> '{metadata,is_template}', '') <> 'true'
           and ($2 or tree.id = $1 or tree.type not in ('page', 'database_row'))
       )
       select id, (
         select octet_length(content) from talvo_mindra.blocks where id = tree.id and ($2 or id = $1)
       ) as bytes
       from tree order by position nulls last, created_at, id`,
      [id, withSubpages],
    ),
  );

/** Only pages that are written have their text. */
async function readTree(
  database: Database,
  caller: Caller,
  tree: Tree,
  { id, withSubpages }: ExportRequest,
  memory: Held,
): Promise<StoredBlock[]> {
  const blocks = new Map<string, StoredBlock>();
  const read = async (sql: Sql, ids: string[]) => {
    await preferIndexScans(sql);
    return sql.query<StoredBlock>(
      `select ${BLOCK_COLUMNS}, case when $2 or id = $3 then content end as content
       from talvo_mindra.blocks where id = any($1::text[])`,
      [ids, withSubpages, id],
    );
  };
  await readInSlices(
    tree.map((block) => block.id),
    { database, caller },
    read,
    (found) => {
      // There is room for the texts already.
      if (!memory.grow(memoryOf(found.map((block) => ({ ...block, content: null }))))) throw tooLong();
      for (const block of found) blocks.set(block.id, block);
    },
  );
  return tree.flatMap((block) => blocks.get(block.id) ?? []);
}

/** The pages that each of these pages mentions, by their ids. A page that the caller may not read is not among them. */
async function readMentionedPages(database: Database, caller: Caller, pageIds: readonly string[]) {
  const mentions = await database.asUser(caller, (sql) =>
    sql.query<{ source_page_id: string; target_id: string; title: unknown; known: string[] }>(
      `select source_page_id, target_id, target.properties -> 'title' as title, known
       from (
         select source_page_id, target_id, array_agg(distinct display_text) as known
         from talvo_mindra.mentions
         where source_page_id = any($1::text[]) and display_text <> ''
         group by source_page_id, target_id
       ) mention join talvo_mindra.blocks target on target.id = target_id`,
      [pageIds],
    ),
  );
  const mentioned = new Map<string, Map<string, MentionedPage>>();
  for (const { source_page_id, target_id, title, known } of mentions) {
    const pages = mentioned.get(source_page_id) ?? new Map<string, MentionedPage>();
    mentioned.set(source_page_id, pages.set(target_id, { name: extractTitleFromProperty(title), known }));
  }
  return mentioned;
}

/** The titles of pages by their ids, as the app shows them. A page that the caller may not read is not among them. */
export async function readTitles(database: Database, caller: Caller, ids: readonly string[]) {
  if (ids.length === 0) return new Map<string, string>();
  const pages = await database.asUser(caller, (sql) =>
    sql.query<BlockRecord>(`select ${SUMMARY_COLUMNS} from talvo_mindra.blocks where id = any($1::text[])`, [ids]),
  );
  return new Map(pages.map((page) => [page.id, toListedPage(page).title]));
}

/** Reads a page, the databases in it with their rows and, when asked, everything below, once there is room in memory. */
export async function withExportedPages<Result>(
  database: Database,
  caller: Caller,
  request: ExportRequest,
  work: (pages: ExportedPages) => Promise<Result>,
): Promise<Result> {
  const all = await findTree(database, caller, request);
  const tree = request.isTable ? all.filter(({ id }) => id === request.id) : all;
  const textBytes = tree.reduce((sum, { bytes }) => sum + (bytes ?? 0), 0);
  if (textBytes > MAX_TEXT_BYTES) throw tooLong();
  const memory = await accountMemory.holdSoon(caller.userId, textBytes);
  try {
    const blocks = await readTree(database, caller, tree, request, memory);
    return await work(await describePages(database, caller, blocks, request));
  } finally {
    memory.release();
  }
}

/** A database with some of its rows at a time, in their order: there can be more than have room in memory. */
export async function* readTable(
  database: Database,
  caller: Caller,
  request: ExportRequest,
): AsyncGenerator<ExportedPages> {
  const tree = await findTree(database, caller, request);
  const root = tree.filter(({ id }) => id === request.id);
  const below = tree.filter(({ id }) => id !== request.id);
  for (const slice of chunksOf(below, ROW_SLICE)) {
    const memory = await accountMemory.holdSoon(caller.userId, 0);
    try {
      const blocks = await readTree(database, caller, root.concat(slice), request, memory);
      yield await describePages(database, caller, blocks, request);
    } finally {
      memory.release();
    }
  }
}

async function describePages(
  database: Database,
  caller: Caller,
  blocks: StoredBlock[],
  { id, withSubpages, time }: ExportRequest,
): Promise<ExportedPages> {
  const byId = new Map(blocks.map((block) => [block.id, block]));
  const root = byId.get(id);
  if (!root) throw new ApiFailure(404, 'This page does not exist, or you have no access to it.', 'not_found');
  const below = new Map<string | null, BlockRecord[]>();
  for (const block of blocks) {
    const siblings = below.get(block.parent_id);
    if (siblings) siblings.push(block);
    else below.set(block.parent_id, [block]);
  }

  const databases = blocks.filter((block) => block.type === 'database').map((block) => block.id);
  const described = root.database_id ? [...databases, root.database_id] : databases;
  const properties = await database.asUser(caller, (sql) =>
    sql.query<StoredProperty>(
      `select ${PROPERTY_COLUMNS} from talvo_mindra.database_schemas where database_id = any($1::text[])
     order by property_position, property_id`,
      [described],
    ),
  );

  const isPage = ({ type }: BlockRecord) => ['page', 'database', 'database_row'].includes(type);
  const written = withSubpages ? blocks.filter(isPage).map((block) => block.id) : [id];
  const mentioned = await readMentionedPages(database, caller, written);
  const schemaOf = (databaseId: string) =>
    properties.filter((entry) => entry.database_id === databaseId).map((entry) => normalizeSchemaProperty(entry));
  const ownName = await Turns.run(caller.userId, async (turns) => {
    const context = computeContext(database, caller, turns, time);
    for (const databaseId of described) {
      const rows = blocks.filter((block) => block.type === 'database_row' && block.database_id === databaseId);
      const schema = schemaOf(databaseId);
      for (const { id, computed } of await withComputedValues(rows, schema, schema, context)) {
        Object.assign(byId.get(id) ?? {}, { computed });
      }
    }
    return (await context.source.userNames?.())?.(caller.userId);
  });
  const authorOf = <Id>(id: Id) => (id === caller.userId && ownName ? ownName : id);
  const withAuthors = <Row extends DatabaseRow>(row: Row): Row => ({
    ...row,
    created_by: authorOf(row.created_by),
    last_edited_by: authorOf(row.last_edited_by),
  });
  const rowsOf = (databaseId: string): DatabaseRow[] => {
    const config = accessOf(byId.get(databaseId), schemaOf(databaseId));
    // A database that is closed for exports stays closed inside an exported page.
    if (!config.can_export) return [];
    return (below.get(databaseId) ?? [])
      .filter((row) => row.type === 'database_row' && isRowVisibleToUser({ row, userId: caller.userId, config }))
      .map(withAuthors);
  };
  return {
    root,
    titleOf: (page) => toPage(page).title,
    blocksOf: (page) => {
      if (typeof page.content === 'string') checkJsonShape(page.content);
      const children = (below.get(page.id) ?? []).filter((block) => !isPage(block) || block.type === 'database');
      children.sort((one, other) => one.created_at.localeCompare(other.created_at));
      const { content } = mergePageChildrenIntoContent(toPage(page), children);
      const text = normalizeBlockContent(content, { recoverImages: false });
      const pages = mentioned.get(page.id);
      return pages ? text.map((block) => renameMentions(block, pages)) : text;
    },
    pagesBelow: (page) =>
      (page.type === 'database' ? rowsOf(page.id) : (below.get(page.id) ?? []))
        .flatMap((entry) => byId.get(entry.id) ?? [])
        .filter(isPage),
    databaseOf: (databaseId) => (databases.includes(databaseId) ? byId.get(databaseId) : undefined),
    schemaOf,
    rowsOf,
    withAuthors,
    tableOf: (databaseId) => {
      const rows = rowsOf(databaseId);
      const schema = schemaOf(databaseId).filter(isPrinted);
      const titleId = getTitleOrFirstPropertyId(schema);
      return {
        lines: buildPrintedTable(rows, schema, time),
        rowIds: rows.map((row) => row.id),
        titleColumn: schema.findIndex((property) => property.property_id === titleId),
      };
    },
    time,
  };
}

export function accessOf(database: BlockRecord | undefined, schema: SchemaProperty[]) {
  const { metadata, database_access } = asRecord(database?.properties);
  return normalizeDatabaseAccessConfig(asRecord(metadata).database_access ?? database_access, schema);
}
