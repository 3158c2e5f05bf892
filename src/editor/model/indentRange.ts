import { getNestedBlocks } from '../../shared/blocks/blocks';
import { editSiblings } from '../../shared/blocks/blockTree';
import type { EditorBlock } from '../../shared/records';
import { indentListBlock } from './splitMerge';
import { isClosed, type TextRange } from './textRange';

/** Indents each list item that the range reaches; the very same list when no indent changes. */
export function indentListsInRange(blocks: EditorBlock[], { first, last }: TextRange, delta: 1 | -1): EditorBlock[] {
  let next = blocks;
  let isInside = false;
  const visit = (block: EditorBlock): void => {
    const { id } = block;
    const isSelected = isInside || id === first.blockId;
    isInside = isSelected && id !== last.blockId;
    if (isSelected) next = editSiblings(next, id, (siblings) => indentListBlock(siblings, id, delta) ?? siblings);
    if (!isClosed(block)) getNestedBlocks(block).forEach(visit);
  };
  blocks.forEach(visit);
  return next;
}
