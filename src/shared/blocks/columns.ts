import { generateUuid } from '../ids';
import type { EditorBlock } from '../records';
import { createBlockOfType, getNestedBlocks, getTextRuns } from './blocks';
import { traitsOf } from './blockTypes';

/** Columns stand side by side in a list of columns. Neither has a text of its own. */
export const isColumnFrame = ({ type }: EditorBlock): boolean => type === 'column_list' || type === 'column';

export function columnAround(block: EditorBlock, id = generateUuid()): EditorBlock {
  return { id, type: 'column', children: [block] };
}

/** Where the caret goes when a block is to be written in: of columns and synced blocks, the first or the last block in them. */
export function blockForCaret(block: EditorBlock, atEnd: boolean): EditorBlock {
  const inside = traitsOf(block.type).caret === 'inside' ? getNestedBlocks(block).at(atEnd ? -1 : 0) : undefined;
  return inside ? blockForCaret(inside, atEnd) : block;
}

/**
 * Columns as the editor works with them, whoever wrote them: a list holds columns, and a column blocks, at least one to
 * write in. New ids follow from the stored ones, so that the same content always reads the same.
 */
export function normalizeColumns(block: EditorBlock): EditorBlock {
  if (!isColumnFrame(block)) return block;
  const runs = getTextRuns(block);
  const nested = getNestedBlocks(block);
  const hasText = runs.some((run) => run.text !== '');
  const own = { ...createBlockOfType('paragraph'), id: `${block.id}-text`, ...(hasText && { children: runs }) };
  const blocks = hasText || nested.length === 0 ? [own, ...nested] : nested;
  if (block.type === 'column') return { ...block, children: blocks };
  const columns = blocks.map((entry) => (entry.type === 'column' ? entry : columnAround(entry, `${entry.id}-column`)));
  return { ...block, children: columns };
}
