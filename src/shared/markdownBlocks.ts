import type { ListItem, Paragraph, PhrasingContent, RootContent } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmStrikethroughFromMarkdown } from 'mdast-util-gfm-strikethrough';
import { gfmTableFromMarkdown } from 'mdast-util-gfm-table';
import { gfmTaskListItemFromMarkdown } from 'mdast-util-gfm-task-list-item';
import { gfmStrikethrough } from 'micromark-extension-gfm-strikethrough';
import { gfmTable } from 'micromark-extension-gfm-table';
import { gfmTaskListItem } from 'micromark-extension-gfm-task-list-item';
import {
  calloutBlocks,
  codeBlock,
  headingType,
  isSafeLink,
  type Marks,
  newBlock,
  quoteBlocks,
  spansText,
  tableBlock,
  textBlock,
} from './blockBuilders';
import type { EditorBlock, RichTextSpan } from './records';
import { UNTITLED } from './titles';

/** What the addresses in a text lead to. */
export interface MarkdownLinks {
  /** The marks of linked words; none where the address leads nowhere. */
  inline(href: string): Marks;
  /** The block for a link that is a whole paragraph; null leaves it a paragraph. */
  standalone(href: string, text: string): EditorBlock | null;
  /** The block for an image; null keeps it as a link. */
  image(href: string, caption: string): EditorBlock | null;
}

/** Only web addresses count, and images stay links: showing one would tell its server that the page was opened. */
const WEB_LINKS: MarkdownLinks = {
  inline: (href) => (isSafeLink(href) ? { href } : {}),
  standalone: () => null,
  image: () => null,
};

/** Bare addresses stay text, which the editor shows as links: looking for them would double the time. */
const SYNTAX = {
  extensions: [
    gfmStrikethrough({ singleTilde: false }),
    gfmTable(),
    gfmTaskListItem(),
    // Exporters indent what belongs to the paragraph above; code comes in fences.
    { disable: { null: ['codeIndented'] } },
  ],
  mdastExtensions: [gfmStrikethroughFromMarkdown(), gfmTableFromMarkdown(), gfmTaskListItemFromMarkdown()],
};

interface Reading {
  source: string;
  links: MarkdownLinks;
  definitions: Map<string, string>;
}

/** The blocks that a Markdown text stands for. What has no block stays as text; no markup is taken over. */
export function markdownToBlocks(markdown: string, links: MarkdownLinks = WEB_LINKS): EditorBlock[] {
  const source = isolateAsideTags(markdown);
  const { children } = fromMarkdown(source, SYNTAX);
  const used = new Set(children.flatMap(referencesIn));
  const definitions = new Map(
    children.flatMap((node) =>
      node.type === 'definition' && used.has(node.identifier) ? [[node.identifier, node.url] as const] : [],
    ),
  );
  return readNodes(children, { source, links, definitions }, 0);
}

function referencesIn(node: RootContent): string[] {
  if (node.type === 'linkReference' || node.type === 'imageReference') return [node.identifier];
  return 'children' in node ? node.children.flatMap(referencesIn) : [];
}

/** Markdown takes the lines after a tag for markup, up to the next empty one. */
function isolateAsideTags(markdown: string): string {
  let isCode = false;
  return markdown.replace(/^[ \t]*(?:(```|~~~).*|<\/?aside>[ \t]*)$/gm, (line, fence) => {
    if (fence) isCode = !isCode;
    return fence || isCode ? line : `\n${line}\n`;
  });
}

function readNodes(nodes: readonly RootContent[], reading: Reading, indent: number): EditorBlock[] {
  /** The blocks outside, then those of each callout that is open. */
  const levels: EditorBlock[][] = [[]];
  const add = (blocks: EditorBlock[]) => {
    for (const block of blocks) levels.at(-1)?.push(block);
  };
  const closeCallout = () => add(readCallout(levels.pop() ?? []));
  for (const node of nodes) {
    const tag = node.type === 'html' ? node.value.trim() : '';
    if (tag === '<aside>') levels.push([]);
    else if (tag !== '</aside>') add(readNode(node, reading, indent));
    else if (levels.length > 1) closeCallout();
  }
  while (levels.length > 1) closeCallout();
  return levels[0] ?? [];
}

const LEADING_EMOJI = /^(?:\p{Extended_Pictographic}|\p{Emoji_Component}(?<![\d#*]))+\s*/u;

/** A callout's icon stands before its text, or on a line of its own. */
function readCallout(content: EditorBlock[]): EditorBlock[] {
  const [first, ...others] = content;
  const span = first?.type === 'paragraph' ? first.children?.[0] : undefined;
  const icon = typeof span?.text === 'string' ? LEADING_EMOJI.exec(span.text)?.[0] : undefined;
  if (!span || !icon) return calloutBlocks(content, { icon: '💡' });
  span.text = String(span.text).slice(icon.length);
  const isAlone = span.text === '' && first?.children?.length === 1;
  return calloutBlocks(isAlone ? others : content, { icon: icon.trim() });
}

function readNode(node: RootContent, reading: Reading, indent: number): EditorBlock[] {
  switch (node.type) {
    case 'paragraph':
      return readParagraph(node, reading);
    case 'heading':
      return [textBlock(headingType(node.depth), readSpans(node.children, reading))];
    case 'list':
      return node.children.flatMap((item) => readItem(item, node.ordered === true, reading, indent));
    case 'blockquote':
      return quoteBlocks(readNodes(node.children, reading, 0));
    case 'code':
      return [codeBlock(node.value, node.lang)];
    case 'thematicBreak':
      return [newBlock('divider')];
    case 'table': {
      const rows = node.children.map((row) => row.children.map((cell) => cellText(readSpans(cell.children, reading))));
      return [tableBlock(rows, true)];
    }
    case 'definition':
      // A footnote or a remark of one word reads like the address of a link.
      return node.identifier.startsWith('^') || !reading.definitions.has(node.identifier)
        ? [
            textBlock('paragraph', [
              { text: reading.source.slice(node.position?.start.offset, node.position?.end.offset) },
            ]),
          ]
        : [];
    case 'html':
      return readMarkup(node.value, reading, indent);
    default:
      return [];
  }
}

/** A table's cells are plain text, so a link's address is written out. */
export function cellText(spans: readonly RichTextSpan[]): string {
  const withAddress = ({ text, href, page_id }: RichTextSpan) =>
    href && !page_id && !href.includes(text.trim()) ? `${text} (${href})` : text;
  return spans.map(withAddress).join('').trim();
}

const PICTURE_ICON = /^\s*<img [^>]*width="40px"[^>]*>/;

/** An icon that is a picture has no place in a callout; all other markup is somebody's text. */
function readMarkup(markup: string, reading: Reading, indent: number): EditorBlock[] {
  const icon = PICTURE_ICON.exec(markup)?.[0];
  if (!icon) return [textBlock('paragraph', [{ text: markup.trim() }])];
  const source = markup.slice(icon.length);
  return readNodes(fromMarkdown(source, SYNTAX).children, { ...reading, source }, indent);
}

function readItem(item: ListItem, isOrdered: boolean, reading: Reading, indent: number): EditorBlock[] {
  const [first, ...others] = item.children;
  const spans = first?.type === 'paragraph' ? readSpans(first.children, reading) : [];
  const below = readNodes(first?.type === 'paragraph' ? others : item.children, reading, indent + 1);
  const place = indent > 0 ? { indent } : {};
  // A to-do without words is no to-do to the parser.
  const emptyBox = /^\[([ xX])\]$/.exec(spansText(spans).trim())?.[1];
  if (emptyBox) return [textBlock('to_do', [], { ...place, checked: emptyBox !== ' ' }), ...below];
  if (spans[0]) spans[0].text = spans[0].text.trimStart();
  const block =
    typeof item.checked === 'boolean'
      ? textBlock('to_do', spans, { ...place, checked: item.checked })
      : textBlock(isOrdered ? 'numbered-list' : 'bulleted-list', spans, place);
  return [block, ...below];
}

function readParagraph({ children, position }: Paragraph, reading: Reading): EditorBlock[] {
  const written = reading.source.slice(position?.start.offset, position?.end.offset);
  const equation = /^\$\$\s*\n([\s\S]*)\n\s*\$\$$/.exec(written)?.[1];
  if (equation !== undefined) return [codeBlock(equation.trim(), 'latex')];

  const [only] = children;
  if (children.length === 1 && only?.type === 'link' && !only.children.some(({ type }) => type === 'image')) {
    const block = reading.links.standalone(only.url, spansText(readSpans(only.children, reading)));
    if (block) return [block];
  }
  const blocks: EditorBlock[] = [];
  let words: PhrasingContent[] = [];
  const endText = () => {
    const spans = readSpans(words, reading);
    if (spans[0]) spans[0].text = spans[0].text.trimStart();
    if (spansText(spans).trim() !== '') blocks.push(textBlock('paragraph', spans));
    words = [];
  };
  for (const child of children) {
    const image = child.type === 'image' ? reading.links.image(child.url, child.alt ?? '') : null;
    if (image) {
      endText();
      blocks.push(image);
    } else {
      words.push(child);
    }
  }
  endText();
  return blocks;
}

function readSpans(nodes: readonly PhrasingContent[], reading: Reading, outer: Marks = {}): RichTextSpan[] {
  let marks = outer;
  const within = (children: PhrasingContent[], added: Marks) => readSpans(children, reading, { ...marks, ...added });
  const linkTo = (identifier: string) => reading.links.inline(reading.definitions.get(identifier) ?? '');
  return nodes.flatMap((node): RichTextSpan[] => {
    switch (node.type) {
      case 'text':
        return readText(node.value, marks);
      case 'strong':
        return within(node.children, { bold: true });
      case 'emphasis':
        return within(node.children, { italic: true });
      case 'delete':
        return within(node.children, { strikethrough: true });
      case 'inlineCode':
        return [{ ...marks, code: true, text: node.value }];
      case 'break':
        return [{ ...marks, text: '\n' }];
      case 'link': {
        const linked = reading.links.inline(node.url);
        if (node.children.length > 0) return within(node.children, linked);
        return [{ ...marks, ...linked, text: linked.page_id ? UNTITLED : node.url }];
      }
      case 'linkReference':
        return within(node.children, linkTo(node.identifier));
      case 'image':
        return [{ ...marks, ...reading.links.inline(node.url), text: node.alt || node.url }];
      case 'imageReference':
        return [{ ...marks, ...linkTo(node.identifier), text: node.alt ?? '' }];
      case 'html':
        if (PICTURE_ICON.test(node.value)) return [];
        if (node.value !== '<u>' && node.value !== '</u>') {
          return [{ ...marks, text: /^<br\s*\/?>$/.test(node.value) ? '\n' : node.value }];
        }
        marks = node.value === '<u>' ? { ...outer, underline: true } : outer;
        return [];
      default:
        return [];
    }
  });
}

/** Exporters write `**bold **next` and a stray `****`, which Markdown leaves standing. */
function readText(text: string, marks: Marks): RichTextSpan[] {
  return text
    .replace(/(?<!\*)\*{4}(?!\*)/g, '')
    .split(/\*\*(?=[^*\s])([^*\n]+)\*\*/)
    .map((part, index) => ({ ...marks, ...(index % 2 === 1 && { bold: true }), text: part }));
}
