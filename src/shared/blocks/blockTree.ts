import type { EditorBlock } from '../records';
import { replaceAt } from './blockIdentity';
import { createBlockOfType, getNestedBlocks, isBlockLike, needsLine } from './blocks';

/** Where a block stands: in the page's own list, or in the nested list of its container. */
export interface BlockPlace {
  block: EditorBlock;
  siblings: EditorBlock[];
  container: EditorBlock | null;
}

export function findBlockPlace(
  blocks: EditorBlock[],
  blockId: string,
  container: EditorBlock | null = null,
): BlockPlace | null {
  const block = blocks.find((entry) => entry.id === blockId);
  if (block) return { block, siblings: blocks, container };
  for (const entry of blocks) {
    const nested = getNestedBlocks(entry);
    const place = nested.length > 0 ? findBlockPlace(nested, blockId, entry) : null;
    if (place) return place;
  }
  return null;
}

export function findBlock(blocks: EditorBlock[], blockId: string): EditorBlock | null {
  return findBlockPlace(blocks, blockId)?.block ?? null;
}

/** A block and all that it holds, such as the columns' blocks. */
export const withInnerBlocks = (block: EditorBlock): EditorBlock[] => [
  block,
  ...(Array.isArray(block.children) ? block.children : []).flatMap((child) =>
    'type' in child && 'id' in child ? withInnerBlocks(child as EditorBlock) : [],
  ),
];

/** The top-level block that is the given one or holds it at any depth. */
export function findTopBlock(blocks: readonly EditorBlock[], blockId: string): EditorBlock | null {
  return (
    blocks.find((block) => block.id === blockId) ??
    blocks.find((block) => findBlock(getNestedBlocks(block), blockId) !== null) ??
    null
  );
}

/** The container with another nested list; its own text stays in front. */
export function withNestedBlocks(container: EditorBlock, nested: EditorBlock[]): EditorBlock {
  const own = (container.children ?? []).filter((child) => !isBlockLike(child));
  const kept = nested.length === 0 && needsLine(container) ? [createBlockOfType('paragraph')] : nested;
  return { ...container, children: [...own, ...kept] };
}

/**
 * Changes the list that holds a block, at any depth, and gives the whole page's list.
 * The very same list comes back when the block is missing or `edit` changes nothing.
 */
export function editSiblings(
  blocks: EditorBlock[],
  blockId: string,
  edit: (siblings: EditorBlock[]) => EditorBlock[],
): EditorBlock[] {
  if (blocks.some((block) => block.id === blockId)) return edit(blocks);
  for (const [index, block] of blocks.entries()) {
    const nested = getNestedBlocks(block);
    if (nested.length === 0) continue;
    const next = editSiblings(nested, blockId, edit);
    if (next !== nested) return replaceAt(blocks, index, withNestedBlocks(block, next));
  }
  return blocks;
}

export function replaceBlock(blocks: EditorBlock[], blockId: string, next: EditorBlock): EditorBlock[] {
  return editSiblings(blocks, blockId, (siblings) => {
    const index = siblings.findIndex((block) => block.id === blockId);
    return siblings[index] === next ? siblings : replaceAt(siblings, index, next);
  });
}
