import { normalizeBlockType } from '../../shared/blockContent';
import {
  type BlockChild,
  cloneBlockWithFreshIds,
  createBlockOfType,
  getIndent,
  getNestedBlocks,
  getTextRuns,
  isBlockLike,
  isFramedBlock,
  isListBlock,
  isTextSpan,
  joinsText,
} from '../../shared/blocks/blocks';
import { traitsOf } from '../../shared/blocks/blockTypes';
import { generateUuid } from '../../shared/ids';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { filterBodyMarkup, filterCodeMarkup } from './markupFilter';
import { holdsOnlyText, joinRuns, runsLength, sliceTextRuns } from './splitMerge';

/** Whether pasting them as text alone would lose something. */
export const holdMoreThanText = (blocks: readonly EditorBlock[]): boolean =>
  !blocks.every((block) => joinsText(block) && holdsOnlyText(block));

/** A synced block stands on several pages, and a database below one. So it is shown there from where it is. */
function linkToDatabase({ id, properties }: EditorBlock): EditorBlock {
  const database_id = nonEmptyText(asRecord(properties)._databaseReferenced) ?? id;
  return { id, type: 'database_embed', database_id, children: [] };
}

function cleanBlock(block: EditorBlock, isSynced: boolean): EditorBlock {
  const { content, children } = block;
  const type = normalizeBlockType(block.type);
  if (type === 'database' && isSynced) return linkToDatabase(block);
  const cleanChild = (child: BlockChild): BlockChild => {
    if (isBlockLike(child)) return cleanBlock(child, isSynced || type === 'synced_block');
    return type === 'code' && isTextSpan(child) ? { ...child, text: filterCodeMarkup(child.text) } : child;
  };
  return {
    ...block,
    type,
    ...(type === 'toggle' && typeof content === 'string' && { content: filterBodyMarkup(content) }),
    ...(Array.isArray(children) && { children: children.map(cleanChild) }),
  };
}

/** A block from outside, with new ids and without markup that could run. */
export function sanitizePastedBlock(
  block: EditorBlock,
  isSynced = false,
  makeId?: (block: EditorBlock) => string,
): EditorBlock {
  return cloneBlockWithFreshIds(cleanBlock(block, isSynced), makeId);
}

function withText(block: EditorBlock, runs: RichTextSpan[]): EditorBlock {
  return { ...block, children: [...runs, ...getNestedBlocks(block)] };
}

/**
 * Copied blocks pasted into a block's text. One that is text alone gives its words to the text there. Otherwise the first
 * takes the current block's place and id; what stood before the caret joins it and what stood after joins the last one,
 * or stays in a block of its own where that holds no text.
 */
export function pasteBlocksIntoText(
  current: EditorBlock,
  pasted: readonly EditorBlock[],
  start: number,
  end: number,
): EditorBlock[] {
  const runs = getTextRuns(current);
  const length = runsLength(runs);
  const before = start > 0 ? sliceTextRuns(runs, 0, start) : [];
  const after = end < length ? sliceTextRuns(runs, end, length) : [];
  const result = [...pasted];

  const first = result[0];
  if (!first) return [current];
  const isAmongText = before.length > 0 || after.length > 0;
  if (isAmongText && result.length === 1 && joinsText(first) && holdsOnlyText(first)) {
    return [withText(current, joinRuns(before, getTextRuns(first), after))];
  }
  const nested = getNestedBlocks(current);
  const isFramed = isFramedBlock(current);
  if (!isFramed && before.length === 0 && nested.length === 0) {
    // A database's id names its rows.
    if (first.type !== 'database') result[0] = { ...first, id: current.id };
  } else if (joinsText(first) && (!isFramed || holdsOnlyText(first))) {
    const children = [...joinRuns(before, getTextRuns(first)), ...getNestedBlocks(first), ...nested];
    // A line that only goes on stays what it is.
    const goesOn = before.length > 0 && holdsOnlyText(first);
    result[0] = { ...(goesOn || isFramed ? current : first), id: current.id, children };
  } else {
    result.unshift(withText(current, joinRuns(before)));
  }

  const last = result.at(-1);
  if (last && after.length > 0) {
    if (joinsText(last)) result[result.length - 1] = withText(last, joinRuns(getTextRuns(last), after));
    else result.push({ ...createBlockOfType('paragraph'), children: after });
  }
  return result;
}

/** Whole blocks pasted into a line stay what they are: above it, below it, or between its two parts. */
export function pasteBlocksBeside(
  current: EditorBlock,
  pasted: readonly EditorBlock[],
  start: number,
  end: number,
): EditorBlock[] {
  const runs = getTextRuns(current);
  const length = runsLength(runs);
  const before = withText(current, sliceTextRuns(runs, 0, start));
  const isReplaced = start === 0 && length > 0 && holdsOnlyText(current);
  if (end >= length) return isReplaced ? [...pasted] : [before, ...pasted];
  const after = sliceTextRuns(runs, end, length);
  if (start === 0) return [...pasted, withText(current, after)];
  const rest = isListBlock(current) ? { ...current, id: generateUuid() } : createBlockOfType('paragraph');
  return [before, ...pasted, { ...rest, children: after }];
}

/** Blocks pasted into a toggle's text, which can't hold them, follow it inside the toggle. */
export const pasteBlocksInside = (toggle: EditorBlock, pasted: readonly EditorBlock[]): EditorBlock[] => [
  { ...toggle, children: [...getTextRuns(toggle), ...pasted, ...getNestedBlocks(toggle)] },
];

/** What is pasted into a list goes on in it: paragraphs and bullets become items like the one that they are pasted into. */
export function continueList(item: EditorBlock, pasted: readonly EditorBlock[]): EditorBlock[] {
  const isEmpty = runsLength(getTextRuns(item)) === 0;
  // What was cut here comes back as it was.
  if (isEmpty && pasted[0]?.type === item.type && getIndent(pasted[0]) === getIndent(item)) return [...pasted];
  return pasted.map((block) => {
    const isPlain = block.type === 'paragraph' || block.type === 'bulleted-list';
    if (!isPlain && !traitsOf(block.type).item) return block;
    const indent = getIndent(item) + getIndent(block);
    return {
      ...block,
      type: isPlain ? item.type : block.type,
      ...((indent > 0 || block.properties) && { properties: { ...asRecord(block.properties), indent } }),
    };
  });
}
