import {
  createBlockOfType,
  getNestedBlocks,
  getTextRuns,
  getToggleContent,
  isFramedBlock,
  isSplittableTextBlock,
  isToggleOpen,
  joinsText,
} from '../../shared/blocks/blocks';
import { editSiblings, findBlock, findBlockPlace, replaceBlock, withNestedBlocks } from '../../shared/blocks/blockTree';
import { caretAt } from '../../shared/blocks/textSelection';
import { asRecord } from '../../shared/json';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { holdsOnlyText, joinRuns, runsLength, type StructuralChange, sliceTextRuns } from './splitMerge';

/** One end of a selection: a place in a block's text, or a whole block with all that it holds. */
interface RangeEnd {
  blockId: string;
  offset: number;
  isWhole?: boolean;
}

/** A selection over several blocks, at any depth of the page, or over a whole one. */
export interface TextRange {
  first: RangeEnd;
  last: RangeEnd;
}

/** What a closed toggle hides is selected only with its whole heading. */
export const isClosed = (block: EditorBlock) => block.type === 'toggle' && !isToggleOpen(block);

/** The blocks with a selected line, at any depth. One before whose first letter the selection ends is not among them. */
export function blocksInRange(blocks: EditorBlock[], { first, last }: TextRange): EditorBlock[] {
  const shown = (block: EditorBlock): EditorBlock[] => [
    block,
    ...(isClosed(block) ? [] : getNestedBlocks(block).flatMap(shown)),
  ];
  let isInside = false;
  return blocks.flatMap(shown).filter(({ id }) => {
    const [isSelected, isLast] = [isInside || id === first.blockId, id === last.blockId];
    isInside = isSelected && !isLast;
    return isSelected && (!isLast || last.offset > 0);
  });
}

/** A toggle with its heading only, or a callout without its pictures. */
function withoutBody({ content: _content, ...block }: EditorBlock): EditorBlock {
  const { content: _stored, media: _media, ...properties } = asRecord(block.properties);
  return { ...block, properties };
}

/** Text can be taken out between these two ends; code, for one, joins no other text. */
export function hasTextAtEnds(blocks: EditorBlock[], { first, last }: TextRange): boolean {
  return [first, last].every(({ blockId, isWhole }) => {
    const block = findBlock(blocks, blockId);
    return block !== null && (isWhole || joinsText(block));
  });
}

interface RangeParts {
  blocks: EditorBlock[];
  /** Text behind the range that goes on where the range began. */
  joined: RichTextSpan[];
  /** The block that the range began in. */
  startId: string;
}

/** Whether the range's end is also that of the block, in the last one that stands in it. */
function endsWith(block: EditorBlock, last: RangeEnd): boolean {
  if (block.id === last.blockId && last.isWhole) return true;
  const inside = getNestedBlocks(block).at(-1);
  if (inside) return endsWith(inside, last);
  return block.id === last.blockId && last.offset >= runsLength(getTextRuns(block));
}

/** Whether an end of a selection takes the block with all that it holds, as its whole text may do. */
function takesWhole(block: EditorBlock, { first, last }: TextRange): boolean {
  const [isFirst, isLast] = [block.id === first.blockId, block.id === last.blockId];
  if (!isFirst && !isLast) return false;
  if ((isFirst && first.isWhole) || (isLast && last.isWhole)) return true;
  if (isFirst && first.offset > 0) return false;
  // A heading without words is reached, not selected.
  if (isLast) return isClosed(block) && last.offset > 0 && last.offset >= runsLength(getTextRuns(block));
  return isFramedBlock(block) && (endsWith(block, last) || !findBlock(getNestedBlocks(block), last.blockId));
}

/** The blocks with only the text in the range, or with all but that. */
function partOfBlocks(blocks: EditorBlock[], range: TextRange, isInRange: boolean, isWrittenOver = false): RangeParts {
  const { first, last } = range;
  let place: 'before' | 'inside' | 'behind' = 'before';
  /** A column or synced block holds one end and not the other: their texts stay apart. */
  let isApart = false;
  let joined: RichTextSpan[] = [];
  let startId = first.blockId;

  const visit = (block: EditorBlock): EditorBlock[] => {
    const entered = place;
    const wasApart = isApart;
    const isFirst = block.id === first.blockId;
    const isLast = block.id === last.blockId;
    const isFrame = !joinsText(block);
    if (takesWhole(block, range)) {
      place = isLast || endsWith(block, last) ? 'behind' : 'inside';
      if (isInRange) return [block];
      if (!isFirst) return [];
      // What is pasted into a list goes on in it, and a callout takes it as text, also what was just cut there.
      const isLine = isWrittenOver && isSplittableTextBlock(block);
      const start = isLine ? { ...block, children: [{ text: '' }] } : createBlockOfType('paragraph');
      startId = start.id;
      return [start];
    }
    if (isFirst) place = 'inside';
    if (isLast) place = 'behind';
    if (isFrame && entered === 'inside') isApart = true;

    const isHiding = isFirst && isClosed(block);
    const inside = getNestedBlocks(block);
    const nested = isHiding ? (isInRange ? [] : inside) : inside.flatMap(visit);
    if (place === entered) {
      isApart = wasApart;
      // One column of several is copied as what it holds.
      if ((place === 'inside') === isInRange) return isInRange && block.type === 'column' ? inside : [block];
      // Columns keep their places, with a line to write in.
      return place === 'inside' && block.type === 'column' ? [withNestedBlocks(block, [])] : [];
    }
    if (isFrame && place === 'inside') isApart = true;
    // Its own text lies before the range.
    if (isFrame || (entered === 'before' && !isFirst)) return isInRange ? nested : [withNestedBlocks(block, nested)];

    const runs = getTextRuns(block);
    const length = runsLength(runs);
    const [from, to] = [isFirst ? first.offset : 0, isLast ? last.offset : length];
    const losesBody = isInRange ? isHiding || isLast : isFirst && !isHiding;
    const shown = block.type === 'toggle' && losesBody ? withoutBody(block) : block;
    if (isInRange) {
      // The rest of a heading is no heading, unless it stands over a text that was selected too.
      const isWhole = from === 0 || (shown.type === 'toggle' && getToggleContent(shown) !== '');
      const children = [...sliceTextRuns(runs, from, to), ...nested];
      return [isWhole ? { ...shown, children } : { id: block.id, type: 'paragraph', children }];
    }
    if (isFirst) return [{ ...shown, children: [...sliceTextRuns(runs, 0, from), ...nested] }];
    if (!isLast) return nested;
    const after = sliceTextRuns(runs, to, length);
    if (!holdsOnlyText(block) || (isApart && to < length)) return [{ ...block, children: [...after, ...nested] }];
    joined = after;
    return [];
  };
  return { blocks: blocks.flatMap(visit), joined, startId };
}

/** What the range holds, as blocks to copy; of the first and the last one only the selected text. */
export function copyTextRange(blocks: EditorBlock[], range: TextRange): EditorBlock[] {
  return hasTextAtEnds(blocks, range) ? partOfBlocks(blocks, range, true).blocks : [];
}

/** The text before the range and the text after it become one; a last block that holds more than text stays. */
export function removeTextRange(
  blocks: EditorBlock[],
  range: TextRange,
  isWrittenOver = false,
): StructuralChange | null {
  if (!hasTextAtEnds(blocks, range)) return null;
  const { blocks: left, joined, startId } = partOfBlocks(blocks, range, false, isWrittenOver);
  const start = findBlock(left, startId);
  if (!start) return null;
  const before = getTextRuns(start);
  const { siblings = [] } = findBlockPlace(left, start.id) ?? {};
  const next = siblings[siblings.indexOf(start) + 1];
  const isEmpty = runsLength([...before, ...joined]) === 0 && getNestedBlocks(start).length === 0;
  if (isEmpty && next?.id === range.last.blockId && joinsText(next)) {
    // It holds more than text, so it was not joined. Nothing is left of the line above.
    return {
      blocks: editSiblings(left, next.id, (all) => all.filter((block) => block !== start)),
      selection: caretAt(next.id, 0),
    };
  }
  const children = [...joinRuns(before, joined), ...getNestedBlocks(start)];
  // Of two lines, the one whose text is left stays what it is, unless it stood in the other one.
  const isLastLeft = runsLength(before) === 0 && runsLength(joined) > 0;
  const first = findBlock(blocks, range.first.blockId);
  const end = isLastLeft && first && !findBlock([first], range.last.blockId) && findBlock(blocks, range.last.blockId);
  const kept = { ...(end || start), children };
  return {
    blocks: replaceBlock(left, start.id, kept),
    selection: caretAt(kept.id, runsLength(before)),
  };
}
