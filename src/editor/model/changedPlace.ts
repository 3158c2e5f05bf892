import { areSameBlocks, blockToJson, sameBlock } from '../../shared/blocks/blockIdentity';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import { findBlockPlace } from '../../shared/blocks/blockTree';
import type { EditorBlock } from '../../shared/records';

/** Whether one sees a change from a block: it has changed itself, or something else stands above or below it. */
export function isChangedAt(blockId: string, before: EditorBlock[], after: EditorBlock[]): boolean {
  const [was, is] = [before, after].map((blocks) => {
    const { block, siblings = [] } = findBlockPlace(blocks, blockId) ?? {};
    if (!block) return null;
    const index = siblings.indexOf(block);
    return [siblings[index - 1]?.id, blockToJson(block), siblings[index + 1]?.id].join();
  });
  return was !== is;
}

/**
 * Where a change is seen first: the block that came, has changed or stands elsewhere, as deep as it lies, or the one above
 * what has gone.
 */
export function findChange(before: EditorBlock[], after: EditorBlock[]): EditorBlock | undefined {
  const at = after.findIndex((block, index) => !sameBlock(block, before[index]));
  const [was, is] = at < 0 ? [before[after.length]] : [before[at], after[at]];
  if (!is) return after.at(-1);
  if (was?.id === is.id) return findInside(was, is) ?? is;
  if (!was || !before.some(({ id }) => id === is.id)) return is;
  const place = after.findIndex(({ id }) => id === was.id);
  if (place < 0) return after[at - 1] ?? is;
  return place === at + 1 ? is : after[place];
}

function findInside(was: EditorBlock, is: EditorBlock): EditorBlock | undefined {
  const [before, after] = [getNestedBlocks(was), getNestedBlocks(is)];
  return areSameBlocks(before, after) ? undefined : findChange(before, after);
}
