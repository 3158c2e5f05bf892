import { createBlockId } from './blockContent';
import { asRecord, isPlainRecord, nonEmptyText } from './json';
import type { EditorBlock, RichTextSpan } from './records';

const isBlock = (value: EditorBlock | RichTextSpan): value is EditorBlock =>
  isPlainRecord(value) && typeof value.id === 'string' && typeof value.type === 'string';

function copyBlock(block: EditorBlock, finish: (copy: EditorBlock, original: EditorBlock) => EditorBlock): EditorBlock {
  const copy: EditorBlock = { ...block, id: createBlockId() };
  if (block.children)
    copy.children = block.children.map((child) => (isBlock(child) ? copyBlock(child, finish) : child));
  return finish(copy, block);
}

/** The same blocks under new ids; `renamed` learns which became which. */
export function withNewIds(blocks: readonly EditorBlock[], renamed = new Map<string, string>()): EditorBlock[] {
  return blocks.filter(isBlock).map((block) =>
    copyBlock(block, (copy, original) => {
      renamed.set(original.id, copy.id);
      return copy;
    }),
  );
}

/** The copy of an inline database shows the same database. */
function referToDatabase(copy: EditorBlock, original: EditorBlock): EditorBlock {
  if (original.type !== 'database') return copy;
  const properties = asRecord(original.properties);
  const database = nonEmptyText(properties._databaseReferenced) ?? original.id;
  return { ...copy, properties: { ...properties, _databaseReferenced: database } };
}

/** The same blocks under new ids: two pages that share an id would write into each other's text. */
export const copyBlocks = (blocks: readonly EditorBlock[]): EditorBlock[] =>
  blocks.filter(isBlock).map((block) => copyBlock(block, referToDatabase));
