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

/** One version of the page. Both are changed in place, or thousands of line breaks would take seconds. */
interface Version {
  blocks: EditorBlock[];
  known: Map<string, EditorBlock>;
}

function replaceLine({ blocks, known }: Version, line: EditorBlock, ...lines: EditorBlock[]): void {
  blocks.splice(blocks.indexOf(line), 1, ...lines);
  known.delete(line.id);
  for (const next of lines) known.set(next.id, next);
}

function joinLines(version: Version, firstId: string, secondId: string): void {
  const [first, second] = [firstId, secondId].map((id) => version.known.get(id));
  if (!first || !second) return;
  const children = [...getTextRuns(first), ...getTextRuns(second)].filter(({ text }) => text !== '');
  replaceLine(version, first, { ...first, children });
  replaceLine(version, second);
}

function splitLine(version: Version, line: EditorBlock, offset: number, next: EditorBlock): void {
  const runs = getTextRuns(line);
  const rest = sliceTextRuns(runs, offset, Number.POSITIVE_INFINITY);
  const first = { ...line, children: sliceTextRuns(runs, 0, offset) };
  replaceLine(version, line, first, { ...next, children: rest });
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
export function followLineBreaks(...pages: [common: Blocks, ours: Blocks, theirs: Blocks]): EditorBlock[][] {
  const versions = pages.map((blocks): Version => ({ blocks: [...blocks], known: byId(blocks) }));
  const [common, ...sides] = versions;
  if (!common) return [];
  const isNew = ({ id }: EditorBlock) => !common.known.has(id) && !sides.every(({ known }) => known.has(id));

  for (let at = 0; at < common.blocks.length; at += 1) {
    const line = common.blocks[at];
    // In a damaged page two blocks may have one id.
    if (!isLine(line) || common.known.get(line.id) !== line) continue;
    const text = textOf(line);
    if (sides.every(({ known }) => known.has(line.id))) {
      const splits = sides.flatMap(({ blocks, known }) => {
        const first = known.get(line.id);
        if (!isLine(first) || textOf(first) === text) return [];
        const next = findEnd(blocks, first, isNew, (later) => isWholeIn(text, later));
        if (!next || next === first) return [];
        return { offset: shiftOffset(textOf(first).length, textOf(first) + textOf(next), text), next };
      });
      const [split] = splits.sort((one, other) => one.offset - other.offset);
      if (!split) continue;
      for (const version of versions) {
        const kept = version.known.get(line.id);
        if (!kept || version.known.has(split.next.id)) continue;
        splitLine(version, kept, shiftOffset(split.offset, text, textOf(kept)), split.next);
      }
    } else if (text !== '') {
      const isJoinedTo = (before: EditorBlock) =>
        sides.every(({ blocks, known }) => {
          const first = known.get(before.id);
          if (!isLine(first) || known.has(line.id)) return isLine(first);
          // Words may be gone from either line, or all of the first one when its break was deleted with it.
          const isJoined = (later: string) => isMostlyIn(textOf(before) + text, later, textOf(before).length);
          return findEnd(blocks, first, isNew, isJoined) !== null;
        });
      // An empty line of the other side may have come between the two.
      let above = at - 1;
      let before = common.blocks[above];
      while (isLine(before) && textOf(before) === '' && !isJoinedTo(before)) {
        above -= 1;
        before = common.blocks[above];
      }
      if (!isLine(before) || !isJoinedTo(before)) continue;
      for (const version of versions) joinLines(version, before.id, line.id);
      // Behind the words that it has now, the line before may be split.
      at = above - 1;
    }
  }
  return versions.map(({ blocks }) => blocks);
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
