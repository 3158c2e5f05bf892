import { countListItems } from '../../shared/blocks/blocks';
import { traitsOf } from '../../shared/blocks/blockTypes';
import type { EditorBlock } from '../../shared/records';

export type Placement = 'above' | 'below';
export type Direction = 'up' | 'down';

/* Every operation gives a new list, or the very same list when nothing changes. */

export function insertBlocks(
  blocks: EditorBlock[],
  added: readonly EditorBlock[],
  anchorId?: string | null,
  placement: Placement = 'below',
): EditorBlock[] {
  if (added.length === 0) return blocks;
  const anchor = anchorId ? blocks.findIndex((block) => block.id === anchorId) : -1;
  if (anchor === -1) return [...blocks, ...added];
  return blocks.toSpliced(placement === 'above' ? anchor : anchor + 1, 0, ...added);
}

export function insertBlock(
  blocks: EditorBlock[],
  block: EditorBlock,
  anchorId?: string | null,
  placement: Placement = 'below',
): EditorBlock[] {
  return insertBlocks(blocks, [block], anchorId, placement);
}

/** The span from the first to the last selected block moves one step, unselected blocks between them included. */
export function moveBlockSelection(
  blocks: EditorBlock[],
  selectedIds: Iterable<string>,
  direction: Direction,
): EditorBlock[] {
  const selected = new Set(selectedIds);
  const first = blocks.findIndex((block) => selected.has(block.id));
  const last = blocks.findLastIndex((block) => selected.has(block.id));
  if (first === -1) return blocks;
  const neighbor = direction === 'up' ? blocks[first - 1] : blocks[last + 1];
  if (!neighbor) return blocks;
  const span = blocks.slice(first, last + 1);
  return direction === 'up'
    ? blocks.toSpliced(first - 1, span.length + 1, ...span, neighbor)
    : blocks.toSpliced(first, span.length + 1, neighbor, ...span);
}

export function moveBlockByOne(blocks: EditorBlock[], blockId: string, direction: Direction): EditorBlock[] {
  return moveBlockSelection(blocks, [blockId], direction);
}

/** The moved blocks stand together afterwards, in the order of the list. */
export function moveBlocksBeside(
  blocks: EditorBlock[],
  movedIds: readonly string[],
  besideId: string,
  placement: Placement,
): EditorBlock[] {
  const moved = pickBlocksById(blocks, movedIds);
  const isMoved = new Set(moved);
  const others = blocks.filter((block) => !isMoved.has(block));
  if (moved.length === 0 || !others.some((block) => block.id === besideId)) return blocks;
  const next = insertBlocks(others, moved, besideId, placement);
  return next.every((block, index) => block === blocks[index]) ? blocks : next;
}

export function getBlockIdRange(
  blocks: readonly EditorBlock[],
  anchorId: string | null,
  focusId: string | null,
): string[] {
  const anchor = blocks.findIndex((block) => block.id === anchorId);
  const focus = blocks.findIndex((block) => block.id === focusId);
  if (anchor === -1 || focus === -1) return [];
  return blocks.slice(Math.min(anchor, focus), Math.max(anchor, focus) + 1).map((block) => block.id);
}

export function pickBlocksById(blocks: readonly EditorBlock[], ids: readonly string[]): EditorBlock[] {
  if (ids.length === 0) return [];
  const wanted = new Set(ids);
  return blocks.filter((block) => wanted.has(block.id));
}

/** The number that each numbered item shows. */
export function numberListItems(blocks: readonly EditorBlock[]): Map<string, number> {
  const numbers = new Map<string, number>();
  const count = countListItems();
  for (const block of blocks) {
    const number = count(block);
    if (number > 0) numbers.set(block.id, number);
  }
  return numbers;
}

/** Each item stands on its own on the page. Readers are told of those in a row as one list, whose first item names the others. */
export function findLists(blocks: readonly EditorBlock[]): Map<string, string> {
  const lists = new Map<string, string>();
  let first: string | undefined;
  for (const { id, type } of blocks) {
    const others = first === undefined ? '' : `${lists.get(first)} ${itemIdOf(id)}`;
    first = traitsOf(type).item ? (first ?? id) : undefined;
    if (first !== undefined) lists.set(first, others);
  }
  return lists;
}

/** The element of an item. */
export const itemIdOf = (blockId: string): string => `item-${blockId}`;
