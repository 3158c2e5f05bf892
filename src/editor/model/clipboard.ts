/*
 * Turns copied blocks into JSON that reads back as blocks, into markup for other programs and into
 * plain text, and reads the JSON back on paste. Markup and text are both built by recursion: a
 * block gives its own words first, then a toggle's body, then the blocks inside it. Both take
 * those words from the same helpers, so a change there shows in both. The JSON alone keeps a block
 * whole, as the other two forms write only what they know how to show. A last function moves an
 * image into a callout without changing the list it was given.
 */
import { getIndent, getNestedBlocks, getTextRuns, getToggleContent, isBlockLike } from '../../shared/blocks/blocks';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { codeMarkupToText } from '../../shared/codeText';
import { normalizeBlockAppearance } from '../../shared/contentColors';
import { escapeHtml } from '../../shared/escape';
import { asRecord, isPlainRecord, nonEmptyText, trimmedText } from '../../shared/json';
import { buildAbsolutePageUrl } from '../../shared/pagePaths';
import type { EditorBlock } from '../../shared/records';
import { linkifyRichText } from '../../shared/textLinks';
import { runsToText } from '../../shared/textRuns';
import { colorTokenKey } from '../colors/colors';
import { numberListItems } from './blockLists';
import { filterBodyMarkup } from './markupFilter';
import { htmlToPlainText, type PastedData } from './pastedText';

export const BLOCK_CLIPBOARD_MIME = 'application/x-talvomindra-blocks';
/** Marks blocks that were copied as a text, which goes on where it is pasted. Others stay blocks of their own. */
export const TEXT_OF_BLOCKS_MIME = 'application/x-talvomindra-text';
const CLIPBOARD_SOURCE = 'talvomindra.blocks';
/**
 * The reader accepts this number alone, so raising it makes blocks copied earlier read as an empty
 * list.
 */
const CLIPBOARD_VERSION = 1;

/** The drag data type that carries the id of an image block dragged inside its page. */
export const IMAGE_BLOCK_DRAG_TYPE = 'application/x-talvomindra-image-block-id';

export function serializeBlockClipboard(blocks: readonly EditorBlock[]): string {
  return JSON.stringify({ source: CLIPBOARD_SOURCE, version: CLIPBOARD_VERSION, blocks });
}

/**
 * Gives an empty list for anything it does not know: broken JSON, another source or another
 * version. Entries that are no blocks are dropped one by one, and the rest of the list stays.
 */
export function parseBlockClipboardJson(text: string): EditorBlock[] {
  try {
    const payload: unknown = JSON.parse(text);
    if (!isPlainRecord(payload) || payload.source !== CLIPBOARD_SOURCE) return [];
    if (payload.version !== CLIPBOARD_VERSION || !Array.isArray(payload.blocks)) return [];
    return payload.blocks.filter(isBlockLike);
  } catch {
    return [];
  }
}

/**
 * Only the presence of the type counts, so whoever sets it has to store some text there, whatever
 * it is.
 */
export const isTextOfBlocks = (transfer: PastedData): boolean => transfer.getData(TEXT_OF_BLOCKS_MIME) !== '';

export function readBlockClipboard(transfer: PastedData | null | undefined): EditorBlock[] {
  if (!transfer) return [];
  const blocks = parseBlockClipboardJson(transfer.getData(BLOCK_CLIPBOARD_MIME));
  // Browsers put "web " before custom types written through the asynchronous clipboard, so the
  // same data may lie under either name. The plain name wins if it holds at least one block.
  return blocks.length > 0 ? blocks : parseBlockClipboardJson(transfer.getData(`web ${BLOCK_CLIPBOARD_MIME}`));
}

function toSafeClipboardHref(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const text = value.trim();
  // Only these beginnings pass, in upper or lower case. "page/one" or "javascript:x" gives null,
  // and the text then stands without a link.
  return /^(?:https?:|mailto:|tel:|\/|#)/i.test(text) ? text : null;
}

/**
 * Escaping has to come first, or the line break elements would be escaped too and show up as text.
 */
const textToHtml = (text: string) => escapeHtml(text).replaceAll('\n', '<br />');

/**
 * The first row ends up innermost, as each later one wraps what is there. A run that is code and
 * bold becomes strong around code. Any of the names in a row switches its element on.
 */
const MARK_ELEMENTS = [
  [['code'], 'code'],
  [['strikethrough', 'strike'], 'del'],
  [['underline'], 'u'],
  [['italic'], 'em'],
  [['bold'], 'strong'],
] as const;

function richTextSpanToClipboardHtml(span: unknown): string {
  const record = asRecord(span);
  let html = typeof record.text === 'string' ? textToHtml(record.text) : '';
  for (const [marks, element] of MARK_ELEMENTS) {
    if (marks.some((mark) => record[mark])) html = `<${element}>${html}</${element}>`;
  }
  const color = colorTokenKey(record.textColor);
  const colorAttribute = color ? ` data-talvomindra-text-color="${escapeHtml(color)}"` : '';
  // Another program knows no address that begins within the app.
  const pageId = nonEmptyText(record.page_id);
  // A page id wins over a stored address, and the link is built with the origin so that it also
  // works outside the app.
  const href = pageId
    ? buildAbsolutePageUrl(window.location.origin, pageId)
    : toSafeClipboardHref(record.href ?? record.url);
  // A link carries the colour itself, so a coloured link needs no span around it.
  if (href) return `<a href="${escapeHtml(href)}"${colorAttribute}>${html}</a>`;
  return color ? `<span${colorAttribute}>${html}</span>` : html;
}

/**
 * Both spellings count, "heading-2" and "heading_2". Other levels do not match and are written as
 * paragraphs.
 */
const HEADING = /^heading[-_]([123])$/;
const LISTS: Readonly<Record<string, string>> = { 'bulleted-list': 'ul', 'numbered-list': 'ol' };

/** The markup below a toggle's heading, with the line breaks that the page shows. */
function toggleBodyHtml(block: EditorBlock): string {
  const body = block.type === 'toggle' ? filterBodyMarkup(getToggleContent(block)) : '';
  return body && `<div style="white-space: pre-wrap">${body}</div>`;
}

function blocksInside(block: EditorBlock): EditorBlock[] {
  const { media } = asRecord(block.properties);
  // Pictures kept in the properties come before the nested blocks. Entries that are no blocks are
  // left out.
  return [...(Array.isArray(media) ? media.filter(isBlockLike) : []), ...getNestedBlocks(block)];
}

/** A stored table's first row repeats its headers. */
function tableRows({ headers, rows }: EditorBlock): string[][] {
  const stored = Array.isArray(rows) ? rows.filter(Array.isArray) : [];
  // With headers A and B and the stored rows A B and 1 2, the first stored row is cut and the
  // headers take its place, so A B appears once. Without headers the rows stay as they are.
  const shown = Array.isArray(headers) && headers.length > 0 ? [headers, ...stored.slice(1)] : stored;
  return shown.map((row) => row.map((cell: unknown) => String(cell ?? '')));
}

/** The text of a block with all its spaces. */
function writtenText(block: EditorBlock): string {
  const text = runsToText(getTextRuns(block));
  // The last line break of code only shows the empty line before it.
  return block.type === 'code' ? codeMarkupToText(text).replace(/\n$/, '') : text;
}

/** What a block says without those inside it. A link's title does not hide its address, nor a file its description. */
function ownText(block: EditorBlock): string {
  const runs = getTextRuns(block);
  // A block that only holds others says nothing itself; they are written on their own, and its
  // address would otherwise stand above them.
  if (runs.length === 0 && getNestedBlocks(block).length > 0) return '';
  const { url, description } = asRecord(block.properties);
  const address = runs.length === 0 ? (block.url ?? url) : '';
  const texts = [getBlockPlainText({ ...block, children: runs }), address, block.description ?? description];
  // The set drops repeats, so a description that is the same as the address is written once. Empty
  // parts vanish.
  const said = [...new Set(texts.map(trimmedText))].filter(Boolean).join('\n');
  const written = writtenText(block);
  // The parts were trimmed to compare them. If nothing but the text itself is left, it is given
  // back with its outer spaces: "x " stays "x " and does not become "x".
  return said === written.trim() ? written : said;
}

function blockToClipboardHtml(block: EditorBlock): string {
  const text = ownText(block);
  const properties = asRecord(block.properties);
  const url = [block.url, properties.url].find((value) => typeof value === 'string' && value.trim() !== '');
  // An image with an address ends here, so neither its colours nor blocks inside it are written.
  // Without an address it goes on like any other block.
  if (block.type === 'image' && typeof url === 'string') {
    // A caption that merely repeats the address is left out.
    const caption = text !== '' && text !== url ? `<figcaption>${escapeHtml(text)}</figcaption>` : '';
    return `<figure data-talvomindra-block-type="image"><img src="${escapeHtml(url)}" alt="" />${caption}</figure>`;
  }
  const appearance = normalizeBlockAppearance(properties.appearance);
  const attributes = [
    ['block-type', block.type],
    ['text-color', colorTokenKey(appearance.textColor)],
    ['background-color', colorTokenKey(appearance.backgroundColor)],
  ]
    .filter(([, value]) => value)
    .map(([name, value]) => ` data-talvomindra-${name}="${escapeHtml(value ?? '')}"`)
    .join('');
  // This calls back into the list writer, so lists inside a block are opened and closed within its
  // own markup.
  const inside = toggleBodyHtml(block) + blocksToClipboardHtml(blocksInside(block));
  if (block.type === 'divider') return `<hr${attributes} />${inside}`;
  if (block.type === 'table') {
    const rows = tableRows(block).map(
      (row) => `<tr>${row.map((cell) => `<td>${textToHtml(cell)}</td>`).join('')}</tr>`,
    );
    return `<table${attributes}>${rows.join('')}</table>${inside}`;
  }
  const runs = getTextRuns(block);
  // Code is written from its plain text, never from its runs. A block whose runs are all empty
  // falls back to its text too, which may be an address or a description.
  const hasSpans = block.type !== 'code' && runs.some((run) => run.text !== '');
  const box = block.type === 'to_do' ? (properties.checked === true ? '☑ ' : '☐ ') : '';
  const content = box + (hasSpans ? linkifyRichText(runs).map(richTextSpanToClipboardHtml).join('') : textToHtml(text));
  // The list around it closes an item.
  if (LISTS[block.type]) return `<li${attributes}>${content}${inside}`;
  // A block with no words of its own leaves no empty paragraph above its contents. An empty block
  // with nothing inside still gives one, which keeps the blank line.
  if (content === '' && inside !== '') return inside;
  const level = HEADING.exec(block.type)?.[1];
  const element = level ? `h${level}` : block.type === 'code' ? 'pre' : 'p';
  return `<${element}${attributes}>${content}</${element}>${inside}`;
}

/** Markup that other programs read. Indented items stand in a list within the item above them. */
export function blocksToClipboardHtml(blocks: readonly EditorBlock[]): string {
  // The lists that are open at this point, the innermost last. Each of them also has an item still
  // open, because an item is written without its end.
  const open: Array<{ list: string; indent: number }> = [];
  let html = '';
  // The null at the end has no list and so an indent of -1, which closes what is still open. A
  // paragraph between two lists does the same.
  for (const block of [...blocks, null]) {
    const list = block && LISTS[block.type];
    const indent = list ? getIndent(block) : -1;
    let last = open.at(-1);
    // Take a bullet at 0, a bullet at 1 and a number at 0. The second opens a list inside the
    // first item. The third closes that list as 1 > 0, then the outer one as the kind differs, and
    // opens a numbered list.
    while (last && (last.indent > indent || (last.indent === indent && last.list !== list))) {
      html += `</li></${last.list}>`;
      open.pop();
      last = open.at(-1);
    }
    if (list && last?.indent === indent) html += '</li>';
    else if (list) {
      html += `<${list}>`;
      open.push({ list, indent });
    }
    if (block) html += blockToClipboardHtml(block);
  }
  return html;
}

/** Stored numbers can be anything, and each level is written out. */
const MAX_INDENT = 100;

/**
 * Two spaces for each level, at most 200 in one call. Empty lines get none, so no line consists of
 * indentation alone.
 */
const indentLines = (text: string, depth = 1) => text.replace(/^(?=.)/gm, '  '.repeat(Math.min(MAX_INDENT, depth)));

function textMarker({ type, properties }: EditorBlock, number: number | undefined): string {
  if (type === 'to_do') return asRecord(properties).checked === true ? '- [x] ' : '- [ ] ';
  return type === 'bulleted-list' ? '- ' : number ? `${number}. ` : '';
}

function tableText(table: EditorBlock): string {
  // Tabs part the cells and line breaks part the rows, so both become a space within a cell.
  const toLine = (row: string[]) => row.map((cell) => cell.replace(/\s+/g, ' ')).join('\t');
  return tableRows(table).map(toLine).join('\n');
}

/**
 * With marks, items get their bullets, numbers and indentation; without them only the words
 * remain. Each nested list is numbered on its own.
 */
function blockTexts(blocks: readonly EditorBlock[], isMarked: boolean): string[] {
  const numbers = numberListItems(blocks);
  const toText = (block: EditorBlock) => {
    const text = block.type === 'table' ? tableText(block) : ownText(block);
    const inside = [htmlToPlainText(toggleBodyHtml(block)), ...blockTexts(blocksInside(block), isMarked)]
      .filter(Boolean)
      .join('\n');
    if (text === '' || !isMarked) return [text, inside].filter(Boolean).join('\n');
    const own = textMarker(block, numbers.get(block.id)) + text;
    // What is inside moves one level below the mark, then everything moves by the block's own
    // indent. For a bullet A at indent 1 that holds B, the lines are "  - A" and "    B".
    return indentLines(inside ? `${own}\n${indentLines(inside)}` : own, getIndent(block));
  };
  // Without marks a text of spaces is kept, since it may part two words where it is pasted.
  return blocks.map(toText).filter((text) => (isMarked ? text.trim() : text) !== '');
}

export function blocksToClipboardText(blocks: readonly EditorBlock[]): string {
  return blockTexts(blocks, true).join('\n\n');
}

/** Copied blocks as text that goes on within a block, where a list's marks would stand in the middle of a line. */
export function blocksToLines(blocks: readonly EditorBlock[]): string {
  return blockTexts(blocks, false).join('\n');
}

/** An image block leaves the list and becomes the last picture of the callout. */
export function moveImageIntoCallout(blocks: EditorBlock[], imageId: string, calloutId: string): EditorBlock[] {
  // Both blocks are looked for in this list only, not inside others. If one is not found, or the
  // callout already has the picture, the same array comes back, so a caller can tell that nothing
  // moved.
  const image = blocks.find((block) => block.id === imageId && block.type === 'image');
  const callout = blocks.find((block) => block.id === calloutId && block.type === 'callout');
  if (!image || !callout) return blocks;
  const properties = asRecord(callout.properties);
  const media: unknown[] = Array.isArray(properties.media) ? properties.media : [];
  if (media.some((entry) => isBlockLike(entry) && entry.id === imageId)) return blocks;
  return blocks
    .filter((block) => block !== image)
    .map((block) =>
      block === callout ? { ...callout, properties: { ...properties, media: [...media, image] } } : block,
    );
}
