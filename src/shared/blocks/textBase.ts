import type { EditorBlock } from '../records';
import { blockToJson } from './blockIdentity';

/** Places of equal blocks in the text itself, from the first to the last. */
type Span = [first: number, last: number];

/** The text that a page's text was made from, without repeating what both have in common. */
export function packTextBase(base: readonly EditorBlock[], text: readonly EditorBlock[]): (EditorBlock | Span)[] {
  const places = new Map(text.map((block, place) => [blockToJson(block), place]));
  const packed: (EditorBlock | Span)[] = [];
  for (const block of base) {
    const place = places.get(blockToJson(block));
    const last = packed.at(-1);
    if (place === undefined) packed.push(block);
    else if (Array.isArray(last) && last[1] === place - 1) last[1] = place;
    else packed.push([place, place]);
  }
  return packed;
}
