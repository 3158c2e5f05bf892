/*
 * Decides whether a paste becomes blocks or goes into the text. Copied blocks are tried first,
 * then plain text that splits into blocks; for blocks other than paragraphs, the result is fitted
 * to the list they stand in.
 */
import type { ClipboardEvent } from 'react';
import { withInnerBlocks } from '../../shared/blocks/blockTree';
import type { EditorBlock } from '../../shared/records';
import { readBlockClipboard } from '../model/clipboard';
import { continueList } from '../model/pasteBlocks';
import { getPastedPlainText, splitPastedTextIntoBlocks } from '../model/pastedText';
import type { BlockOperations } from '../page/blockOperations';
import type { PasteTarget } from '../text/RichTextEditor';
import { copiedSpans } from '../text/richTextValue';

/** Copied blocks and several lines become blocks of their own. False for what goes into the text. */
export function pasteIntoBlock(
  { clipboardData }: ClipboardEvent,
  { text, selectionStart, selectionEnd }: PasteTarget,
  block: EditorBlock,
  operations: BlockOperations,
): boolean {
  const isItem = block.type !== 'paragraph';
  const blocks = readBlockClipboard(clipboardData);
  // A paragraph takes even one copied block as a block. An item needs two, so a single one falls
  // to the next check and is left to the text.
  if (blocks.length > (isItem ? 1 : 0)) {
    const pasted = isItem ? continueList(block, blocks) : blocks;
    operations.handlePasteBlocks(block.id, pasted, { start: selectionStart, end: selectionEnd });
    return true;
  }
  if (blocks.length > 0 || copiedSpans(clipboardData)) return false;
  const lines = splitPastedTextIntoBlocks({
    pastedText: getPastedPlainText(clipboardData),
    currentBlock: block,
    currentText: text,
    selectionStart,
    selectionEnd,
    // Into an item goes a list of its own, which that one's list takes over.
    above: isItem ? [] : operations.blocksAbove(block.id),
  });
  if (lines.length === 0) return false;
  const pasted = isItem ? continueList(block, lines) : lines;
  // The third value counts the characters behind the selection: with 10 characters and a selection
  // ending at 7 it is 3.
  operations.replaceByPasted(block.id, pasted, text.length - selectionEnd, pasted.flatMap(withInnerBlocks).at(-1));
  return true;
}
