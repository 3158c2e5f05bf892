import { replaceAt } from '../../shared/blocks/blockIdentity';
import {
  getIndent,
  getNestedBlocks,
  getTextRuns,
  getToggleContent,
  isFramedBlock,
  isListBlock,
  isSplittableTextBlock,
} from '../../shared/blocks/blocks';
import { type BlockTextSelection, caretAt } from '../../shared/blocks/textSelection';
import { asRecord } from '../../shared/json';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import { followAddresses } from '../../shared/textLinks';
import { contentBeside, turnBlockInto } from './turnInto';

export interface StructuralChange {
  blocks: EditorBlock[];
  selection: BlockTextSelection;
}

export function runsLength(runs: readonly RichTextSpan[]): number {
  return runs.reduce((length, run) => length + run.text.length, 0);
}

/** A mention bears the whole name of its page: a part of one is plain text. */
function cutRun(run: RichTextSpan, text: string): RichTextSpan {
  const { href, page_id, ...plain } = run;
  return { ...(page_id && run.text.startsWith('@') ? plain : run), text };
}

/** The characters from one offset up to another, each with its marks; never an empty list. */
export function sliceTextRuns(runs: readonly RichTextSpan[], from: number, to: number): RichTextSpan[] {
  const sliced: RichTextSpan[] = [];
  let offset = 0;
  for (const run of runs) {
    const text = run.text.slice(Math.max(0, from - offset), Math.max(0, to - offset));
    if (text !== '') sliced.push(text === run.text ? run : cutRun(run, text));
    offset += run.text.length;
  }
  return sliced.length > 0 ? followAddresses(runs, sliced) : [{ text: '' }];
}

/** Texts that become one; never an empty list. */
export function joinRuns(...parts: RichTextSpan[][]): RichTextSpan[] {
  const runs = parts.reduce((joined, part) => followAddresses(joined, joined.concat(part)), []);
  const written = runs.filter((run) => run.text !== '');
  return written.length > 0 ? written : [{ text: '' }];
}

function withProperties(block: EditorBlock, changes: Record<string, unknown>): EditorBlock {
  return { ...block, properties: { ...asRecord(block.properties), ...changes } };
}

/** One step out: a list item loses an indent, and whatever has none left becomes a paragraph. */
function outdentBlock(block: EditorBlock): EditorBlock {
  const indent = isListBlock(block) ? getIndent(block) : 0;
  return indent > 0
    ? withProperties(block, { indent: indent - 1 })
    : withProperties({ ...block, type: 'paragraph' }, { indent: 0 });
}

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);

/** Enter: what stands after the selection moves into `newBlock`; an empty list item steps out instead. */
export function splitTextBlock(
  blocks: EditorBlock[],
  selection: BlockTextSelection,
  newBlock: EditorBlock,
): StructuralChange | null {
  const index = blocks.findIndex((block) => block.id === selection.blockId);
  const block = blocks[index];
  if (!block || !isSplittableTextBlock(block)) return null;

  const runs = getTextRuns(block);
  const nested = getNestedBlocks(block);
  const length = runsLength(runs);

  if (isListBlock(block) && length === 0) {
    if (getIndent(block) === 0 && nested.length > 0) {
      const paragraph = { ...newBlock, type: 'paragraph' };
      return { blocks: blocks.toSpliced(index + 1, 0, paragraph), selection: caretAt(paragraph.id, 0) };
    }
    return { blocks: replaceAt(blocks, index, outdentBlock(block)), selection: caretAt(block.id, 0) };
  }

  const start = clamp(selection.start, 0, length);
  const end = clamp(selection.end, start, length);
  const indent = isListBlock(block) ? { indent: getIndent(block) } : null;
  if (end === 0 && length > 0) {
    // Making room above a heading, a checked to-do or an item with others in it leaves the block as it is.
    const room = indent ? withProperties(newBlock, indent) : newBlock;
    return { blocks: blocks.toSpliced(index, 0, room), selection: caretAt(block.id, 0) };
  }
  const first = { ...block, children: [...sliceTextRuns(runs, 0, start), ...nested] };
  const second = { ...newBlock, children: sliceTextRuns(runs, end, length) };
  return {
    blocks: blocks.toSpliced(index, 1, first, indent ? withProperties(second, indent) : second),
    selection: caretAt(newBlock.id, 0),
  };
}

export type MergeDirection = 'backward' | 'forward';

/** Whether a block holds one text and nothing else: no other blocks, no toggle's body, no callout's images. */
export function holdsOnlyText(block: EditorBlock): boolean {
  if (getNestedBlocks(block).length > 0 || getToggleContent(block) !== '') return false;
  return contentBeside(block, 'paragraph').length === 0;
}

/** A quote, callout or toggle with only one text. Code counts only once it is empty. */
function isBareFrame(block: EditorBlock): boolean {
  if (!isFramedBlock(block)) return false;
  if (block.type === 'code' && runsLength(getTextRuns(block)) > 0) return false;
  return holdsOnlyText(block);
}

/** Backspace at a block's start or Delete at its end: the two texts become one, or the block steps out. */
export function mergeTextBlocks(
  blocks: EditorBlock[],
  blockId: string,
  direction: MergeDirection,
): StructuralChange | null {
  const index = blocks.findIndex((block) => block.id === blockId);
  const block = blocks[index];
  if (block && direction === 'backward' && isBareFrame(block)) {
    return { blocks: replaceAt(blocks, index, turnBlockInto(block, 'paragraph')), selection: caretAt(blockId, 0) };
  }
  if (!block || !isSplittableTextBlock(block)) return null;

  if (direction === 'backward' && block.type !== 'paragraph') {
    const staysList = isListBlock(block) && getIndent(block) > 0;
    if (!staysList && getNestedBlocks(block).length > 0) return null;
    return { blocks: replaceAt(blocks, index, outdentBlock(block)), selection: caretAt(blockId, 0) };
  }

  const firstIndex = direction === 'backward' ? index - 1 : index;
  const first = blocks[firstIndex];
  const second = blocks[firstIndex + 1];
  if (!first || !second || !isSplittableTextBlock(first) || !isSplittableTextBlock(second)) return null;
  if (getNestedBlocks(first).length > 0 || getNestedBlocks(second).length > 0) return null;

  const firstRuns = getTextRuns(first);
  const merged = { ...first, children: joinRuns(firstRuns, getTextRuns(second)) };
  return {
    blocks: blocks.toSpliced(firstIndex, 2, merged),
    selection: caretAt(first.id, runsLength(firstRuns)),
  };
}

/** Tab: null for anything but a list item; the very same list when the indent stays as it is. */
export function indentListBlock(blocks: EditorBlock[], blockId: string, delta: 1 | -1): EditorBlock[] | null {
  const index = blocks.findIndex((block) => block.id === blockId);
  const block = blocks[index];
  if (!block || !isListBlock(block)) return null;
  const indent = Math.max(0, getIndent(block) + delta);
  return indent === getIndent(block) ? blocks : replaceAt(blocks, index, withProperties(block, { indent }));
}
