import { isNestedBlock, listItemBlocks, spansOf, textBlock, tidySpans } from './blockBuilders';
import { countListItems } from './blocks/blocks';
import { asRecord } from './json';
import type { EditorBlock, JsonRecord, RichTextSpan } from './records';

/** What stood before the words of a list item where it came from, such as "12. ". */
interface ReadItem extends EditorBlock {
  written?: string;
}

/** An item as a text brings it. Among its neighbors, `keepNumbers` tells whether it is one here too. */
export const listItem = (
  type: 'numbered-list' | 'bulleted-list',
  spans: readonly RichTextSpan[],
  written: string,
  properties?: JsonRecord,
): ReadItem => ({ ...textBlock(type, spans, properties), written });

/** The line of text that an item is without its list, and what the item held. */
function withoutList({ written = '', ...item }: ReadItem): EditorBlock[] {
  const { indent: _none, ...properties } = asRecord(item.properties);
  const children = tidySpans([{ text: written }, ...spansOf(item)]);
  return listItemBlocks(
    { ...item, type: 'paragraph', properties, children },
    (item.children ?? []).filter(isNestedBlock),
  );
}

/**
 * A list numbers its items itself, and would make "1. War begins" of "1914. War begins". So an item stays one only where
 * its list shows the number or the sign that was written. `above` are the blocks that the list may go on from.
 */
export function keepNumbers(blocks: readonly ReadItem[], above: readonly EditorBlock[] = []): EditorBlock[] {
  const count = countListItems();
  for (const block of above) count(block);
  return blocks.flatMap((block) => {
    const number = count(block);
    const { written, ...item } = block;
    if (written === undefined) return block;
    if ((number > 0 ? [`${number}.`] : ['-', '*', '•']).includes(written.trim())) return item;
    const lines = withoutList(block);
    for (const line of lines) count(line);
    return lines;
  });
}

const ROMAN_SIGNS = 'm cm d cd c xc l xl x ix v iv i'.split(' ');
const ROMAN_VALUES = [1000, 900, 500, 400, 100, 90, 50, 40, 10, 9, 5, 4, 1];

function toRoman(number: number): string {
  const at = ROMAN_VALUES.findIndex((value) => value <= number);
  return at === -1 ? '' : ROMAN_SIGNS[at] + toRoman(number - (ROMAN_VALUES[at] ?? 0));
}

const toLetters = (number: number): string =>
  number > 0 ? toLetters(Math.floor((number - 1) / 26)) + String.fromCharCode(97 + ((number - 1) % 26)) : '';

/** What a web page shows before an item of a numbered list, whose `type` says how it counts. */
export function markupNumber(number: number, type: string): string {
  const kind = type.toLowerCase();
  const signs = (kind === 'a' && toLetters(number)) || (kind === 'i' && toRoman(number)) || String(number);
  return `${type === kind ? signs : signs.toUpperCase()}. `;
}
