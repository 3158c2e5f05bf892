/** The body of an exported HTML page as blocks. Only words, marks and checked addresses are taken from it. */
import {
  calloutBlocks,
  cellText,
  codeBlock,
  headingType,
  isSafeLink,
  listItemBlocks,
  type Marks,
  newBlock,
  quoteBlocks,
  spansText,
  tableBlocks,
  textBlock,
  tidySpans,
} from '../../../../src/shared/blockBuilders';
import { keepNumbers, listItem, markupNumbers } from '../../../../src/shared/listNumbers';
import type { EditorBlock, JsonRecord, RichTextSpan } from '../../../../src/shared/records';
import type { PageLinks } from '../pageLinks';
import {
  attribute,
  childElements,
  type Element,
  find,
  findAll,
  type HtmlNode,
  hasClass,
  isElement,
  textOf,
  WORDLESS_TAGS,
} from './dom';
import { inlineViewId } from './htmlTables';
import { toToggleBody } from './toggleMarkup';

const BLOCK_TAGS = new Set(
  'p div h1 h2 h3 h4 h5 h6 ul ol li blockquote figure pre hr table nav details aside section article'.split(' '),
);
const TAG_MARKS = new Map<string, Marks>([
  ['strong', { bold: true }],
  ['b', { bold: true }],
  ['em', { italic: true }],
  ['i', { italic: true }],
  ['u', { underline: true }],
  ['del', { strikethrough: true }],
  ['s', { strikethrough: true }],
  ['code', { code: true }],
]);
const COLORS = 'gray|brown|orange|yellow|teal|green|blue|purple|pink|red';
const BLOCK_COLOR = new RegExp(`\\bblock-color-(${COLORS})(_background)?\\b`);
const TEXT_COLOR = new RegExp(`\\bhighlight-(${COLORS})(_background)?\\b`);

const colorToken = (name: string) => ({ kind: 'preset', id: name === 'green' ? 'teal' : name });

function appearanceOf(element: Element): JsonRecord {
  const [, color, isBackground] = BLOCK_COLOR.exec(attribute(element, 'class')) ?? [];
  return color ? { appearance: { [isBackground ? 'backgroundColor' : 'textColor']: colorToken(color) } } : {};
}

function marksOf(element: Element, links: PageLinks, outer: Marks): Marks {
  if (element.tagName === 'a') return links.inline(attribute(element, 'href'));
  if (attribute(element, 'style').includes('border-bottom')) return { underline: true };
  // Words have no background of their own here, so highlighted ones take its color.
  const [, color, isBackground] = TEXT_COLOR.exec(attribute(element, 'class')) ?? [];
  if (color) return isBackground && outer.textColor ? {} : { textColor: colorToken(color) };
  return TAG_MARKS.get(element.tagName) ?? {};
}

const isPicture = (element: Element) => element.tagName === 'img' && !hasClass(element, 'icon');

/** Exporters end a stretch of plain text that holds a line break with one more, also in the middle of a sentence. */
function isAddedBreak(nodes: readonly HtmlNode[], at: number): boolean {
  if (nodes[at]?.nodeName !== 'br' || nodes[at - 2]?.nodeName !== 'br') return false;
  const [before, after] = [nodes[at - 1], nodes[at + 1]];
  return (
    before?.nodeName === '#text' && textOf(before).endsWith(' ') && !['#text', 'br'].includes(after?.nodeName ?? '')
  );
}

function readSpans(nodes: readonly HtmlNode[], links: PageLinks, marks: Marks = {}): RichTextSpan[] {
  return nodes.flatMap((node, at) => {
    if (isAddedBreak(nodes, at)) return [];
    if (!isElement(node) || node.tagName === 'br') return [{ ...marks, text: textOf(node) }];
    if (WORDLESS_TAGS.has(node.tagName)) return [];
    // The line breaks of an equation's source are not those of the sentence around it.
    if (hasClass(node, 'katex')) return [{ ...marks, code: true, text: textOf(node).replace(/\s+/g, ' ') }];
    if (isPicture(node))
      return [{ ...marks, ...links.inline(attribute(node, 'src')), text: links.nameOf(attribute(node, 'src')) }];
    if (hasClass(node, 'checkbox')) return [{ ...marks, text: hasClass(node, 'checkbox-on') ? '☑' : '☐' }];
    const spans = readSpans(node.childNodes, links, { ...marks, ...marksOf(node, links, marks) });
    return node.tagName === 'p' || node.tagName === 'li' ? [...spans, { text: '\n' }] : spans;
  });
}

/** Also a link or the like around a block. */
const isBlock = (node: HtmlNode): node is Element =>
  isElement(node) && (BLOCK_TAGS.has(node.tagName) || isPicture(node) || node.childNodes.some(isBlock));

export const readBlocks = (nodes: readonly HtmlNode[], links: PageLinks): EditorBlock[] =>
  keepNumbers(readFlow(nodes, links));

/** Words between the blocks become paragraphs. What only wraps blocks does not part the lists in it from those outside. */
function readFlow(nodes: readonly HtmlNode[], links: PageLinks): EditorBlock[] {
  const groups: EditorBlock[][] = [];
  let words: HtmlNode[] = [];
  const endText = () => {
    const spans = readSpans(words, links);
    if (spansText(spans).trim() !== '') groups.push([textBlock('paragraph', spans)]);
    words = [];
  };
  for (const node of nodes) {
    if (isBlock(node)) {
      endText();
      groups.push(readBlock(node, links));
    } else {
      words.push(node);
    }
  }
  endText();
  return groups.flat();
}

function readBlock(element: Element, links: PageLinks): EditorBlock[] {
  const { tagName, childNodes } = element;
  const database = hasClass(element, 'collection-content') && links.database(inlineViewId(element));
  if (database) return [database];
  switch (tagName) {
    case 'p':
      // The parser ends a paragraph at the first block inside it, and makes an empty one of its end tag.
      if (element.attrs.length === 0 && childNodes.length === 0) return [];
      if (childNodes.some(isBlock)) return readFlow(childNodes, links);
      return [textBlock('paragraph', readSpans(childNodes, links), appearanceOf(element))];
    case 'ul':
    case 'ol':
      return readList(element, links);
    case 'blockquote':
      return quoteBlocks(readBlocks(childNodes, links), appearanceOf(element));
    case 'details':
      return readToggle(element, links, appearanceOf(element));
    case 'pre':
      return [codeBlock(textOf(element), /language-(\S+)/.exec(attribute(find(element, 'code'), 'class'))?.[1])];
    case 'hr':
      return [newBlock('divider')];
    case 'img':
      return readImage(element, '', links);
    case 'table':
      return readTable(element, links);
    case 'figure':
    case 'aside':
      return readFigure(element, links);
  }
  if (/^h\d$/.test(tagName)) {
    return [textBlock(headingType(Number(tagName[1])), readSpans(childNodes, links), appearanceOf(element))];
  }
  if (hasClass(element, 'table_of_contents')) return [textBlock('table_of_contents', [], { entries: [] })];
  if (hasClass(element, 'column-list')) return readColumns(element, links);
  return readFlow(childNodes, links);
}

function readList(list: Element, links: PageLinks): EditorBlock[] {
  const items = childElements(list);
  const values = items.map((item) => attribute(item, 'value'));
  const numbers = list.tagName === 'ol' ? markupNumbers(attribute(list, 'type'), attribute(list, 'start'), values) : [];
  return items.flatMap((item, at) => readItem(item, list, links, numbers[at]));
}

function readItem(item: Element, list: Element, links: PageLinks, number: string | undefined): EditorBlock[] {
  const details = hasClass(list, 'toggle') && find(item, 'details');
  if (details) return readToggle(details, links, appearanceOf(list));
  const box = childElements(item).find((child) => hasClass(child, 'checkbox'));
  const nodes = item.childNodes.filter((node) => node !== box);
  const firstBlock = nodes.findIndex(isBlock);
  const spans = readSpans(nodes.splice(0, firstBlock === -1 ? nodes.length : firstBlock), links);
  if (spans[0]) spans[0].text = spans[0].text.trimStart();
  const properties = appearanceOf(list);
  const block = box
    ? textBlock('to_do', spans, { ...properties, checked: hasClass(box, 'checkbox-on') })
    : listItem(list.tagName === 'ol' ? 'numbered-list' : 'bulleted-list', spans, number, properties);
  return listItemBlocks(block, readBlocks(nodes, links));
}

const HEADING_SIZES = ['1.875em', '1.5em', '1.25em'];

function readToggle(details: Element, links: PageLinks, properties: JsonRecord): EditorBlock[] {
  const summary = find(details, 'summary');
  const children = tidySpans(readSpans(summary?.childNodes ?? [], links));
  const body = readBlocks(
    details.childNodes.filter((node) => node !== summary),
    links,
  );
  // A heading that folds holds a whole section, whose blocks should stay blocks.
  const level =
    Number(/^h(\d)$/.exec(childElements(summary)[0]?.tagName ?? '')?.[1]) ||
    HEADING_SIZES.findIndex((size) => attribute(summary, 'style').includes(`font-size:${size}`)) + 1;
  if (level > 0) return [textBlock(headingType(level), children, properties), ...body];
  const { markup, nested, after } = toToggleBody(body);
  const fields = { children: [...children, ...nested], summary: spansText(children), content: markup, isOpen: false };
  return [newBlock('toggle', { ...fields, properties: { ...properties, isOpen: false } }), ...after];
}

function readColumns(list: Element, links: PageLinks): EditorBlock[] {
  const columns = findAll(list, '.column').map((column) => {
    const children = readBlocks(column.childNodes, links);
    return newBlock('column', { children: children.length > 0 ? children : [textBlock('paragraph', [])] });
  });
  return columns.length > 0 ? [newBlock('column_list', { children: columns })] : [];
}

function readTable(table: Element, links: PageLinks): EditorBlock[] {
  const rows = findAll(table, 'tr').map((row) => childElements(row).map((cell) => readSpans(cell.childNodes, links)));
  return tableBlocks(rows, find(table, 'thead') !== undefined);
}

function readImage(image: Element, caption: string, links: PageLinks): EditorBlock[] {
  const source = attribute(image, 'src');
  const block = links.image(source, '');
  const width = Math.round(Number(/width:\s*([\d.]+)px/.exec(attribute(image, 'style'))?.[1]));
  if (block) return [{ ...block, ...(width > 0 && { width }), children: [{ text: caption }] }];
  return [textBlock('paragraph', [{ text: caption || links.nameOf(source) }])];
}

function readCallout(callout: Element, links: PageLinks): EditorBlock[] {
  const [first, second] = childElements(callout);
  const isIcon = second && first && (hasClass(first, 'icon') || !/[\p{L}\p{N}]{2}/u.test(textOf(first)));
  const icon = (isIcon && textOf(first).trim()) || '💡';
  const content = callout.childNodes.filter((node) => !isIcon || node !== first);
  return calloutBlocks(readBlocks(content, links), { icon, ...appearanceOf(callout) });
}

function readBookmark(link: Element): EditorBlock[] {
  const url = attribute(link, 'href');
  const title = textOf(find(link, '.bookmark-title')).trim() || url;
  const description = textOf(find(link, '.bookmark-description')).trim();
  return [
    isSafeLink(url)
      ? newBlock('page_link', { children: [], properties: { page_id: null, url, title, display_variant: 'simple' } })
      : textBlock('paragraph', [{ text: title }]),
    ...(description ? [textBlock('quote', [{ text: description }])] : []),
  ];
}

/** A file of the archive, an outside page to embed, or another page of the export. */
function readSource(figure: Element, links: PageLinks): EditorBlock[] | null {
  const source = hasClass(figure, 'link-to-page') ? figure : find(figure, 'div.source');
  if (!source) return null;
  const text = textOf(source)
    .slice(textOf(find(source, 'span.icon')).length)
    .trim();
  const href = attribute(find(source, 'a'), 'href') || text;
  const block = links.standalone(href, text);
  if (block) return [block];
  if (source !== figure && /^https?:\/\//.test(href))
    return [newBlock('embed', { url: href, children: [{ text: '' }] })];
  return [textBlock('paragraph', [{ ...links.inline(href), text }])];
}

function readFigure(figure: Element, links: PageLinks): EditorBlock[] {
  if (hasClass(figure, 'callout')) return readCallout(figure, links);
  if (hasClass(figure, 'equation')) return [codeBlock(textOf(figure).trim(), 'latex')];
  const captionElement = childElements(figure).find(({ tagName }) => tagName === 'figcaption');
  const caption = cellText(readSpans(captionElement?.childNodes ?? [], links));
  const image = hasClass(figure, 'image') && find(figure, 'img');
  if (image) return readImage(image, caption, links);

  const bookmark = find(figure, 'a.bookmark');
  const blocks = bookmark ? readBookmark(bookmark) : readSource(figure, links);
  if (!blocks) return readFlow(figure.childNodes, links);
  const [first] = blocks;
  if (caption === '' || !first) return blocks;
  if (first.type === 'file') return [{ ...first, description: caption }];
  if (['image', 'audio', 'video'].includes(first.type)) return [{ ...first, children: [{ text: caption }] }];
  return [...blocks, textBlock('paragraph', readSpans(captionElement?.childNodes ?? [], links, { italic: true }))];
}
