import { parseBlockList } from '../../../src/shared/blockContent';
import { isPlainRecord } from '../../../src/shared/json';

/** What the text of a page holds beside one inline database. */
export interface TextBeside {
  /** The other blocks as JSON, or all of a text that is no list of them. */
  others: string;
  isBlockList: boolean;
  heldDatabase: boolean;
}

function withoutBlock(blocks: unknown[], id: string): unknown[] {
  return blocks.flatMap((block) => {
    if (!isPlainRecord(block)) return [block];
    if (block.id === id) return [];
    return [Array.isArray(block.children) ? { ...block, children: withoutBlock(block.children, id) } : block];
  });
}

const holdsBlock = (blocks: unknown[], id: string): boolean =>
  blocks.some(
    (block) =>
      isPlainRecord(block) && (block.id === id || (Array.isArray(block.children) && holdsBlock(block.children, id))),
  );

/** The other blocks; null when it is none of them, as where a link leads to it. */
const blocksBeside = (blocks: unknown[], id: string): unknown[] | null =>
  holdsBlock(blocks, id) ? withoutBlock(blocks, id) : null;

export function textBeside(content: string | null, databaseId: string): TextBeside {
  const blocks = parseBlockList(content);
  const isBlockList = blocks.length > 0 || ['', '[]'].includes((content ?? '').trim());
  const others = blocksBeside(blocks, databaseId);
  return {
    others: isBlockList ? JSON.stringify(others ?? blocks) : (content ?? ''),
    isBlockList,
    heldDatabase: others !== null,
  };
}
