import type { ListItem, Nodes, Paragraph, PhrasingContent, RootContent } from 'mdast';
import { type Extension, fromMarkdown } from 'mdast-util-from-markdown';
import { gfmStrikethroughFromMarkdown } from 'mdast-util-gfm-strikethrough';
import { gfmTableFromMarkdown } from 'mdast-util-gfm-table';
import { gfmTaskListItemFromMarkdown } from 'mdast-util-gfm-task-list-item';
import { gfmStrikethrough } from 'micromark-extension-gfm-strikethrough';
import { gfmTable } from 'micromark-extension-gfm-table';
import { gfmTaskListItem } from 'micromark-extension-gfm-task-list-item';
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
  spansOf,
  spansText,
  tableBlocks,
  textBlock,
} from './blockBuilders';
import { getIndent } from './blocks/blocks';
import { keepNumbers, listItem, placeInItems, withIndent } from './listNumbers';
import { equationsAsCode, keepProducts, mapProse, splitIntoChunks } from './markdownSource';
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

/** Stands for a star with a backslash until the stars that the parser has left in the words are read. */
const TYPED_STAR = '\u{FDD0}';
const withStars = (text: string) => text.replaceAll(TYPED_STAR, '*');

const typedStars: Extension = {
  exit: {
    characterEscapeValue(token) {
      const text = this.stack.pop();
      if (text?.type === 'text') text.value += this.sliceSerialize(token).replace('*', TYPED_STAR);
    },
  },
  transforms: [(tree) => void tree.children.forEach(restoreAddresses)],
};

/** The numbers before list items, of which the parser itself only tells a list's first one, and pluses. */
const writtenMarks = new WeakMap<Nodes, string>();

const listMarks: Extension = {
  exit: {
    listItemPrefix(token) {
      const item = this.stack.at(-1);
      const mark = this.sliceSerialize(token);
      if (item?.type === 'listItem' && /^[\d+]/.test(mark)) writtenMarks.set(item, mark);
    },
  },
};

function restoreAddresses(node: Nodes): void {
  if ('url' in node) node.url = withStars(node.url);
  if ('alt' in node && node.alt) node.alt = withStars(node.alt);
  if ('children' in node) node.children.forEach(restoreAddresses);
}

/** Bare addresses stay text, which the editor shows as links: looking for them would double the time. */
const SYNTAX = {
  extensions: [
    gfmStrikethrough({ singleTilde: false }),
    gfmTable(),
    gfmTaskListItem(),
    // Exporters indent what belongs to the paragraph above; code comes in fences.
    { disable: { null: ['codeIndented'] } },
  ],
  mdastExtensions: [
    gfmStrikethroughFromMarkdown(),
    gfmTableFromMarkdown(),
    gfmTaskListItemFromMarkdown(),
    typedStars,
    listMarks,
  ],
};

interface Reading {
  links: MarkdownLinks;
  definitions: Map<string, string>;
}

/** The blocks that a Markdown text stands for. What has no block stays as text; no markup is taken over. */
export function markdownToBlocks(markdown: string, links: MarkdownLinks = WEB_LINKS): EditorBlock[] {
  const source = isolateAsideTags(keepProducts(equationsAsCode(markdown.replaceAll('\r\n', '\n'))));
  const reading: Reading = { links, definitions: new Map() };
  return readNodes(parse(source, reading), reading);
}

/** Chunk by chunk, since the tree of a long text takes a hundred times its size. Notes the addresses of named links. */
function* parse(source: string, { definitions, links }: Reading): Generator<RootContent> {
  for (const chunk of splitIntoChunks(source)) {
    const { children } = fromMarkdown(chunk, SYNTAX);
    const used = new Set(children.flatMap(referencesIn));
    for (const node of children) {
      if (node.type !== 'definition' || !used.has(node.identifier)) continue;
      // "[1]: Smith" is a remark.
      if (Object.keys(links.inline(node.url)).length > 0) definitions.set(node.identifier, node.url);
    }
    yield* children;
  }
}

function referencesIn(node: RootContent): string[] {
  if (node.type === 'linkReference' || node.type === 'imageReference') return [node.identifier];
  return 'children' in node ? node.children.flatMap(referencesIn) : [];
}

/** Markdown takes the lines after a tag for markup, up to the next empty one. */
function isolateAsideTags(markdown: string): string {
  return mapProse(markdown, (prose) =>
    prose
      .replace(/^([ \t]*)<aside>[ \t]*(.*)$/gm, '\n$1<aside>\n\n$1$2')
      .replace(/^([ \t]*)(\S.*)?<\/aside>[ \t]*$/gm, '$1$2\n\n$1</aside>\n'),
  );
}

const settleLists = (blocks: readonly EditorBlock[] = []) => placeInItems(keepNumbers(blocks));

function readNodes(nodes: Iterable<RootContent>, reading: Reading): EditorBlock[] {
  /** The blocks outside, then those of each callout that is open. */
  const levels: EditorBlock[][] = [[]];
  const add = (blocks: EditorBlock[]) => {
    for (const block of blocks) if (!joinCaption(block, levels.at(-1)?.at(-1))) levels.at(-1)?.push(block);
  };
  const closeCallout = () => add(readCallout(settleLists(levels.pop())));
  /** Where the marks of the items stand that the next node can be below. */
  let columns: number[] = [];
  for (const node of nodes) {
    const tag = node.type === 'html' ? node.value.trim() : '';
    if (tag === '<aside>' || tag === '</aside>') {
      columns = [];
      if (tag === '<aside>') levels.push([]);
      else if (levels.length > 1) closeCallout();
      continue;
    }
    for (const part of node.type === 'list' ? node.children : [node]) {
      // The parser asks for more white space below a number than many write.
      const column = part.position?.start.column ?? 1;
      columns = columns.filter((other) => other + 2 <= column);
      const level = columns.length;
      add(readNode(part, reading).map((block) => (level > 0 ? withIndent(block, getIndent(block) + level) : block)));
      if (part.type === 'listItem') columns.push(column);
    }
  }
  while (levels.length > 1) closeCallout();
  return settleLists(levels[0]);
}

const lettersOf = (block: EditorBlock) => spansText(spansOf(block)).replace(/[\s*]+/g, '');

/** Exporters write a picture's caption a second time, below it, and with its links. */
function joinCaption(block: EditorBlock, previous: EditorBlock | undefined): boolean {
  const letters = lettersOf(block);
  if (block.type !== 'paragraph' || previous?.type !== 'image' || !letters || letters !== lettersOf(previous))
    return false;
  // A caption cannot link to a page, so then it stands below the picture alone.
  const linksToPage = spansOf(block).some(({ page_id }) => page_id);
  previous.children = [{ text: linksToPage ? '' : cellText(spansOf(block)) }];
  return !linksToPage;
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

function readNode(node: RootContent, reading: Reading): EditorBlock[] {
  switch (node.type) {
    case 'paragraph':
      return readParagraph(node, reading);
    case 'listItem':
      return readItem(node, reading);
    case 'heading':
      return [textBlock(headingType(node.depth), readSpans(node.children, reading))];
    case 'blockquote':
      return quoteBlocks(readNodes(node.children, reading));
    case 'code':
      return [codeBlock(node.value, node.lang)];
    case 'thematicBreak':
      return [newBlock('divider')];
    case 'table': {
      const rows = node.children.map((row) => row.children.map((cell) => readSpans(cell.children, reading)));
      return tableBlocks(rows, true);
    }
    case 'definition':
      // A footnote or a remark of one word reads like the address of a link.
      return node.identifier.startsWith('^') || !reading.definitions.has(node.identifier)
        ? [textBlock('paragraph', [{ text: `[${node.label}]: ${node.url}${node.title ? ` (${node.title})` : ''}` }])]
        : [];
    case 'html':
      return readMarkup(node.value, reading);
    default:
      return [];
  }
}

/** After such a tag, the parser takes all up to its end for markup, and it need not have one. */
const ENDLESS_TAG = /^([ \t]*)<(?=[!?]|script|pre|style|textarea)/gim;
const PICTURE_ICON = /^\s*<img [^>]*width="40px"[^>]*>/;

/** An icon that is a picture has no place in a callout; all other markup is somebody's text. */
function readMarkup(markup: string, reading: Reading): EditorBlock[] {
  const icon = PICTURE_ICON.exec(markup)?.[0];
  if (icon) return readNodes(parse(markup.slice(icon.length), reading), reading);
  const [text = ''] = markup.split('\n\n', 1);
  const rest = mapProse(markup.slice(text.length), (prose) => prose.replace(ENDLESS_TAG, '$1\\<'));
  return [textBlock('paragraph', [{ text: text.trim() }]), ...readNodes(parse(rest, reading), reading)];
}

function readItem(item: ListItem, reading: Reading): EditorBlock[] {
  const [first, ...others] = item.children;
  const spans = first?.type === 'paragraph' ? readSpans(first.children, reading) : [];
  const below = readNodes(first?.type === 'paragraph' ? others : item.children, reading);
  // A to-do without words is no to-do to the parser.
  const emptyBox = /^\[([ xX])\]$/.exec(spansText(spans).trim())?.[1];
  if (emptyBox) return listItemBlocks(textBlock('to_do', [], { checked: emptyBox !== ' ' }), below);
  if (spans[0]) spans[0].text = spans[0].text.trimStart();
  const written = writtenMarks.get(item);
  const block =
    typeof item.checked === 'boolean'
      ? textBlock('to_do', spans, { checked: item.checked })
      : listItem(/^\d/.test(written ?? '') ? 'numbered-list' : 'bulleted-list', spans, written);
  return listItemBlocks(block, below);
}

function readParagraph({ children }: Paragraph, reading: Reading): EditorBlock[] {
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

const readSpans = (nodes: readonly PhrasingContent[], reading: Reading) =>
  readStars(readMarks(nodes, reading)).map((span) => ({ ...span, text: withStars(span.text) }));

function readMarks(nodes: readonly PhrasingContent[], reading: Reading, outer: Marks = {}): RichTextSpan[] {
  let marks = outer;
  const within = (children: PhrasingContent[], added: Marks) => readMarks(children, reading, { ...marks, ...added });
  const linkTo = (identifier: string) => reading.links.inline(reading.definitions.get(identifier) ?? '');
  return nodes.flatMap((node): RichTextSpan[] => {
    switch (node.type) {
      case 'text':
        // Bold nothing, unless it hides the digits of a card.
        return [{ ...marks, text: node.value.replace(/(?<!\*)\*{4}(?!\*|[ -]?(?:\*{4}[ -]?)*\d{2})/g, '') }];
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
      case 'linkReference': {
        if (reading.definitions.has(node.identifier)) return within(node.children, linkTo(node.identifier));
        const end = { full: `][${node.label}]`, collapsed: '][]', shortcut: ']' }[node.referenceType];
        return [{ ...marks, text: '[' }, ...within(node.children, {}), { ...marks, text: end }];
      }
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

const STARS = /(?<!\*)(\*\*)(?!\*)/;

/** Exporters write "**bold **next" and "a**`code`**b", whose stars Markdown leaves standing. */
function readStars(spans: readonly RichTextSpan[]): RichTextSpan[] {
  if (!spans.some(({ code, text }) => !code && STARS.test(text))) return [...spans];
  const parts = spans
    .flatMap((span) => (span.code ? [span] : span.text.split(STARS).map((text) => ({ ...span, text }))))
    .filter(({ text }) => text !== '');
  let start = -1;
  for (const [at, { code, text }] of parts.entries()) {
    if (text.includes('\n')) start = -1;
    if (code || text !== '**') continue;
    if (start === -1) {
      if (/^[^\s*]/.test(parts[at + 1]?.text ?? '')) start = at;
      continue;
    }
    for (const part of parts.slice(start, at + 1)) part.bold = true;
    for (const mark of [start, at]) parts[mark] = { text: '' };
    start = -1;
  }
  return parts.filter(({ text }) => text !== '');
}
