import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { getNestedBlocks, getTextRuns, isSplittableTextBlock } from './blocks';
import { findBlockPlace } from './blockTree';
import { isWholeIn, shiftOffset } from './mergeText';
import { sliceTextRuns } from './splitMerge';
import { type BlockTextSelection, caretAt } from './textSelection';

type Blocks = readonly EditorBlock[];

const textOf = (line: EditorBlock) => runsToText(getTextRuns(line));
const isLine = (block: EditorBlock | undefined): block is EditorBlock =>
  block !== undefined && isSplittableTextBlock(block) && getNestedBlocks(block).length === 0;

const byId = (blocks: Blocks) => new Map(blocks.map((block) => [block.id, block]));

function joinLines(blocks: Blocks, firstId: string, secondId: string): Blocks {
  const [first, second] = [firstId, secondId].map((id) => blocks.find((block) => block.id === id));
  if (!first || !second) return blocks;
  const children = [...getTextRuns(first), ...getTextRuns(second)].filter(({ text }) => text !== '');
  return blocks.flatMap((block) => (block === second ? [] : block === first ? { ...first, children } : block));
}

function splitLine(blocks: Blocks, lineId: string, offset: number, next: EditorBlock): Blocks {
  return blocks.flatMap((line) => {
    if (line.id !== lineId) return line;
    const runs = getTextRuns(line);
    const rest = sliceTextRuns(runs, offset, Number.POSITIVE_INFINITY);
    return [
      { ...line, children: sliceTextRuns(runs, 0, offset) },
      { ...next, children: rest },
    ];
  });
}

/** The line after a split one. A second Enter leaves an empty line between the two parts. */
function findRest(blocks: Blocks, first: EditorBlock, isNew: (block: EditorBlock) => boolean) {
  const next = blocks
    .slice(blocks.indexOf(first) + 1)
    .find((block) => !isNew(block) || !isLine(block) || textOf(block) !== '');
  return isLine(next) && isNew(next) ? next : null;
}

/**
 * Lines that `changed` has split or joined, while `written` has other words in them, are split or joined in the same way
 * in `written` and in the version that both were made from. So those words stay where they were written.
 */
export function followLineBreaks(common: Blocks, changed: Blocks, written: Blocks): [Blocks, Blocks] {
  const [known, now, edited] = [byId(common), byId(changed), byId(written)];
  let versions: [Blocks, Blocks] = [common, written];
  const followOn = (follow: (blocks: Blocks, isWritten: boolean) => Blocks) => {
    versions = [follow(versions[0], false), follow(versions[1], true)];
  };
  for (const line of common) {
    const [kept, own] = [now.get(line.id), edited.get(line.id)];
    if (kept === line || !isLine(line)) continue;
    if (!kept) {
      const [joined, written] = versions;
      const before = joined[joined.findIndex(({ id }) => id === line.id) - 1];
      if (!isLine(before) || textOf(line) === '') continue;
      const holds = (blocks: Blocks, text: string) => {
        const first = blocks.find(({ id }) => id === before.id);
        return isLine(first) && isWholeIn(text, textOf(first));
      };
      const whole = textOf(before) + textOf(line);
      // Where both have joined the lines, neither has added the words of the second one.
      if (holds(changed, whole) && holds(written, own ? '' : whole))
        followOn((blocks) => joinLines(blocks, before.id, line.id));
      continue;
    }
    if (own === line || !isLine(own) || textOf(own) === textOf(line)) continue;
    const next = findRest(changed, kept, ({ id }) => !known.has(id) && !edited.has(id));
    if (!isLine(kept) || !next) continue;
    const whole = textOf(kept) + textOf(next);
    const offset = shiftOffset(textOf(kept).length, whole, textOf(line));
    if (offset === textOf(line).length || !isWholeIn(textOf(line), whole)) continue;
    const ownOffset = shiftOffset(offset, textOf(line), textOf(own));
    followOn((blocks, isWritten) => splitLine(blocks, line.id, isWritten ? ownOffset : offset, next));
  }
  return versions;
}

/** Where the caret belongs when its line was split, joined or removed from outside; null when it can stay. */
export function followCaret(
  before: EditorBlock[],
  after: EditorBlock[],
  { blockId, start: offset }: BlockTextSelection,
): BlockTextSelection | null {
  const [was, is] = [findBlockPlace(before, blockId), findBlockPlace(after, blockId)];
  if (!was || !isLine(was.block)) return null;
  const text = textOf(was.block);
  if (is) {
    const next = findRest(is.siblings, is.block, ({ id }) => !findBlockPlace(before, id));
    const first = textOf(is.block);
    if (!next || !isWholeIn(text, first + textOf(next))) return null;
    const behind = shiftOffset(offset, text, first + textOf(next)) - first.length;
    return behind > 0 ? caretAt(next.id, behind) : null;
  }
  const above = was.siblings.slice(0, was.siblings.indexOf(was.block));
  const place = above.findLast(({ id }) => findBlockPlace(after, id));
  const joined = place && findBlockPlace(after, place.id)?.block;
  if (!joined) return null;
  const start = above.slice(above.indexOf(place)).map(textOf).join('');
  return caretAt(
    joined.id,
    isWholeIn(start + text, textOf(joined))
      ? shiftOffset(start.length + offset, start + text, textOf(joined))
      : textOf(joined).length,
  );
}
