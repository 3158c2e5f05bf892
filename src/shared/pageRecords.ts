import { parseBlockList, serializeBlockContent } from './blockContent';
import { asRecord, isPlainRecord } from './json';
import type { BlockRecord, EditorBlock, JsonRecord, PageCover, PageIcon, PageRecord } from './records';
import { RESERVED_ROW_KEYS } from './records';
import { runText } from './textRuns';
import { extractTitleFromProperty, UNTITLED } from './titles';

/** Property keys that carry settings, files or page text: never a title. */
const NO_TITLE_KEYS = new Set([
  ...RESERVED_ROW_KEYS,
  'audioFilePath',
  'audioFileName',
  'duration',
  'mimeType',
  'isPrivate',
  'recordedAt',
  'transcription',
  'hasTranscription',
  'last_opened_at',
  'editor_page_width',
  'appearance',
]);

/** A chosen option is stored by its id, which tells a reader nothing. */
export const OPTION_ID = /^(?:(?:option|status)_\S+|not-started|planning|in-progress|cancelled|done)$/;

function firstTextAmong(properties: JsonRecord): string {
  for (const [key, value] of Object.entries(properties)) {
    if (NO_TITLE_KEYS.has(key)) continue;
    if (typeof value === 'string' && value.trim() !== '' && !OPTION_ID.test(value)) return value;
    if (Array.isArray(value) && value.length > 0) return (isPlainRecord(value[0]) && runText(value[0])) || UNTITLED;
  }
  return UNTITLED;
}

function resolveTitle(type: string, properties: JsonRecord): string {
  const rowName = type === 'database_row' ? (properties.Name ?? properties.name) : undefined;
  if (rowName) {
    const title = extractTitleFromProperty(rowName);
    if (title !== UNTITLED) return title;
  }
  const title = extractTitleFromProperty(properties.title);
  return title === UNTITLED ? firstTextAmong(properties) : title;
}

function resolveContent({ content: own, properties }: BlockRecord): string {
  const content = own ?? asRecord(properties).content;
  return typeof content === 'string' ? content : serializeBlockContent(content);
}

// Older clients stored icons and covers in other forms: what is there is kept, and whoever draws it looks closer.
function isStoredIcon(value: unknown): value is PageIcon {
  return Boolean(value);
}

function isStoredCover(value: unknown): value is PageCover {
  return Boolean(value);
}

/** A stored row of `blocks`, or what a list gives of it. */
type ListedRow = Omit<BlockRecord, 'created_by' | 'last_edited_by' | 'archived' | 'in_trash'> & Partial<BlockRecord>;

/** A stored row as a listed page: without its text, which is loaded when the page is opened. */
export function toListedPage(row: ListedRow): PageRecord {
  const properties = asRecord(row.properties);
  const storedMetadata = asRecord(properties.metadata);
  const icon = [row.icon, properties.icon, storedMetadata.icon].find(isStoredIcon) ?? null;
  const cover = [asRecord(row).cover, properties.cover, storedMetadata.cover].find(isStoredCover) ?? null;
  const { title: _title, content: _content, icon: _icon, cover: _cover, metadata: _metadata, ...settings } = properties;
  const metadata: JsonRecord = { ...settings, ...storedMetadata };
  if (icon) metadata.icon = icon;
  if (cover) metadata.cover = cover;
  const { created_by, last_edited_by, archived, in_trash } = row;
  return {
    id: row.id,
    type: row.type,
    parent_id: row.parent_id,
    database_id: row.database_id,
    teamspace_id: row.teamspace_id ?? null,
    position: row.position ?? (typeof properties.position === 'number' ? properties.position : 0),
    title: resolveTitle(row.type, properties),
    metadata,
    icon,
    cover,
    properties: { ...properties, icon, cover },
    created_at: row.created_at,
    updated_at: row.updated_at,
    ...('created_by' in row && { created_by, last_edited_by, archived, in_trash }),
  };
}

/** A stored row of `blocks` as the page, database or database row that the client holds. */
export function transformBlockToPage(record: BlockRecord): PageRecord;
export function transformBlockToPage(record: BlockRecord | null | undefined): PageRecord | null;
export function transformBlockToPage(record: BlockRecord | null | undefined): PageRecord | null {
  return record ? { ...toListedPage(record), content: resolveContent(record) } : null;
}

function childRowToBlock(row: BlockRecord): EditorBlock {
  // The row keeps the block's text in `properties.children`; a copy left there would go stale and double the page.
  const { children: storedChildren, ...properties } = asRecord(row.properties);
  const block: EditorBlock = { id: row.id, type: row.type, properties };
  for (const key of ['url', 'width', 'language']) {
    if (properties[key] !== undefined) block[key] = properties[key];
  }
  const own = Array.isArray(row.children) && row.children.length > 0 ? row.children : null;
  const children = own ?? (Array.isArray(storedChildren) ? storedChildren : null);
  if (children) block.children = children;
  return block;
}

function nestedIds(block: unknown): unknown[] {
  const { children } = asRecord(block);
  return Array.isArray(children) ? children.flatMap((child) => [asRecord(child).id, ...nestedIds(child)]) : [];
}

/** Lays a page's child rows over the blocks of its content; rows that the content lacks follow at the end. */
export function mergePageChildrenIntoContent(
  record: PageRecord,
  children: BlockRecord[] | null | undefined,
): PageRecord {
  if (!children || children.length === 0) return record;
  const rows = new Map<unknown, EditorBlock>();
  for (const child of children) {
    if (child.id && child.type !== 'page' && child.type !== 'database_row') rows.set(child.id, childRowToBlock(child));
  }
  const merged = parseBlockList(record.content ?? record.properties?.content).map((block) => {
    const row = isPlainRecord(block) ? rows.get(block.id) : undefined;
    if (!row || !isPlainRecord(block)) return block;
    rows.delete(block.id);
    const { children: _stale, ...properties } = asRecord(block.properties);
    return { ...block, ...row, properties: { ...properties, ...row.properties } };
  });
  // A database inside a column has its place already.
  for (const block of merged) for (const id of nestedIds(block)) rows.delete(id);
  const content = serializeBlockContent([...merged, ...rows.values()], { recoverImages: false });
  return { ...record, content, properties: { ...record.properties, content } };
}

/** The next ancestor on a page's trail: a row's database, otherwise the parent. */
export function getBreadcrumbParentId(page: Partial<PageRecord> | null | undefined): string | null {
  if (!page?.id) return null;
  if (page.type === 'database_row') {
    const databaseId = page.parent_database_id || page.database_id;
    if (databaseId && databaseId !== page.id) return databaseId;
  }
  return page.parent_id && page.parent_id !== page.id ? page.parent_id : null;
}
