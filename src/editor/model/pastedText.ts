import { spansOf, spansText, textBlock } from '../../shared/blockBuilders';
import { getIndent, getNestedBlocks } from '../../shared/blocks/blocks';
import { isPlainRecord } from '../../shared/json';
import { keepNumbers, listItem, markupNumber } from '../../shared/listNumbers';
import type { EditorBlock, JsonRecord } from '../../shared/records';
import { linkifyRichText } from '../../shared/textLinks';

const BLOCK_LEVEL_TAGS = new Set(
  (
    'ADDRESS ARTICLE ASIDE BLOCKQUOTE DD DIV DL DT FIGCAPTION FIGURE FOOTER FORM H1 H2 H3 H4 H5 H6 ' +
    'HEADER HR LI MAIN NAV OL P PRE SECTION TABLE TR UL'
  ).split(' '),
);
/** Elements whose text is source code and is skipped. */
const SILENT_TAGS = new Set(['SCRIPT', 'STYLE', 'TEMPLATE', 'NOSCRIPT', 'TITLE']);

function normalizeLineBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n').replaceAll('\u00a0', ' ');
}

/** Collects text; `ensureBreaks` never doubles a break that is there already. */
class TextCollector {
  private text = '';

  add(text: string): void {
    this.text += text;
  }

  /** Text as a page shows it: line breaks and indentation of the source are one space, or none at a line's start. */
  addFlowing(text: string): void {
    const flowing = text.replace(/[ \t\n]+/g, ' ');
    this.text += /(?:^|\s)$/.test(this.text) ? flowing.trimStart() : flowing;
  }

  ensureBreaks(count: number): void {
    const trailing = this.text.length - this.text.replace(/\n+$/, '').length;
    this.text += '\n'.repeat(Math.max(0, count - trailing));
  }

  toString(): string {
    return this.text;
  }
}

const keepsWhiteSpace = (node: Node) =>
  node.parentElement?.closest('pre, textarea, [style*="white-space: pre"], [style*="white-space:pre"]') != null;

const isList = (element: Element) => element.tagName === 'OL' || element.tagName === 'UL';

/** A bullet is written as such, since a dash before a figure would be a minus. */
function listMarker(item: Element): string {
  const list = item.parentElement;
  if (list?.tagName !== 'OL') return '• ';
  const items = Array.from(list.children).filter((child) => child.tagName === 'LI');
  const start = Number(list.getAttribute('start') ?? 1);
  const number = Number(item.getAttribute('value')) || start + items.indexOf(item);
  return markupNumber(number, list.getAttribute('type') ?? '');
}

function appendListItemChildren(item: Element, output: TextCollector, depth: number): void {
  for (const child of item.childNodes) {
    if (!(child.nodeType === 1)) {
      appendDomNodeText(child, output, depth);
      continue;
    }
    const element = child as Element;
    if (isList(element)) {
      output.ensureBreaks(1);
      appendDomNodeText(element, output, depth + 1);
    } else if (BLOCK_LEVEL_TAGS.has(element.tagName) && element.tagName !== 'PRE') {
      appendListItemChildren(element, output, depth);
      output.ensureBreaks(1);
    } else {
      appendDomNodeText(element, output, depth);
    }
  }
}

function appendDomNodeText(node: Node, output: TextCollector, depth = 0): void {
  if (node.nodeType === 3) {
    const text = normalizeLineBreaks(node.nodeValue ?? '');
    if (keepsWhiteSpace(node)) output.add(text);
    else output.addFlowing(text);
    return;
  }
  if (node.nodeType !== 1) return;
  const element = node as Element;
  // Some word processors put an inner list beside the item that it belongs to.
  const isInnerList = isList(element) && element.parentElement !== null && isList(element.parentElement);
  const appendChildren = () => {
    for (const child of element.childNodes) appendDomNodeText(child, output, isInnerList ? depth + 1 : depth);
  };
  if (SILENT_TAGS.has(element.tagName)) return;
  if (element.tagName === 'BR') {
    output.add('\n');
  } else if (element.tagName === 'TD' || element.tagName === 'TH') {
    if (element.previousElementSibling) output.add('\t');
    appendChildren();
  } else if (element.tagName === 'LI') {
    output.ensureBreaks(1);
    output.add('  '.repeat(depth) + listMarker(element));
    appendListItemChildren(element, output, depth);
    output.ensureBreaks(1);
  } else if (BLOCK_LEVEL_TAGS.has(element.tagName)) {
    const breaks = isList(element) ? 1 : 2;
    output.ensureBreaks(breaks);
    appendChildren();
    output.ensureBreaks(breaks);
  } else {
    appendChildren();
  }
}

/** The text of markup, with list markers and line breaks where a reader sees them. */
export function htmlToPlainText(markup: string): string {
  if (markup === '' || typeof DOMParser === 'undefined') return '';
  const output = new TextCollector();
  // A parsed document runs no script and loads nothing.
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const child of body.childNodes) appendDomNodeText(child, output);
  return normalizeLineBreaks(output.toString())
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Before a bare figure, a dash is a minus; before any, a star can mean a birth or a footnote. */
const BULLET_LINE = /^(\s*)((?:•|-(?!\s+[^\p{L}]*\d[^\p{L}]*\p{L}{0,3}$)|\*(?!\s+\d))\s+)(.+)$/u;
const NUMBER_LINE = /^(\s*)(\d+[.)]\s+)(.+)$/;

const looksLikeList = (text: string) => /^\s*(?:[-*•]|\d+[.)])\s/m.test(normalizeLineBreaks(text));

/** The part of a clipboard or drop that pasting reads. */
export interface PastedData {
  getData(type: string): string;
}

/** What a paste says in plain text: the markup's own text when only that knows the lists or the lines. */
export function getPastedPlainText(transfer: PastedData | null | undefined): string {
  if (!transfer) return '';
  const plain = normalizeLineBreaks(transfer.getData('text/plain'));
  const markup = htmlToPlainText(transfer.getData('text/html'));
  const markupHasStructure =
    (looksLikeList(markup) && !looksLikeList(plain)) || (markup.includes('\n') && !plain.includes('\n'));
  if (markup !== '' && markupHasStructure) return markup;
  return plain === '' ? markup : plain;
}

function indentOf(whiteSpace: string): number {
  return Math.floor(whiteSpace.replaceAll('\t', '  ').length / 2);
}

function parsePastedLine(line: string): EditorBlock {
  for (const [pattern, type] of [
    [BULLET_LINE, 'bulleted-list'],
    [NUMBER_LINE, 'numbered-list'],
  ] as const) {
    const [, space = '', mark = '', text] = pattern.exec(line) ?? [];
    if (text) return listItem(type, [{ text }], space + mark, { indent: indentOf(space) });
  }
  return textBlock('paragraph', [{ text: line }]);
}

export interface PastedTextTarget {
  pastedText: string;
  currentBlock: EditorBlock;
  currentText: string;
  selectionStart?: number;
  selectionEnd?: number;
  /** The blocks above, whose list the lines may go on with. */
  above?: readonly EditorBlock[];
}

function withIndent(properties: unknown, indent: number): JsonRecord | undefined {
  const { indent: _old, ...rest } = isPlainRecord(properties) ? properties : {};
  if (indent > 0) return { ...rest, indent };
  return Object.keys(rest).length > 0 ? rest : undefined;
}

/** One block a line, the first in place of the current block. An empty list means: this is no paste of several lines. */
export function splitPastedTextIntoBlocks({
  pastedText,
  currentBlock,
  currentText,
  selectionStart = currentText.length,
  selectionEnd = selectionStart,
  above,
}: PastedTextTarget): EditorBlock[] {
  const lines = normalizeLineBreaks(pastedText)
    .split('\n')
    .map((line) => line.replace(/[ \t]+$/, ''))
    .filter((line) => line.trim() !== '');
  if (lines.length < 2) return [];

  const start = Math.min(Math.max(selectionStart, 0), currentText.length);
  const end = Math.min(Math.max(selectionEnd, start), currentText.length);
  const isWithinLine = currentText.slice(0, start).trim() !== '';
  const read = lines.map((line, index) =>
    index === 0 && isWithinLine ? textBlock('paragraph', [{ text: line }]) : parsePastedLine(line),
  );
  return keepNumbers(read, above).map((block, index) => {
    const before = index === 0 ? currentText.slice(0, start) : '';
    const after = index === lines.length - 1 ? currentText.slice(end) : '';
    const runs = linkifyRichText([{ text: before + spansText(spansOf(block)) + after }]);
    const children = index === 0 ? [...runs, ...getNestedBlocks(currentBlock)] : runs;
    const { properties: oldProperties, ...kept }: EditorBlock = index === 0 ? currentBlock : block;
    const properties = withIndent(oldProperties, getIndent(block));
    return { ...kept, type: block.type, children, ...(properties && { properties }) };
  });
}
