/*
 * Turns one page of an export into a title, optional header details and editor blocks. readPage
 * picks the path by file type: HTML is parsed into a tree and its header is read apart from its
 * body, while Markdown has its title and row values split off and is repaired before conversion.
 * Both paths resolve addresses through the same PageLinks. Pages of databases and views yield no
 * blocks, only a title and descriptive details.
 */
import { tableBlocks, textBlock } from '../../../src/shared/blockBuilders';
import { markdownToBlocks } from '../../../src/shared/markdownBlocks';
import type { EditorBlock, PageCover, RichTextSpan } from '../../../src/shared/records';
import type { OutlineItem } from './archive/outline';
import { attribute, childElements, type Element, find, matches, parsePage, textOf } from './html/dom';
import { readBlocks } from './html/htmlBlocks';
import { readRowProperties, textBesideTables } from './html/htmlTables';
import { type RowColumns, splitMarkdownPage } from './markdownPage';
import { isHtml, readText } from './pageFiles';
import type { PageLinks } from './pageLinks';
import { repairMarkdown } from './repairMarkdown';

/**
 * Markdown pages leave icon and cover unset. From HTML, null means that no picture could be
 * resolved.
 */
export interface ReadPage {
  title: string;
  description?: string;
  icon?: string | null;
  cover?: PageCover | null;
  blocks: EditorBlock[];
}

function readCover(image: Element | undefined, links: PageLinks): PageCover | null {
  const value = image && links.picture(attribute(image, 'src'));
  // Only the vertical place is read from the style: "object-position:center 30%" gives 30, and
  // without a match it is 50, the middle.
  const height = /object-position:center ([\d.]+)%/.exec(attribute(image, 'style'))?.[1];
  return value ? { type: 'image', value, position_x: 50, position_y: Number(height ?? 50), zoom: 100 } : null;
}

/** The values of a row that was exported without its database. */
function readLoneValues(page: Element | undefined, { folder }: OutlineItem, links: PageLinks): EditorBlock[] {
  // Each value becomes a two-cell table row, name then text. Links must come in the order of their
  // words: "see A, B" with links A and B gives "see ", A, ", ", B and an empty rest. A link
  // without words shows its file's name and uses up no text.
  const rows = [...readRowProperties(page, folder).cells].map(([name, cell]) => {
    const spans: RichTextSpan[] = [];
    let rest = cell.text;
    for (const { href, text } of cell.links ?? []) {
      const at = Math.max(0, rest.indexOf(text));
      spans.push({ text: rest.slice(0, at) }, { ...links.inline(href), text: text || `${links.nameOf(href)} ` });
      rest = rest.slice(at + text.length);
    }
    return [[{ text: name }], [...spans, { text: rest }]];
  });
  return rows.length > 0 ? tableBlocks(rows, false) : [];
}

const HEADER_PARTS = ['.page-cover-image', '.page-header-icon', '.page-title', '.page-description', 'table.properties'];

/** All but the header's known parts: comments stand above and below the text. */
function readBody(page: Element | undefined, header: Element | undefined, links: PageLinks): EditorBlock[] {
  // A part also counts as known when it merely wraps one, so the wrapper is dropped with
  // everything in it.
  const isKnown = (part: Element) => HEADER_PARTS.some((selector) => matches(part, selector) || find(part, selector));
  // This changes the parsed tree itself, so whatever is wanted from the header has to be found
  // before.
  if (header) header.childNodes = childElements(header).filter((part) => !isKnown(part));
  return readBlocks(find(page, 'body')?.childNodes ?? [], links);
}

function readHtmlPage(
  html: string,
  item: OutlineItem,
  links: PageLinks,
  { isView, rowColumns }: ReadOptions,
): ReadPage {
  const page = parsePage(html);
  const header = find(page, 'header');
  const icon = find(header, '.page-header-icon');
  const iconImage = find(icon, 'img');
  const heading = find(header, '.page-title');
  // The order of these properties matters: the cover and any lone values are looked up before
  // readBody strips the header they may stand in.
  return {
    title: heading ? textOf(heading).trim() : item.name,
    description: [textOf(find(header, '.page-description')), isView ? textBesideTables(page) : ''].join('\n').trim(),
    icon: iconImage ? links.picture(attribute(iconImage, 'src')) : textOf(icon).trim(),
    cover: readCover(find(header, 'img.page-cover-image'), links),
    blocks: isView ? [] : [...(rowColumns ? [] : readLoneValues(page, item, links)), ...readBody(page, header, links)],
  };
}

interface ReadOptions {
  /** The page of a database or a view has its table for a body, which is read elsewhere. */
  isView: boolean;
  /**
   * Given for a row whose database is known. HTML then leaves out the table of lone values, and
   * Markdown can tell the row's values from its text.
   */
  rowColumns?: RowColumns;
}

/**
 * An item without a page file still gives a page with its name. An error from readText, as for a
 * file that is too large, passes to the caller.
 */
export function readPage(item: OutlineItem, links: PageLinks, { isView, rowColumns }: ReadOptions): ReadPage {
  if (!item.page) return { title: item.name, blocks: [] };
  const text = readText(item.page);
  if (isHtml(item.page)) return readHtmlPage(text, item, links, { isView, rowColumns });
  // The cells that were split off are not used here; splitting keeps them out of the body.
  const { title, body } = splitMarkdownPage(text, item.folder, rowColumns);
  if (isView) return { title: title ?? item.name, description: body.trim(), blocks: [] };
  return {
    title: title ?? item.name,
    blocks: body.trim() === '' ? [] : markdownToBlocks(repairMarkdown(body, links.isInArchive), links),
  };
}

/** It keeps its place, so that the pages below it keep theirs. */
export function unreadablePage({ name }: OutlineItem): ReadPage {
  const text = 'This page could not be read from the archive, so its text is missing.';
  return { title: name, blocks: [textBlock('callout', [{ text }], { icon: '⚠️' })] };
}
