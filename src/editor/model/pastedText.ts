import { spansOf, spansText, textBlock } from '../../shared/blockBuilders';
import { getIndent, getNestedBlocks } from '../../shared/blocks/blocks';
import { keepNumbers, listItem, markupNumbers, placeInItems, withIndent } from '../../shared/listNumbers';
import type { EditorBlock } from '../../shared/records';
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

const indentLines = (text: string) => text.replace(/^(?=.)/gm, '  ');

/** Collects text; `ensureBreaks` never doubles a break that is there already. */
class TextCollector {
  private text = '';

  /** @param blockBreaks the line breaks around a block */
  constructor(readonly blockBreaks = 2) {}

  add(text: string): void {
    this.text += text;
  }

  /** Text as a page shows it: line breaks and indentation of the source are one space, or none at a line's start. */
  addFlowing(text: string): void {
    const flowing = text.replace(/[ \t\n]+/g, ' ');
    this.text += /(?:^|\s)$/.test(this.text) ? flowing.trimStart() : flowing;
  }

  ensureBreaks(count: number): void {
    if (this.text === '') return;
    const trailing = this.text.length - this.text.replace(/\n+$/, '').length;
    this.text += '\n'.repeat(Math.max(0, count - trailing));
  }

  toString(): string {
    return this.text;
  }
}

const keepsWhiteSpace = (node: Node) =>
  node.parentElement?.closest('pre, textarea, [style*="white-space: pre"], [style*="white-space:pre"]') != null;

function appendChildren(parent: Element, output: TextCollector): void {
  for (const child of parent.childNodes) appendDomNodeText(child, output);
}

const isList = ({ nodeName }: Node): boolean => nodeName === 'OL' || nodeName === 'UL';
const hasOwnWords = (node: Node): boolean =>
  node.nodeType === 3 ? /\S/.test(node.nodeValue ?? '') : !isList(node) && [...node.childNodes].some(hasOwnWords);
/** What is copied from an inner item on begins with the outer ones, of which nothing was chosen. */
const isItem = (node: Node): boolean =>
  node.nodeName === 'LI' && (!(node as Element).querySelector('ol, ul') || hasOwnWords(node));

/** An item's further lines are indented below it. Its bullet is written as such: a dash before a figure would be a minus. */
function appendItem(item: Element, output: TextCollector, marker = '• '): void {
  const content = new TextCollector(1);
  appendChildren(item, content);
  output.ensureBreaks(1);
  output.add(marker + indentLines(content.toString().replace(/^\n+/, '').trimEnd()).slice(2));
  output.ensureBreaks(1);
}

function appendList(list: Element, output: TextCollector): void {
  const items = Array.from(list.children).filter(isItem);
  const values = items.map((item) => item.getAttribute('value'));
  const numbers =
    list.tagName === 'OL' ? markupNumbers(list.getAttribute('type'), list.getAttribute('start'), values) : [];
  const markers = numbers.values();
  output.ensureBreaks(1);
  for (const child of list.childNodes) {
    if (isItem(child)) {
      appendItem(child as Element, output, markers.next().value);
    } else if (child.nodeName === 'LI' || isList(child)) {
      // An inner list. Some word processors put it beside the item that it belongs to.
      const inner = new TextCollector(1);
      appendDomNodeText(child, inner);
      output.add(items.length > 0 ? indentLines(inner.toString()) : inner.toString());
    } else {
      appendDomNodeText(child, output);
    }
  }
  output.ensureBreaks(1);
}

function appendDomNodeText(node: Node, output: TextCollector): void {
  if (node.nodeType === 3) {
    const text = normalizeLineBreaks(node.nodeValue ?? '');
    if (keepsWhiteSpace(node)) output.add(text);
    else output.addFlowing(text);
    return;
  }
  if (node.nodeType !== 1) return;
  const element = node as Element;
  if (SILENT_TAGS.has(element.tagName)) return;
  if (element.tagName === 'BR') {
    output.add('\n');
  } else if (element.tagName === 'TD' || element.tagName === 'TH') {
    if (element.previousElementSibling) output.add('\t');
    appendChildren(element, output);
  } else if (isItem(element)) {
    appendItem(element, output);
  } else if (isList(element)) {
    appendList(element, output);
  } else if (BLOCK_LEVEL_TAGS.has(element.tagName)) {
    output.ensureBreaks(output.blockBreaks);
    appendChildren(element, output);
    output.ensureBreaks(output.blockBreaks);
  } else {
    appendChildren(element, output);
  }
}

/** The text of markup, with list markers and line breaks where a reader sees them. */
export function htmlToPlainText(markup: string): string {
  if (markup === '' || typeof DOMParser === 'undefined') return '';
  const output = new TextCollector();
  // A parsed document runs no script and loads nothing.
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const child of body.childNodes) appendDomNodeText(child, output);
  return (
    normalizeLineBreaks(output.toString())
      .replace(/[ \t]+\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      // The first item may be an inner one.
      .replace(/^\n*(?= +(?:•|\d+\.) )|^\s+/, '')
      .trimEnd()
  );
}

const LIST_LINE = /^(\s*)((?:[-+*•]|\d+[.)])\s+)(.+)$/;

const countListLines = (text: string) => text.split('\n').filter((line) => LIST_LINE.test(line)).length;

/** The part of a clipboard or drop that pasting reads. */
export interface PastedData {
  getData(type: string): string;
}

/** What a paste says in plain text: the markup's own text when only that knows all lists or the lines. */
export function getPastedPlainText(transfer: PastedData | null | undefined): string {
  if (!transfer) return '';
  const plain = normalizeLineBreaks(transfer.getData('text/plain'));
  const markup = htmlToPlainText(transfer.getData('text/html'));
  const markupHasStructure =
    countListLines(markup) > countListLines(plain) || (markup.includes('\n') && !plain.includes('\n'));
  if (markup !== '' && markupHasStructure) return markup;
  return plain === '' ? markup : plain;
}

function indentOf(whiteSpace: string): number {
  return Math.floor(whiteSpace.replaceAll('\t', '  ').length / 2);
}

function parsePastedLine(line: string): EditorBlock {
  const [, space = '', mark = '', text] = LIST_LINE.exec(line) ?? [];
  if (!text) return textBlock('paragraph', [{ text: line }], { indent: indentOf(/^\s*/.exec(line)?.[0] ?? '') });
  const type = /\d/.test(mark) ? 'numbered-list' : 'bulleted-list';
  return listItem(type, [{ text }], space + mark, { indent: indentOf(space) });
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
  const blocks = keepNumbers(read, above).map((block, index) => {
    const before = index === 0 ? currentText.slice(0, start) : '';
    const after = index === lines.length - 1 ? currentText.slice(end) : '';
    const runs = linkifyRichText([{ text: before + spansText(spansOf(block)) + after }]);
    const children = index === 0 ? [...runs, ...getNestedBlocks(currentBlock)] : runs;
    const { properties, ...kept }: EditorBlock = index === 0 ? currentBlock : block;
    return withIndent({ ...kept, properties, type: block.type, children }, getIndent(block));
  });
  return placeInItems(blocks);
}
