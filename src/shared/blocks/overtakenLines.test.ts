/*
 * Checks how our waiting lines yield to later changes by others. `giveWay` returns our blocks,
 * ready to be merged, and the lines that were overtaken; the blocks then go through `mergeBlocks`,
 * so the rows show the final page.
 */
import { expect, test } from 'vitest';
import type { EditorBlock } from '../records';
import { mergeBlocks } from './mergeBlocks';
import { giveWay } from './overtakenLines';
import { getRichTextPlainText } from './plainText';

const lines = (...texts: string[]): EditorBlock[] =>
  texts.map((text, index) => ({ id: `line ${index}`, type: 'paragraph', children: [{ text }] }));
/**
 * The column's lines are nested blocks, so `read` shows them run together, as in `first2`.
 */
const inColumn = (...texts: string[]): EditorBlock[] => [{ id: 'column', type: 'column', children: lines(...texts) }];
const read = (blocks: EditorBlock[]) => blocks.map(({ children }) => getRichTextPlainText(children));

test.each<
  [string, common: EditorBlock[], ours: EditorBlock[], theirs: EditorBlock[], merged: string[], given: string[]]
>([
  [
    'gives way where others rewrote the same words later',
    lines('on Monday', 'bread', 'end'),
    lines('on Sunday', 'rolls', 'the end'),
    lines('on Friday', 'bread', 'end, at last'),
    ['on Friday', 'rolls', 'the end, at last'],
    ['on Sunday'],
  ],
  [
    'stands beside what others wrote in other places',
    lines('on Monday'),
    lines('on Monday at one'),
    lines('not on Monday'),
    ['not on Monday at one'],
    [],
  ],
  ['gives way in a column', inColumn('one', 'two'), inColumn('1', '2'), inColumn('first', 'two'), ['first2'], ['1']],
])('a line that has waited %s', (_what, common, ours, theirs, merged, given) => {
  const [blocks, overtaken] = giveWay(common, ours, theirs, false, () => true);
  // `mergeBlocks` alone lets ours win, so `on Friday` appears only because `on Sunday` was
  // withdrawn first.
  expect([read(mergeBlocks(common, blocks, theirs, false)), read(overtaken)]).toEqual([merged, given]);
  // If the callback refuses, ours come back unchanged and nothing is given up.
  expect(giveWay(common, ours, theirs, false, () => false)).toEqual([ours, []]);
});
