import { normalizeBlockType } from '../../../src/shared/blockContent';
import { countListItems, isTextSpan } from '../../../src/shared/blocks/blocks';
import { isBlockType } from '../../../src/shared/blocks/blockTypes';
import { codeMarkupToText, toggleMarkupToText } from '../../../src/shared/codeText';
import {
  type ColorTheme,
  getReadableTextColor,
  isColorableBlock,
  readBlockAppearance,
  readPageAppearance,
  resolveColorTokenHex,
} from '../../../src/shared/contentColors';
import { getCoverInfo, normalizeHexColor } from '../../../src/shared/coverRules';
import { asRecord, isPlainRecord, nonEmptyText } from '../../../src/shared/json';
import { getPageIconDisplay } from '../../../src/shared/pageIcons';
import type { EditorBlock, JsonRecord, PageRecord, RichTextSpan } from '../../../src/shared/records';
import { linkifyRichText } from '../../../src/shared/textLinks';
import { runsToText } from '../../../src/shared/textRuns';
import { extractTitleFromProperty, UNTITLED } from '../../../src/shared/titles';

export type Run = Omit<RichTextSpan, 'textColor' | 'page_id'> & { color?: string };

/** The colors of a text and of what it stands on, as `#RRGGBB`. */
export interface Look {
  color: string;
  background?: string;
}

/**
 * A page's content as a list of parts, independent of how blocks store it. Each export format renders these. What belongs
 * to an item or a toggle follows it with a greater `depth`.
 */
export type Part = { depth?: number } & (
  | { kind: 'heading'; level: 1 | 2 | 3; runs: Run[]; look?: Look }
  | { kind: 'text'; runs: Run[]; look?: Look }
  | {
      kind: 'item';
      marker: 'bullet' | 'number' | 'done' | 'open' | 'toggle';
      number: number;
      depth: number;
      runs: Run[];
      look?: Look;
    }
  | { kind: 'quote'; runs: Run[]; look?: Look }
  | { kind: 'code'; language: string; text: string }
  | { kind: 'divider' }
  | { kind: 'image'; address: string; caption: string; width?: number }
  | { kind: 'table'; rows: string[][]; links?: RowLinks }
);

/** Where the names of a database's rows lead: an address for each line below the header. */
export interface RowLinks {
  column: number;
  addresses: string[];
}

/** What stands above a page's content. A cover's place and zoom are in percent. */
export interface PageHead {
  title: string;
  /** The colors of the whole page. */
  look?: Look;
  icon?: { kind: 'emoji'; text: string } | { kind: 'image'; address: string };
  cover?: { kind: 'color'; color: string } | { kind: 'image'; address: string; x: number; y: number; zoom: number };
}

export interface Links {
  /** The palette that can be read on the page's background. */
  theme: ColorTheme;
  /** The address of a page; of one that is exported along, its file. */
  page(id: string): string;
  /** The current title of a page or database that a block leads to; none if the reader has no access to it. */
  titleOf(id: string): string | undefined;
  /** The address under which the reader of the export finds a file. */
  file(address: string): string;
  /** The name and the rows of a database that stands inside the page. */
  database(id: string): { name: string; table: Part } | null;
}

const SAFE_ADDRESS = /^(https?:|mailto:|tel:)/i;

function toRun(span: RichTextSpan, links: Links): Run {
  const { text, bold, italic, underline, strikethrough, code, href, page_id, textColor } = span;
  const address = page_id ? links.page(page_id) : href && SAFE_ADDRESS.test(href) ? href : undefined;
  const color = resolveColorTokenHex(textColor, 'text', links.theme);
  const marks = { bold, italic, underline, strikethrough, code };
  return { text, ...marks, ...(address && { href: address }), ...(color && { color }) };
}

/** A text without a color of its own takes one that can be read on its background. */
function toLook(color: string | null, background: string | null): Look | undefined {
  const shown = color ?? getReadableTextColor(background)?.color;
  return shown ? { color: shown, ...(background && { background }) } : undefined;
}

function lookOfBlock(block: EditorBlock, theme: ColorTheme): Look | undefined {
  if (!isColorableBlock(block)) return undefined;
  const { textColor, backgroundColor } = readBlockAppearance(block);
  return toLook(
    resolveColorTokenHex(textColor, 'text', theme),
    resolveColorTokenHex(backgroundColor, 'background', theme),
  );
}

export function lookOfPage(page: PageRecord): Look | undefined {
  const { pageBackground } = readPageAppearance(asRecord(page.properties).appearance);
  return toLook(null, resolveColorTokenHex(pageBackground, 'background', 'light'));
}

/** Nothing that could run as a script counts, nor half an address like "https://". */
const isFileAddress = (address: string) =>
  /^(https?:|data:image\/|\/(?!\/))/i.test(address) && URL.canParse(address, 'http://workspace.invalid');

function fileAddress(block: EditorBlock, properties: JsonRecord): string | null {
  const address = (nonEmptyText(block.url) ?? nonEmptyText(properties.url) ?? '').trim();
  return isFileAddress(address) ? address : null;
}

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

function coverOf(page: PageRecord, links: Links): PageHead['cover'] {
  const { type, value, position_x, position_y, zoom } = getCoverInfo(page);
  if (type !== 'image') {
    const color = normalizeHexColor(value);
    return color ? { kind: 'color', color } : undefined;
  }
  // The app's own covers are not carried along: the export would only point back at this server.
  if (!value || !isFileAddress(value) || value.startsWith('/images/covers/')) return undefined;
  const place = { x: clamp(position_x, 0, 100), y: clamp(position_y, 0, 100), zoom: clamp(zoom, 50, 200) };
  return { kind: 'image', address: links.file(value), ...place };
}

function iconOf(page: PageRecord, links: Links): PageHead['icon'] {
  const icon = getPageIconDisplay(page.icon);
  if (icon && isFileAddress(icon.value)) return { kind: 'image', address: links.file(icon.value) };
  return icon?.type === 'emoji' ? { kind: 'emoji', text: icon.value } : undefined;
}

export function toHead(page: PageRecord, links: Links): PageHead {
  return { title: page.title, look: lookOfPage(page), cover: coverOf(page, links), icon: iconOf(page, links) };
}

const isBlock = (value: unknown): value is EditorBlock => isPlainRecord(value) && typeof value.type === 'string';

/** The database elsewhere that a block shows. */
function linkedDatabaseId({ type, database_id, properties }: EditorBlock): string | null {
  const { _databaseReferenced, database_id: inner } = asRecord(properties);
  const id = nonEmptyText(database_id) ?? nonEmptyText(_databaseReferenced);
  return id ?? (type === 'database_embed' ? nonEmptyText(inner) : null);
}

/** The pages and databases that blocks lead to, at any depth. */
export function linkedPageIds(blocks: readonly unknown[]): string[] {
  return blocks.filter(isBlock).flatMap((block) => {
    const inner = Array.isArray(block.children) ? linkedPageIds(block.children) : [];
    const id = nonEmptyText(asRecord(block.properties).page_id) ?? linkedDatabaseId(block);
    return id ? [id, ...inner] : inner;
  });
}

/** Stored numbers can be anything, and each level is written out. */
const MAX_INDENT = 100;

export function toParts(blocks: readonly unknown[], links: Links, depth = 0): Part[] {
  const parts: Part[] = [];
  const count = countListItems();
  for (const block of blocks.filter(isBlock)) {
    const normalized = { ...block, type: normalizeBlockType(block.type) };
    const look = lookOfBlock(normalized, links.theme);
    // What a block holds stands on its color, unless it has one itself.
    const own = partsOf(normalized, links, depth).map((part) => (look && 'runs' in part ? { look, ...part } : part));
    const number = count(normalized);
    const [first] = own;
    if (first?.kind === 'item' && number > 0) first.number = number;
    for (const part of own) parts.push(depth > 0 ? { depth, ...part } : part);
  }
  return startListsAt(depth, parts);
}

/** A list that follows something else begins at its depth: indented further, Markdown would read it as code. */
function startListsAt(start: number, parts: Part[]): Part[] {
  let added = 0;
  let isInList = false;
  return parts.map((part) => {
    const { depth = 0 } = part;
    if (part.kind === 'item') added = isInList ? Math.min(added, depth - start) : depth - start;
    isInList = part.kind === 'item' || depth > start;
    return isInList && added > 0 ? { ...part, depth: depth - added } : part;
  });
}

function partsOf(block: EditorBlock, links: Links, depth: number): Part[] {
  const properties = asRecord(block.properties);
  const children: readonly unknown[] = Array.isArray(block.children) ? block.children : [];
  const spans = children.filter(isTextSpan).flatMap((span) => linkifyRichText([span]));
  const runs = spans.map((span) => toRun(span, links));
  const plainText = runs.map((run) => run.text).join('');
  const inner = () => toParts(children, links, depth);

  const item = (marker: 'bullet' | 'number' | 'done' | 'open'): Part[] => {
    const indent = Math.min(MAX_INDENT, depth + Math.max(0, Number(properties.indent) || 0));
    return [{ kind: 'item', marker, number: 1, depth: indent, runs }, ...toParts(children, links, indent + 1)];
  };

  const { type } = block;
  // Of a type that this version does not know, the words are kept.
  if (!isBlockType(type) || type === 'paragraph') {
    return [...(runs.length > 0 ? [{ kind: 'text' as const, runs }] : []), ...inner()];
  }
  switch (type) {
    case 'bulleted-list':
      return item('bullet');
    case 'numbered-list':
      return item('number');
    case 'to_do':
      return item(properties.checked === true ? 'done' : 'open');
    case 'heading-1':
    case 'heading-2':
    case 'heading-3': {
      const level = type === 'heading-1' ? 1 : type === 'heading-2' ? 2 : 3;
      return [{ kind: 'heading', level, runs }];
    }
    case 'quote':
      return [{ kind: 'quote', runs }, ...inner()];
    case 'callout': {
      const icon = nonEmptyText(properties.icon) ?? nonEmptyText(block.emoji);
      const images = toParts(Array.isArray(properties.media) ? properties.media : [], links);
      return [{ kind: 'quote', runs: icon ? [{ text: `${icon} ` }, ...runs] : runs }, ...images, ...inner()];
    }
    case 'toggle': {
      const body = toggleMarkupToText(nonEmptyText(block.content) ?? '');
      const summary = runs.length > 0 ? runs : [{ text: nonEmptyText(block.summary) ?? '' }];
      return [
        { kind: 'item', marker: 'toggle', number: 0, depth, runs: summary },
        ...(body ? [{ kind: 'text' as const, depth: depth + 1, runs: [{ text: body }] }] : []),
        ...toParts(children, links, depth + 1),
      ];
    }
    case 'code':
      return [{ kind: 'code', language: nonEmptyText(block.language) ?? '', text: codeMarkupToText(plainText) }];
    case 'divider':
      return [{ kind: 'divider' }];
    case 'table':
      return [{ kind: 'table', rows: tableRows(block) }];
    case 'image': {
      const address = fileAddress(block, properties);
      const width = typeof block.width === 'number' && block.width >= 1 ? Math.round(block.width) : undefined;
      return address ? [{ kind: 'image', address: links.file(address), caption: plainText, width }] : [];
    }
    case 'file':
    case 'audio':
    case 'video':
    case 'embed':
      return fileParts(block, properties, links);
    case 'page_link':
    case 'bookmark':
    case 'link_preview': {
      const stored = extractTitleFromProperty(properties.title);
      const page = nonEmptyText(properties.page_id);
      if (page) return [{ kind: 'text', runs: [{ text: links.titleOf(page) ?? stored, href: links.page(page) }] }];
      const url = nonEmptyText(properties.url) ?? nonEmptyText(block.url);
      const text = stored === UNTITLED ? url : stored;
      // A link without a target is only an invitation to choose one.
      if (!text) return [];
      return [{ kind: 'text', runs: [url && SAFE_ADDRESS.test(url) ? { text, href: url } : { text }] }];
    }
    case 'database':
    case 'database_embed': {
      const id = linkedDatabaseId(block) ?? block.id;
      const database = links.database(id);
      if (database) {
        return [{ kind: 'heading', level: 3, runs: [{ text: database.name }] }, database.table];
      }
      // A view of a database that lives elsewhere. Its rows belong to that database's own export.
      if (id === block.id) return [];
      return [{ kind: 'text', runs: [{ text: links.titleOf(id) ?? 'Linked database', href: links.page(id) }] }];
    }
    case 'table_of_contents':
      return [];
    case 'column_list':
    case 'column':
    case 'synced_block':
      return inner();
  }
}

function fileParts(block: EditorBlock, properties: JsonRecord, links: Links): Part[] {
  const address = fileAddress(block, properties);
  if (!address) return [];
  const name =
    nonEmptyText(block.name) ?? nonEmptyText(block.fileName) ?? nonEmptyText(properties.sourceName) ?? address;
  const href = links.file(address);
  const caption = runsToText(block.children);
  const description = nonEmptyText(block.description) ?? nonEmptyText(properties.description) ?? caption;
  return [{ kind: 'text', runs: [{ text: name, href }, ...(description ? [{ text: `: ${description}` }] : [])] }];
}

function tableRows(block: EditorBlock): string[][] {
  const rows = (Array.isArray(block.rows) ? block.rows : []).map((row) => (Array.isArray(row) ? row.map(String) : []));
  const headers = Array.isArray(block.headers) ? block.headers.map(String) : [];
  // The first row repeats the headers.
  const repeats = headers.length > 0 && JSON.stringify(rows[0]) === JSON.stringify(headers);
  return headers.length > 0 && !repeats ? [headers, ...rows] : rows;
}
