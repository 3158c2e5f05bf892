import { generateUuid } from './ids';

import { asRecord, isPlainRecord, nonEmptyText } from './json';
import type { EditorBlock, RichTextSpan } from './records';

const isBlock = (value: EditorBlock | RichTextSpan): value is EditorBlock =>
  isPlainRecord(value) && typeof value.id === 'string' && typeof value.type === 'string';

function copyBlock(block: EditorBlock): EditorBlock {
  const copy: EditorBlock = { ...block, id: generateUuid() };
  if (block.children) copy.children = block.children.map((child) => (isBlock(child) ? copyBlock(child) : child));
  return markDatabaseCopy(copy, block);
}

/**
 * Marks the copy of an inline database with its source. When the block is stored, the server gives it columns, views and
 * rows of its own. A block that only refers to a database goes on referring to it.
 */
export function markDatabaseCopy(copy: EditorBlock, original: EditorBlock): EditorBlock {
  const properties = asRecord(copy.properties);
  if (original.type !== 'database' || copy.id === original.id || nonEmptyText(properties._databaseReferenced))
    return copy;
  return { ...copy, properties: { ...properties, _copyOf: original.id } };
}

/** The same blocks under new ids: two pages that share an id would write into each other's text. */
export const copyBlocks = (blocks: readonly EditorBlock[]): EditorBlock[] => blocks.filter(isBlock).map(copyBlock);
