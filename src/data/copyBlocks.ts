import { createBlockId } from './blockContent';
import { asRecord, isPlainRecord, nonEmptyText } from './jsonRecord';
import type { EditorBlock, RichTextSpan } from './records';

const isBlock = (value: EditorBlock | RichTextSpan): value is EditorBlock =>
  isPlainRecord(value) && typeof value.id === 'string' && typeof value.type === 'string';

function copyBlock(block: EditorBlock): EditorBlock {
  const copy: EditorBlock = { ...block, id: createBlockId() };
  if (block.children) copy.children = block.children.map((child) => (isBlock(child) ? copyBlock(child) : child));
  // The copy of an inline database shows the same database.
  if (block.type === 'database') {
    const properties = asRecord(block.properties);
    copy.properties = { ...properties, _databaseReferenced: nonEmptyText(properties._databaseReferenced) ?? block.id };
  }
  return copy;
}

/** The same blocks under new ids: two pages that share an id would write into each other's text. */
export const copyBlocks = (blocks: readonly EditorBlock[]): EditorBlock[] => blocks.filter(isBlock).map(copyBlock);
