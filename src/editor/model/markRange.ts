/*
 * Marks and colors the selected text of one or several blocks, nested ones included. `changeRuns`
 * rebuilds the tree and hands each selected run with text to a callback; the exported edits differ
 * in what that callback does, and `runsInRange` borrows the same walk merely to collect. Toggling
 * walks twice: first to learn whether all runs have the mark, then to change them.
 */
import { getNestedBlocks, getTextRuns, joinsText } from '../../shared/blocks/blocks';
import { withNestedBlocks } from '../../shared/blocks/blockTree';
import type { ColorToken } from '../../shared/contentColors';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import type { RichTextMark } from '../text/richTextMarks';
import { joinRuns, runsLength, sliceTextRuns } from './splitMerge';
import { blocksInRange, hasTextAtEnds, isClosed, type TextRange } from './textRange';

/** The blocks with each selected stretch of text changed. Code and captions stay as they are. */
function changeRuns(
  blocks: EditorBlock[],
  range: TextRange,
  change: (run: RichTextSpan) => RichTextSpan,
): EditorBlock[] {
  const { first, last } = range;
  // Holds the block objects themselves, so `visit` has to ask about the `block` it was given:
  // `visited` may be a copy and would not be found.
  const inRange = new Set(blocksInRange(blocks, range));
  const visit = (block: EditorBlock): EditorBlock => {
    const nested = isClosed(block) ? [] : getNestedBlocks(block);
    const visited = nested.length > 0 ? withNestedBlocks(block, nested.map(visit)) : block;
    const runs = getTextRuns(block);
    const length = runsLength(runs);
    if (!inRange.has(block) || !joinsText(block) || length === 0) return visited;
    // Offsets count in the first and last block; blocks between are taken whole. From 2 in `abcd`
    // to 1 in `xyz` changes `cd` and `x`.
    const from = block.id === first.blockId ? first.offset : 0;
    const to = block.id === last.blockId ? last.offset : length;
    const selected = sliceTextRuns(runs, from, to).map((run) => (run.text === '' ? run : change(run)));
    const text = joinRuns(sliceTextRuns(runs, 0, from), selected, sliceTextRuns(runs, to, length));
    return { ...visited, children: [...text, ...getNestedBlocks(visited)] };
  };
  return blocks.map(visit);
}

/** The selected stretches of text. */
export function runsInRange(blocks: EditorBlock[], range: TextRange): RichTextSpan[] {
  const runs: RichTextSpan[] = [];
  changeRuns(blocks, range, (run) => {
    runs.push(run);
    return run;
  });
  return runs;
}

/** Takes the mark from the text when all of it has it; otherwise gives it to all. */
export function toggleMarkInRange(blocks: EditorBlock[], range: TextRange, mark: RichTextMark): EditorBlock[] {
  if (!hasTextAtEnds(blocks, range)) return blocks;
  // The walk skips empty runs, so one without the mark cannot turn this false.
  const hasAll = runsInRange(blocks, range).every((run) => run[mark] === true);
  return changeRuns(blocks, range, ({ [mark]: _old, ...run }) => (hasAll ? run : { ...run, [mark]: true }));
}

export function colorTextInRange(blocks: EditorBlock[], range: TextRange, color: ColorToken | null): EditorBlock[] {
  if (!hasTextAtEnds(blocks, range)) return blocks;
  return changeRuns(blocks, range, ({ textColor: _old, ...run }) => (color ? { ...run, textColor: color } : run));
}
