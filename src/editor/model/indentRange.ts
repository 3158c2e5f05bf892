import { editSiblings } from '../../shared/blocks/blockTree';
import type { EditorBlock } from '../../shared/records';
import { indentListBlock } from './splitMerge';
import { blocksInRange, type TextRange } from './textRange';

/** Indents each list item with a selected line; the very same list when no indent changes. */
export const indentListsInRange = (blocks: EditorBlock[], range: TextRange, delta: 1 | -1): EditorBlock[] =>
  blocksInRange(blocks, range).reduce(
    (next, { id }) => editSiblings(next, id, (siblings) => indentListBlock(siblings, id, delta) ?? siblings),
    blocks,
  );
