/** An export as the records that it becomes, parents before what they hold. */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { newBlock, textBlock } from '../../../src/shared/blockBuilders';
import { buildPagePath } from '../../../src/shared/pagePaths';
import type { EditorBlock, JsonRecord } from '../../../src/shared/records';
import { UNTITLED } from '../../../src/shared/titles';
import { compareNames, type OutlineItem } from './archive/outline';
import { titleKey } from './archive/titleKey';
import { ArchiveError } from './archive/zip';
import { type Attachment, Attachments } from './attachments';
import { type BuiltRow, buildDatabase, findTwoWayPairs, type PendingRelation } from './databases/buildDatabase';
import type { ExportPlan } from './databases/findDatabases';
import { readTable } from './databases/readTable';
import { readImageRatio } from './imageRatio';
import { type ImportSettings, storageFolder } from './importSettings';
import type { RowColumns } from './markdownPage';
import { attachmentBlock, type LinkTargets, linkedPage, linksOfPage } from './pageLinks';
import { type ReadPage, readPage, unreadablePage } from './readPage';
import type { NewBlock, Piece } from './slices';
import type { Staging } from './staging';

interface Conversion extends LinkTargets {
  settings: ImportSettings;
  /**
   * Filled by convertDatabase and read by convertRelations after the last page, when the rows on
   * both sides have been yielded.
   */
  relations: PendingRelation[];
  staging: Staging;
}

const POSITION_STEP = 1024;
/** The sidebar starts with the pages of the lowest positions, which should be those at the top. */
const FIRST_CHILD_POSITION = 2 ** 20;

/** The same in every run of one import, and another in the next import of the same archive. */
function derivedId({ importId, idPrefix }: ImportSettings, exportId: string): string {
  // Only the import and the export's id go into the hash, so a page can be linked to before its
  // own record is built.
  const hex = createHash('sha256').update(`${importId}:${exportId}`).digest('hex');
  if (idPrefix) return `${idPrefix}8${hex.slice(0, 3)}-${hex.slice(3, 15)}`;
  // The fixed 4 and 8 give it the form of a random UUID. Its 36 characters matter: convertChildren
  // finds links in a text by that length.
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}

async function unpack({ entry, name, path, mimeType }: Attachment, staged: string, staging: Staging) {
  const file = join(staging.folder, staged);
  try {
    await entry.saveAs(file);
    const aspectRatio = mimeType.startsWith('image/') ? await readImageRatio(file, entry.size) : undefined;
    return { staged, path, mimeType, size: entry.size, aspectRatio };
  } catch (error) {
    // An error with a syscall comes from the system, such as a full disk, and stops the import.
    // Other errors are put down to this one file, which is reported and left out.
    if (error instanceof Error && 'syscall' in error) throw error;
    staging.report(`The file "${name}" is damaged.`);
    return null;
  }
}

async function* convertFiles({ attachments, staging }: Conversion): AsyncGenerator<Piece> {
  // Counts damaged files too, so the name of a staged file does not depend on how the ones before
  // it fared.
  let count = 0;
  for (const [archivePath, attachment] of attachments.all) {
    const staged = `file-${count++}`;
    const record = staging.isRepeating
      ? staging.stagedFile(attachment.path)
      : await unpack(attachment, staged, staging);
    // This is the object that Attachments.find returns later, so the ratio has to be set before
    // pages are built. Deleting a damaged file keeps links and the page of unlinked files from
    // naming it. A Map allows that for the current entry of its own loop.
    attachment.aspectRatio = record?.aspectRatio;
    if (record) yield { kind: 'files', record };
    else attachments.all.delete(archivePath);
  }
}

/**
 * Gives null for whatever goes wrong and reports nothing, so that a caller can read a page a
 * second time without reporting it twice.
 */
function readOrNull(item: OutlineItem, conversion: Conversion, rowColumns?: RowColumns): ReadPage | null {
  try {
    const isView = conversion.plan.databaseOfView.has(item.id);
    const links = linksOfPage(item, conversion);
    const page = readPage(item, links, { isView, rowColumns });
    return { ...page, blocks: [...page.blocks, ...links.filesOfText()] };
  } catch {
    return null;
  }
}

function reported(item: OutlineItem, page: ReadPage | null, staging: Staging): ReadPage {
  // An unreadable page still gets a record, because its children need a parent. A page made for an
  // item without a file of its own is not counted as read.
  if (!page) staging.report(`The page "${item.name}" could not be read.`);
  else if (item.page) staging.countPage();
  return page ?? unreadablePage(item);
}

/**
 * Absent values leave no key at all, so spreading the result over a row's properties adds nothing
 * empty.
 */
const pageLook = ({ icon, cover }: ReadPage): JsonRecord => ({ ...(icon && { icon }), ...(cover && { cover }) });

/**
 * Only databases have a property for the description. For pages and rows it becomes the first
 * paragraph.
 */
const bodyOf = ({ description, blocks }: ReadPage): EditorBlock[] =>
  description ? [textBlock('paragraph', [{ text: description }]), ...blocks] : blocks;

type Place = Pick<NewBlock, 'parent_id' | 'position'>;

/** Top pages say where they came from. */
function originOf({ parent_id }: Place, { importId, fileName }: ImportSettings): JsonRecord {
  if (parent_id) return {};
  const importedAt = new Date().toISOString();
  return { metadata: { imported: true, importFormat: 'notion', importedAt, originalFileName: fileName, importId } };
}

/** In the order in which their parent's text links to them; the others follow by name. */
function* convertChildren(parentId: string | null, content: string, conversion: Conversion): Generator<Piece> {
  const { plan, idOf, settings } = conversion;
  // Rows are left out here, because convertDatabase yields them together with their cells.
  const children = (plan.childrenOf.get(parentId) ?? []).filter(({ id }) => !plan.databaseOfRow.has(id));
  if (children.length === 0) return;
  // The text holds ids made by idOf, and the Set keeps the place of the first mention. If it names
  // B and then A, the children A, B and C get the ranks 1, 0 and 2 and come out as B, A, C.
  const mentioned = [...new Set(content.match(/[0-9a-f-]{36}/g))];
  const ranks = new Map(mentioned.map((id, rank) => [id, rank]));
  const ranked = children
    .map((item) => ({ item, rank: ranks.get(idOf(item.id)) ?? mentioned.length }))
    .sort((a, b) => a.rank - b.rank || compareNames(a.item, b.item));
  // Top pages go directly before what is there already: three of them start at firstPosition -
  // 3072 and end at firstPosition - 1024. Children of a page or database count upwards from a
  // fixed start.
  const first = parentId ? FIRST_CHILD_POSITION : settings.firstPosition - children.length * POSITION_STEP;
  for (const [index, { item }] of ranked.entries()) {
    const place = { parent_id: parentId && idOf(parentId), position: first + index * POSITION_STEP };
    yield* plan.databases.has(item.id)
      ? convertDatabase(item, place, conversion)
      : convertPage(item, place, conversion);
  }
}

function buildPage(item: OutlineItem, place: Place, conversion: Conversion): NewBlock {
  const { plan, idOf, settings } = conversion;
  const page = reported(item, readOrNull(item, conversion), conversion.staging);
  const shownDatabase = plan.databaseOfView.get(item.id);
  if (shownDatabase) {
    // The database may not have been yielded yet, but its id can be derived at any time. It also
    // stands in the content now, where convertChildren can rank the database by it.
    page.blocks.push(newBlock('database_embed', { database_id: idOf(shownDatabase) }));
    // A view's page repeats the description that its database shows anyway.
    const database = plan.items.get(shownDatabase);
    // Read only for comparison and not passed to reported, since convertDatabase does that for the
    // same database.
    const own = database && readOrNull(database, conversion);
    if (page.description === own?.description) page.description = '';
    // Its heading can be that of the database too; then only its file has the view's own name.
    if (page.title === own?.title && titleKey(item.name) !== titleKey(page.title)) page.title = item.name || page.title;
  }
  const content = JSON.stringify(bodyOf(page));
  const properties = { title: page.title || UNTITLED, ...pageLook(page), ...originOf(place, settings) };
  return { id: idOf(item.id), type: 'page', ...place, properties, content };
}

function* convertPage(item: OutlineItem, place: Place, conversion: Conversion): Generator<Piece> {
  // stagedBlock is not told which block is wanted, so it can go only by the order of the calls.
  // Pages, databases and rows therefore ask once per block, and their order has to be the same in
  // each run.
  const record = conversion.staging.stagedBlock() ?? buildPage(item, place, conversion);
  yield { kind: 'blocks', record };
  // The parent has been yielded by now. Its text decides the order of the children, whether it is
  // staged or new.
  yield* convertChildren(item.id, record.content ?? '', conversion);
}

/** All of a database but its rows' own texts. */
function readDatabase(item: OutlineItem, conversion: Conversion) {
  const { plan, attachments, idOf, settings } = conversion;
  // Collected rather than reported at once, because the report names the database by a title that
  // is known only after its page has been read.
  const problems: string[] = [];
  const table = readTable(plan, item, (problem) => problems.push(problem));
  const built = buildDatabase(item.id, table, {
    idOf,
    databaseOfRow: plan.databaseOfRow,
    zone: zoneNamed(settings.timeZone),
    findPage(href) {
      // buildDatabase also calls this with the bare ids in relation cells, to learn whether they
      // name pages of the export.
      const pageId = linkedPage(plan, href);
      return pageId ? settings.origin + buildPagePath(idOf(pageId)) : null;
    },
    findFile(href, folder) {
      const file = attachments.find(href, folder);
      return file && { name: file.name, url: file.url };
    },
  });
  return { ...built, page: readOrNull(item, conversion), rowColumns: table.rowColumns, problems };
}

function* convertDatabase(item: OutlineItem, place: Place, conversion: Conversion): Generator<Piece> {
  const { plan, idOf, settings, staging } = conversion;
  const id = idOf(item.id);
  // Reports, counts and relations are handled outside this callback, so they do not depend on
  // whether once has to call it.
  const table = staging.once(`table-${id}`, () => readDatabase(item, conversion));
  const page = reported(item, table.page, staging);
  const title = page.title || UNTITLED;
  const { properties, relations, rows, rowColumns } = table;
  for (const problem of table.problems) staging.report(`Database "${title}": ${problem}.`);
  // A table with rows counts as something read even where its database has no readable page, which
  // matters for the check at the end of convertExport.
  if (rows.length > 0) staging.countPage();
  conversion.relations.push(...relations);

  const own = {
    title,
    description: page.description,
    _needsSetup: false,
    ...pageLook(page),
    ...originOf(place, settings),
  };
  const database = { id, type: 'database', ...place, properties: own } as const;
  yield { kind: 'blocks', record: staging.stagedBlock() ?? database };
  // Without a list, the view would add columns for times and authors, which tell only of the import.
  const columns = [...properties, ...relations.map(({ property }) => property)];
  const config = { view_order: 10, visible_properties: columns.map(({ property_id }) => property_id) };
  // The suffix makes this a different id from that of the database, and one that stays the same
  // when the import is repeated.
  yield { kind: 'views', record: { id: idOf(`${item.id}:view`), database_id: id, config } };
  // Relations are missing here on purpose: convertRelations yields their properties once all
  // databases exist.
  for (const record of properties) yield { kind: 'properties', record };
  const convertRow = (row: BuiltRow, index: number): NewBlock => {
    // A row without a page has an id such as "d:2" from buildDatabase, which is normally not among
    // the items. It then keeps its cells and gets an empty body.
    const rowItem = plan.items.get(row.id);
    const rowPage = rowItem && reported(rowItem, readOrNull(rowItem, conversion, rowColumns), staging);
    // The spread comes first, so that it brings the row's times while the export's id is replaced
    // by the one here. The title stays that of the table, as the page adds only its icon and
    // cover.
    return {
      ...row,
      id: idOf(row.id),
      type: 'database_row',
      parent_id: id,
      database_id: id,
      position: FIRST_CHILD_POSITION + index * POSITION_STEP,
      properties: { ...row.properties, ...(rowPage && pageLook(rowPage)) },
      content: JSON.stringify(rowPage ? bodyOf(rowPage) : []),
    };
  };
  for (const [index, row] of rows.entries()) {
    const record = staging.stagedBlock() ?? convertRow(row, index);
    yield { kind: 'blocks', record };
    // What a row holds follows right after it and before the next row, which keeps parents ahead
    // of their children.
    yield* convertChildren(row.id, record.content ?? '', conversion);
  }
  // These are the children that are no rows. There is no text to rank them, so they go by name.
  yield* convertChildren(item.id, '', conversion);
}

function* convertRelations({ relations, idOf }: Conversion): Generator<Piece> {
  for (const { property, targetId, links } of relations) {
    const { database_id = '', property_id } = property;
    // One id for each column, built from the database's id here and the property's, so two
    // relations between the same databases stay apart.
    const id = idOf(`${database_id}:${property_id}`);
    yield { kind: 'properties', record: property };
    const record = { id, from_database_id: database_id, from_property_id: property_id, to_database_id: idOf(targetId) };
    yield { kind: 'relations', record };
    // Cells show the newest link first, so the export's first one is stored last.
    for (const [from, to] of links.toReversed()) {
      // Links carry the export's ids until this point, while the property was given its database's
      // id when it was built.
      yield { kind: 'links', record: { relation_id: id, from_page_id: idOf(from), to_page_id: idOf(to) } };
    }
  }
  // Pairs can be found only among all relations, as the two columns usually belong to different
  // databases. Each pair yields two records, so that either side knows the id and name of the
  // other.
  for (const [one, other] of findTwoWayPairs(relations)) {
    for (const [{ property }, { property: reverse }] of [
      [one, other],
      [other, one],
    ] as const) {
      const { database_id = '', property_id } = property;
      const record = { database_id, property_id, reverse_id: reverse.property_id, reverse_name: reverse.property_name };
      yield { kind: 'sides', record };
    }
  }
}

/** Files that no page shows are somebody's files all the same. */
function* convertUnlinkedFiles({ attachments, idOf, settings }: Conversion): Generator<Piece> {
  // Right only after convertExport has passed all page records to noteShownIn; asked earlier, it
  // would list files that a later page shows.
  const files = attachments.unlinked();
  if (files.length === 0) return;
  // Half a step lands at firstPosition - 512, after the last top page at firstPosition - 1024 and
  // still before the older pages.
  const place = { parent_id: null, position: settings.firstPosition - POSITION_STEP / 2 };
  const properties = { title: 'Other files of the import', ...originOf(place, settings) };
  const content = JSON.stringify(files.map((file) => attachmentBlock(file)));
  yield { kind: 'blocks', record: { id: idOf('unlinked files'), type: 'page', ...place, properties, content } };
}

/** Files and whatever has been converted before are kept in the import's folder. */
export async function* convertExport(
  plan: ExportPlan,
  settings: ImportSettings,
  staging: Staging,
): AsyncGenerator<Piece> {
  const conversion: Conversion = {
    plan,
    settings,
    staging,
    attachments: new Attachments(plan.attachments, storageFolder(settings), settings.origin),
    idOf: (exportId) => derivedId(settings, exportId),
    relations: [],
  };
  // Files come first, because pages need their aspect ratios and must not link to damaged ones.
  yield* convertFiles(conversion);
  for (const piece of convertChildren(null, '', conversion)) {
    // Noted before the record is handed on. Properties are searched as well, since a cell, an icon
    // or a cover can hold a file's address.
    if (piece.kind === 'blocks')
      conversion.attachments.noteShownIn(JSON.stringify(piece.record.properties) + piece.record.content);
    yield piece;
  }
  const { readPages, problemCount } = staging.findings;
  // One readable page is enough to go on. An archive without pages and without problems passes as
  // well.
  if (readPages === 0 && problemCount > 0) {
    throw new ArchiveError('The archive is damaged: none of its pages could be read. Download the export again.');
  }
  yield* convertRelations(conversion);
  yield* convertUnlinkedFiles(conversion);
}
