import { mergeText } from '../mergeText';
import type { EditorBlock } from '../records';
import { getNestedBlocks, getTextRuns } from './blocks';
import { replaceBlock, withInnerBlocks } from './blockTree';

type Blocks = readonly EditorBlock[];

const byId = (blocks: Blocks) => new Map(blocks.flatMap(withInnerBlocks).map((block) => [block.id, block]));

/**
 * Our version of a page as it was before in those lines that were edited here first and have waited, while others have
 * rewritten the same words; and these lines as we had them. A synced block keeps the words of both.
 */
export function giveWay(
  common: Blocks,
  ours: EditorBlock[],
  theirs: Blocks,
  mayHoldOurs: boolean,
  isEarlier: (block: EditorBlock) => boolean,
): [blocks: EditorBlock[], overtaken: EditorBlock[]] {
  const earlier = ours.filter((block) => block.type !== 'synced_block' && isEarlier(block)).flatMap(withInnerBlocks);
  if (earlier.length === 0) return [ours, []];
  const [before, later] = [byId(common), byId(theirs)];
  const overtaken = earlier.filter((own) => {
    const [was, stored] = [before.get(own.id), later.get(own.id)];
    return was && stored && !mergeText(getTextRuns(was), getTextRuns(own), getTextRuns(stored), mayHoldOurs);
  });
  const blocks = overtaken.reduce((version, own) => {
    const children = [...getTextRuns(before.get(own.id) ?? own), ...getNestedBlocks(own)];
    return replaceBlock(version, own.id, { ...own, children });
  }, ours);
  return [blocks, overtaken];
}
