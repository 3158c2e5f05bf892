import { expect, it } from 'vitest';
import type { EditorBlock } from '../../shared/records';
import { getTextRuns, toggleBody } from './blocks';
import { copyTextRange, removeTextRange } from './textRange';

const line = (id: string, text: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });

/** "head|body" of a toggle, and the text of any other block. */
const show = (blocks: readonly EditorBlock[]) =>
  blocks.map((block) => {
    const text = getTextRuns(block).map((run) => run.text);
    return block.type === 'toggle' ? `${text.join('')}|${toggleBody(block)}` : text.join('');
  });

it.each([
  ['open', true, 0, ['Head|Body', 'Be'], ['low|']],
  ['open', true, 2, ['ad|Body', 'Be'], ['Helow|']],
  // What it hides was not selected.
  ['closed', false, 0, ['Head|', 'Be'], ['low|Body']],
  ['closed', false, 2, ['ad', 'Be'], ['Helow|Body']],
])('cuts from an %s toggle what it shows (%s, from %i)', (_, isOpen, offset, copied, left) => {
  const toggle: EditorBlock = {
    id: 'toggle',
    type: 'toggle',
    isOpen,
    content: 'Body',
    properties: { content: 'Body' },
    children: [{ text: 'Head' }],
  };
  const blocks = [toggle, line('below', 'Below')];
  const range = { first: { blockId: 'toggle', offset }, last: { blockId: 'below', offset: 2 } };
  expect(show(copyTextRange(blocks, range))).toEqual(copied);
  expect(show(removeTextRange(blocks, range)?.blocks ?? [])).toEqual(left);
});
