/** Blocks in the editor's form, for whoever turns other text into a page. */
import { type BlockType, traitsOf } from './blocks/blockTypes';
import { textToCodeMarkup } from './codeText';
import { generateUuid } from './ids';
import { asRecord } from './json';
import type { EditorBlock, JsonRecord, RichTextSpan } from './records';

export type Marks = Omit<RichTextSpan, 'text'>;

export const isSafeLink = (href: string): boolean => /^(?:https?:\/\/|mailto:|tel:)/i.test(href);

const marksKey = ({ text: _text, ...marks }: RichTextSpan) => JSON.stringify(Object.entries(marks).sort());

/** Neighbors with the same marks joined, without white space at the end; never an empty list. */
export function tidySpans(spans: readonly RichTextSpan[]): RichTextSpan[] {
  const joined: RichTextSpan[] = [];
  for (const span of spans) {
    if (span.text === '') continue;
    const last = joined.at(-1);
    if (last && marksKey(last) === marksKey(span)) last.text += span.text;
    else joined.push({ ...span });
  }
  for (let last = joined.at(-1); last; last = joined.at(-1)) {
    last.text = last.text.trimEnd();
    if (last.text !== '') break;
    joined.pop();
  }
  return joined.length > 0 ? joined : [{ text: '' }];
}

export function spansOf(block: EditorBlock): RichTextSpan[] {
  return (block.children ?? []).filter((child): child is RichTextSpan => typeof child.text === 'string');
}

export const spansText = (spans: readonly RichTextSpan[]): string => spans.map(({ text }) => text).join('');

export function newBlock(type: BlockType, fields: JsonRecord = {}): EditorBlock {
  return { id: generateUuid(), type, ...fields };
}

export function textBlock(type: BlockType, spans: readonly RichTextSpan[], properties: JsonRecord = {}): EditorBlock {
  return newBlock(type, { children: tidySpans(spans), ...(Object.keys(properties).length > 0 && { properties }) });
}

export const headingType = (level: number): BlockType =>
  level === 1 ? 'heading-1' : level === 2 ? 'heading-2' : 'heading-3';

const LANGUAGE_NAMES = new Map(
  Object.entries({
    js: 'javascript',
    ts: 'typescript',
    py: 'python',
    sh: 'bash',
    shell: 'bash',
    'c++': 'cpp',
    'c#': 'csharp',
    yml: 'yaml',
    md: 'markdown',
    plain: 'text',
  }),
);

export function codeBlock(code: string, language: string | null | undefined): EditorBlock {
  const name = language?.toLowerCase() || 'text';
  return newBlock('code', { language: LANGUAGE_NAMES.get(name) ?? name, children: [{ text: textToCodeMarkup(code) }] });
}

/** A table's cells are plain text, so a link's address is written out. */
export function cellText(spans: readonly RichTextSpan[]): string {
  const withAddress = ({ text, href, page_id }: RichTextSpan) =>
    href && !page_id && !href.includes(text.trim()) ? `${text} (${href})` : text;
  return spans.map(withAddress).join('').trim();
}

/** Cells cannot link to pages, so those links stand in a line below the table. */
export function tableBlocks(cells: readonly RichTextSpan[][][], hasHeaders: boolean): EditorBlock[] {
  const rows = cells.map((row) => row.map(cellText));
  const table = newBlock('table', { headers: hasHeaders ? (rows[0] ?? []) : [], rows });
  const links = new Map(cells.flat(2).flatMap((span) => (span.page_id ? [[span.page_id, span] as const] : [])));
  const line = [...links.values()].flatMap((link) => [{ text: ' · ' }, link]).slice(1);
  return line.length > 0 ? [table, textBlock('paragraph', line)] : [table];
}

export function imageBlock(url: string, caption: string, width?: number): EditorBlock {
  return newBlock('image', { url, ...(width && { width }), children: [{ text: caption }] });
}

export const isItem = ({ type }: EditorBlock) => traitsOf(type).item !== undefined;
const isLine = ({ type }: EditorBlock) => traitsOf(type).text === 'line';

export const indentOf = (block: EditorBlock): number => Number(asRecord(block.properties).indent ?? 0);

const indented = (block: EditorBlock): EditorBlock =>
  isItem(block) ? { ...block, properties: { ...asRecord(block.properties), indent: indentOf(block) + 1 } } : block;

/**
 * A list item with what stands below it. Items follow it indented, where they can be dragged. It holds them instead
 * where they would break its list's numbering, or where other blocks are among them, which have no indent. A database
 * stays a block of the page.
 */
export function listItemBlocks(item: EditorBlock, below: readonly EditorBlock[]): EditorBlock[] {
  const holdsThem = item.type === 'numbered-list' || (item.type !== 'to_do' && !below.every(isItem));
  const hasDatabase = below.some(({ type }) => type === 'database');
  return holdsThem && !hasDatabase
    ? [{ ...item, children: [...(item.children ?? []), ...below] }]
    : [item, ...below.map(indented)];
}

export const isNestedBlock = (child: EditorBlock | RichTextSpan): child is EditorBlock => 'type' in child;

/** A line and all that it holds, one after the other. */
function flattenItem(block: EditorBlock): EditorBlock[] {
  if (!isLine(block)) return [block];
  let below = (block.children ?? []).filter(isNestedBlock).flatMap(flattenItem);
  for (let depth = 0; depth <= indentOf(block); depth += 1) below = below.map(indented);
  return [block, ...below];
}

/** The blocks at the start that fit into a block of text, flattened, and the others as they are. */
export function takeLeading(blocks: readonly EditorBlock[], fits: (block: EditorBlock) => boolean) {
  const firstOther = blocks.findIndex((block) => !flattenItem(block).every(fits));
  const count = firstOther === -1 ? blocks.length : firstOther;
  return { taken: blocks.slice(0, count).flatMap(flattenItem), rest: blocks.slice(count) };
}

/** How a to-do shows its state where only text can stand. */
const checkboxSign = (block: EditorBlock): string => (asRecord(block.properties).checked ? '☑ ' : '☐ ');

/** A quote or callout holds one text: paragraphs, headings and list items become its lines, and other blocks follow it. */
function splitLeadingText(blocks: readonly EditorBlock[]): { spans: RichTextSpan[]; rest: EditorBlock[] } {
  const { taken, rest } = takeLeading(blocks, isLine);
  const numbers: number[] = [];
  const spans = taken.flatMap((block) => {
    const indent = indentOf(block);
    const number = block.type === 'numbered-list' ? (numbers[indent] ?? 0) + 1 : 0;
    numbers.length = indent;
    numbers[indent] = number;
    const signs: Record<string, string> = {
      'bulleted-list': '• ',
      'numbered-list': `${number}. `,
      to_do: checkboxSign(block),
    };
    const words = spansOf(block).map((span) => (block.type.startsWith('heading') ? { ...span, bold: true } : span));
    return [{ text: '    '.repeat(indent) + (signs[block.type] ?? '') }, ...words, { text: '\n' }];
  });
  return { spans, rest };
}

export function quoteBlocks(content: readonly EditorBlock[], properties: JsonRecord = {}): EditorBlock[] {
  const { spans, rest } = splitLeadingText(content);
  return spans.length === 0 && rest.length > 0 ? rest : [textBlock('quote', spans, properties), ...rest];
}

export function calloutBlocks(content: readonly EditorBlock[], properties: JsonRecord): EditorBlock[] {
  const { spans, rest } = splitLeadingText(content);
  const firstOther = rest.findIndex(({ type }) => type !== 'image');
  const media = rest.splice(0, firstOther === -1 ? rest.length : firstOther);
  return [textBlock('callout', spans, { ...properties, ...(media.length > 0 && { media }) }), ...rest];
}
