import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { getNestedBlocks, getTextRuns, isSplittableTextBlock } from './blocks';
import { findBlockPlace } from './blockTree';
import { isMostlyIn, isWholeIn, shiftOffset } from './mergeText';
import { sliceTextRuns } from './splitMerge';
import { type BlockTextSelection, caretAt } from './textSelection';

type Blocks = readonly EditorBlock[];

/** Comparing texts takes time, and thousands of lines may have been pasted. */
const MOST_NEW_LINES = 10;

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

/**
 * The line in which a text ends that began in `first`: that line itself, or a new one below it that holds the rest since
 * the line was split. Other new lines may have been written between the two.
 */
function findEnd(
  blocks: Blocks,
  first: EditorBlock,
  isNew: (block: EditorBlock) => boolean,
  isWhole: (text: string) => boolean,
): EditorBlock | null {
  if (isWhole(textOf(first))) return first;
  const below = blocks.indexOf(first) + 1;
  for (const next of blocks.slice(below, below + MOST_NEW_LINES)) {
    if (!isLine(next) || !isNew(next)) return null;
    if (textOf(next) !== '' && isWhole(textOf(first) + textOf(next))) return next;
  }
  return null;
}

/**
 * Lines that one side has split or joined are split or joined in the same way in all three versions. So the words that the
 * other side has written in them stay where they were written.
 */
export function followLineBreaks(common: Blocks, ours: Blocks, theirs: Blocks): Blocks[] {
  let versions = [common, ours, theirs];
  let [known, ...sides] = versions.map(byId);
  const followOn = (follow: (blocks: Blocks) => Blocks) => {
    versions = versions.map(follow);
    [known, ...sides] = versions.map(byId);
  };
  const isNew = ({ id }: EditorBlock) => !known?.has(id) && !sides.every((side) => side.has(id));

  for (let at = 0; at < (versions[0]?.length ?? 0); at += 1) {
    const line = versions[0]?.[at];
    if (!isLine(line)) continue;
    const text = textOf(line);
    if (sides.every((side) => side.has(line.id))) {
      const splits = sides.flatMap((side, index) => {
        const first = side.get(line.id);
        if (!isLine(first) || textOf(first) === text) return [];
        const next = findEnd(versions[index + 1] ?? [], first, isNew, (later) => isWholeIn(text, later));
        if (!next || next === first) return [];
        return { offset: shiftOffset(textOf(first).length, textOf(first) + textOf(next), text), next };
      });
      const [split] = splits.sort((one, other) => one.offset - other.offset);
      if (!split) continue;
      followOn((blocks) => {
        const kept = blocks.find(({ id }) => id === line.id);
        if (!kept || blocks.includes(split.next)) return blocks;
        return splitLine(blocks, line.id, shiftOffset(split.offset, text, textOf(kept)), split.next);
      });
    } else if (text !== '') {
      const isJoinedTo = (before: EditorBlock) =>
        sides.every((side, index) => {
          const first = side.get(before.id);
          if (!isLine(first) || side.has(line.id)) return isLine(first);
          // Words may be gone from either line, or all of the first one when its break was deleted with it.
          const isJoined = (later: string) => isMostlyIn(textOf(before) + text, later, textOf(before).length);
          return findEnd(versions[index + 1] ?? [], first, isNew, isJoined) !== null;
        });
      // An empty line of the other side may have come between the two.
      let above = at - 1;
      let before = versions[0]?.[above];
      while (isLine(before) && textOf(before) === '' && !isJoinedTo(before)) {
        above -= 1;
        before = versions[0]?.[above];
      }
      if (!isLine(before) || !isJoinedTo(before)) continue;
      const { id } = before;
      followOn((blocks) => joinLines(blocks, id, line.id));
      // Behind the words that it has now, the line before may be split.
      at = above - 1;
    }
  }
  return versions;
}

/** Where the caret belongs when its line was split, joined or removed from outside; null when it can stay. */
export function followCaret(
  before: EditorBlock[],
  after: EditorBlock[],
  { blockId, start }: BlockTextSelection,
): BlockTextSelection | null {
  const was = findBlockPlace(before, blockId);
  if (!was || !isLine(was.block)) return null;
  const lines = was.siblings.slice(0, was.siblings.indexOf(was.block) + 1);
  const isKept = findBlockPlace(after, blockId) !== null;
  let earlier = '';
  for (const line of isKept ? [was.block] : lines.toReversed()) {
    earlier = textOf(line) + earlier;
    const place = findBlockPlace(after, line.id);
    if (!place) continue;
    const first = textOf(place.block);
    // Nothing was joined to a line that is as it was, but an empty one may stand before the line that was joined.
    if (!isKept && first !== '' && first === textOf(line)) break;
    const lineStart = earlier.length - textOf(was.block).length;
    const isThere = (later: string) => (isKept ? isWholeIn(earlier, later) : isMostlyIn(earlier, later, lineStart));
    const end = findEnd(place.siblings, place.block, ({ id }) => !findBlockPlace(before, id), isThere);
    if (!end) continue;
    const offset = shiftOffset(lineStart + start, earlier, end === place.block ? first : first + textOf(end));
    if (offset > first.length) return caretAt(end.id, offset - first.length);
    return isKept ? null : caretAt(line.id, offset);
  }
  const above = isKept ? undefined : lines.findLast(({ id }) => findBlockPlace(after, id));
  const end = above && findBlockPlace(after, above.id)?.block;
  return end ? caretAt(end.id, textOf(end).length) : null;
}
