import { isItem, isNestedBlock, listItemBlocks, spansOf, spansText, textBlock, tidySpans } from './blockBuilders';
import { countListItems, getIndent, isListBlock } from './blocks/blocks';
import { asRecord } from './json';
import type { EditorBlock, JsonRecord, RichTextSpan } from './records';

/** What stood before the words of a list item where it came from, such as "12. ". */
interface ReadItem extends EditorBlock {
  written?: string | undefined;
}

/** An item whose mark can say something. Among its neighbors, `keepNumbers` tells whether it is one here too. */
export const listItem = (
  type: 'numbered-list' | 'bulleted-list',
  spans: readonly RichTextSpan[],
  written: string | undefined,
  properties?: JsonRecord,
): ReadItem => ({ ...textBlock(type, spans, properties), written });

/** The line of text that an item is without its list, and what the item held. */
function withoutList({ written = '', ...item }: ReadItem): EditorBlock[] {
  const children = tidySpans([{ text: written }, ...spansOf(item)]);
  return listItemBlocks({ ...item, type: 'paragraph', children }, (item.children ?? []).filter(isNestedBlock));
}

/** Items with the same kind of mark that follow each other on one level. */
interface WrittenList {
  sign: string;
  items: ReadItem[];
  /** Bullets with another sign stand beside it. */
  isMixed: boolean;
}

/** Before such words, a sign says something itself: less or more of it, or born. */
const MEANINGS: Readonly<Record<string, RegExp>> = {
  '-': /^(?=\P{L}*\d)\P{L}+\p{L}{0,3}$/u,
  '+': /^\P{L}*\d/u,
  '*': /^(?=\d).{0,14}\b(?:1\d|20)\d\d\b/,
};

const numberOf = ({ written = '' }: ReadItem) => /-?\d+/.exec(written)?.[0];

/** Whether the marks say more than that this is a list. `next` is the number with which it would go on from the one above. */
function saysMore({ sign, items, isMixed }: WrittenList, next: number): boolean {
  const first = items[0] && numberOf(items[0]);
  if (first) {
    const start = first === String(next) ? next : 1;
    return items.some((item, at) => numberOf(item) !== String(start + at));
  }
  // A plus alone adds to the line above, and those beside a minus speak for something.
  if (sign === '+' && (isMixed || items.length === 1)) return true;
  return items.every((item) => MEANINGS[sign]?.test(spansText(spansOf(item))));
}

/**
 * A list numbers its items itself, and would make "1. War begins" of "1914. War begins". So it stays one if its numbers
 * count up from one, or are all ones, and is text as a whole if its marks say something else. `above` are the blocks whose
 * list the first one may go on with.
 */
export function keepNumbers(blocks: readonly ReadItem[], above: readonly EditorBlock[] = []): EditorBlock[] {
  const lists: WrittenList[] = [];
  const open = new Map<number, WrittenList>();
  for (const block of blocks) {
    const level = getIndent(block);
    for (const other of open.keys()) if (other > level) open.delete(other);
    if (!isListBlock(block)) {
      open.delete(level);
      continue;
    }
    const sign = (block.written ?? '').replace(/\d+/, '').trim();
    const list = open.get(level);
    const last = list?.items.at(-1);
    const beginsAnew = numberOf(block) === '1' && last && numberOf(last) !== '0';
    if (list?.sign === sign && !beginsAnew) {
      list.items.push(block);
      continue;
    }
    const isMixed = last !== undefined && !numberOf(last) && !numberOf(block);
    if (list && isMixed) list.isMixed = true;
    const begun = { sign, items: [block], isMixed };
    lists.push(begun);
    open.set(level, begun);
  }
  const count = countListItems();
  for (const block of above) count(block);
  const [first] = blocks;
  const next = first ? count(first) : 0;
  const texts = new Set(
    lists.filter((list) => saysMore(list, list.items[0] === first ? next : 1)).flatMap(({ items }) => items),
  );
  return blocks.flatMap((block) => {
    if (texts.has(block)) return withoutList(block);
    const { written: _mark, ...item } = block;
    return item;
  });
}

export function withIndent({ properties, ...block }: EditorBlock, indent: number): EditorBlock {
  const { indent: _old, ...rest } = asRecord(properties);
  if (indent > 0) return { ...block, properties: { ...rest, indent } };
  return Object.keys(rest).length > 0 ? { ...block, properties: rest } : block;
}

/** The blocks without the white space that stood before the first line of text, and so before all of them. */
function withoutMargin(blocks: readonly EditorBlock[]): EditorBlock[] {
  const textOf = (block: EditorBlock) => spansOf(block)[0]?.text ?? '';
  const first = blocks.find(({ type }) => type === 'paragraph');
  const margin = first ? textOf(first).length - textOf(first).trimStart().length : 0;
  return blocks.map((block) => {
    if (margin === 0 || block.type !== 'paragraph') return block;
    const [run, ...others] = block.children ?? [];
    const text = textOf(block).replace(/^\s+/, (space) => space.slice(margin));
    return { ...block, children: [{ ...run, text }, ...others] };
  });
}

/**
 * Blocks that were read one after the other, with the levels on which they stood. Inner items follow theirs, indented. An
 * item holds what is below it where other blocks are among that, which would end its list.
 */
export function placeInItems(blocks: readonly EditorBlock[]): EditorBlock[] {
  let at = 0;
  const takeDeeper = (level: number): EditorBlock[] => {
    const taken: EditorBlock[] = [];
    for (let block = blocks[at]; block && getIndent(block) > level; block = blocks[at]) {
      at += 1;
      const depth = getIndent(block) - level - 1;
      const below = isListBlock(block) ? takeDeeper(getIndent(block)) : [];
      const placed = withIndent(block, isItem(block) ? depth : 0);
      const all = below.every(isItem)
        ? [placed, ...below.map((item) => withIndent(item, getIndent(item) + depth + 1))]
        : listItemBlocks(placed, withoutMargin(below));
      for (const one of all) taken.push(one);
    }
    return taken;
  };
  return takeDeeper(-1);
}

function wholeNumber(text: string | null, otherwise: number): number {
  const number = Number.parseInt(text ?? '', 10);
  return Number.isNaN(number) ? otherwise : number;
}

/**
 * What a web page shows before the items of a list that counts from `start`; `values` are the numbers that items set
 * themselves. Letters and Roman numbers are only its style, so there the items are counted as in a list here.
 */
export function markupNumbers(type: string | null, start: string | null, values: readonly (string | null)[]): string[] {
  const isStyled = /^[ai]$/i.test(type ?? '');
  let next = isStyled ? 1 : wholeNumber(start, 1);
  return values.map((value) => {
    const number = isStyled ? next : wholeNumber(value, next);
    next = number + 1;
    return `${number}. `;
  });
}
