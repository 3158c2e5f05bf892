/*
 * Checks copying, removing, marking, coloring and indenting over selections that run from a place
 * in one block to a place in another. Small block trees are built by hand, and one range is given
 * to the function under test. The results are mostly flattened to short strings, so that a wrong
 * join, a lost body or a misplaced block shows up as text. Several cases copy and then remove with
 * the same blocks and range, which also relies on copying to leave its input unchanged.
 */
import { expect, it } from 'vitest';
import { getIndent, getNestedBlocks, getTextRuns, getToggleContent } from '../../shared/blocks/blocks';
import { caretAt } from '../../shared/blocks/textSelection';
import type { EditorBlock } from '../../shared/records';
import { indentListsInRange } from './indentRange';
import { colorTextInRange, runsInRange, toggleMarkInRange } from './markRange';
import { copyTextRange, removeTextRange } from './textRange';

const line = (id: string, text: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });

/** "head|body" of a toggle, and the text of any other block. */
const show = (blocks: readonly EditorBlock[]) =>
  blocks.map((block) => {
    const text = getTextRuns(block).map((run) => run.text);
    return block.type === 'toggle' ? `${text.join('')}|${getToggleContent(block)}` : text.join('');
  });

// With offset 2, "Head" is cut into "He" and "ad", and "He" joins the "low" that is left of
// "Below". The open toggle gives its body to the copy and keeps none. The closed one keeps its
// body, so its copied "ad" has nothing to stand over and becomes a paragraph.
it.each([
  ['open', true, 0, ['Head|Body', 'Be'], ['low']],
  ['open', true, 2, ['ad|Body', 'Be'], ['Helow|']],
  // What it hides goes with the whole heading only.
  ['closed', false, 0, ['Head|Body', 'Be'], ['low']],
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

it('leaves a closed toggle without a name alone when a selection only reaches it', () => {
  const toggle: EditorBlock = {
    id: 'toggle',
    type: 'toggle',
    properties: { content: 'Body' },
    children: [{ text: '' }],
  };
  // Offset 0 is already the full length of an empty heading. Only the demand for an offset above 0
  // keeps the closed toggle from being taken whole with its hidden body.
  const range = { first: { blockId: 'above', offset: 2 }, last: { blockId: 'toggle', offset: 0 } };
  const left = removeTextRange([line('above', 'above'), { ...toggle, isOpen: false }], range)?.blocks ?? [];
  expect(show(left)).toEqual(['ab', '|Body']);
});

/**
 * The text doubles as the id, so ranges can name an item by what it says.
 */
const item = (text: string, ...inside: EditorBlock[]): EditorBlock => ({
  id: text,
  type: 'bulleted-list',
  children: [{ text }, ...inside],
});
const column = (id: string, ...children: EditorBlock[]): EditorBlock => ({ id, type: 'column', children });

/** The texts in reading order, with what stands in a block in brackets behind its text. */
const outline = (blocks: readonly EditorBlock[]): string =>
  blocks
    .map((block) => {
      const inside = getNestedBlocks(block);
      const text = getTextRuns(block).map((run) => run.text);
      // A column without any block would print nothing. The "()" expected below therefore means a
      // column that still holds one blank line.
      return text.join('') + (inside.length > 0 ? `(${outline(inside)})` : '');
    })
    .join(' ');

// Texts join unless a column holds one end and not the other. From "parent" at 3 to "child" at 2,
// "par" and "ild" become "parild", and "second" stays nested in it. From "above" at 2 to "one" at
// 1, "ab" and "ne" stay apart because "one" stands in a column.
it.each([
  ['into a column', 'above', 2, 'one', 1, 'ove o', 'ab ((ne two) (three)) parent(child second) below'],
  ['out of a column into a list', 'two', 1, 'child', 2, 'wo three parent(ch)', 'above ((one t) ()) ild second below'],
  ["into an item's own list", 'parent', 3, 'child', 2, 'ent(ch)', 'above ((one two) (three)) parild(second) below'],
  ['out of a list', 'second', 1, 'below', 2, 'econd be', 'above ((one two) (three)) parent(child slow)'],
  ['over all of it', 'above', 1, 'below', 1, 'bove ((one two) (three)) parent(child second) b', 'aelow'],
])('takes out text that was selected %s', (_, from, start, to, end, copied, left) => {
  const blocks = [
    line('above', 'above'),
    {
      id: 'columns',
      type: 'column_list',
      children: [column('left', line('one', 'one'), line('two', 'two')), column('right', line('three', 'three'))],
    },
    item('parent', item('child'), item('second')),
    line('below', 'below'),
  ];
  const range = { first: { blockId: from, offset: start }, last: { blockId: to, offset: end } };
  expect(outline(copyTextRange(blocks, range))).toBe(copied);
  expect(outline(removeTextRange(blocks, range)?.blocks ?? [])).toBe(left);
});

// The two kinds reach the same result by different ways. The quote's text is joined to the emptied
// heading, and the block whose text is left gives its id and type. The toggle has a body, so it is
// not joined, and the emptied heading above it is dropped.
it.each([
  ['a text', { type: 'quote' }],
  ['a text over others, which is joined to none', { type: 'toggle', isOpen: true, content: 'Body' }],
])('leaves %s what it is when all lines above it are taken out', (_, kind) => {
  const left: EditorBlock = { ...line('left', 'Left'), ...kind };
  const blocks = [{ ...line('a', 'a'), type: 'heading-1' }, line('b', 'b'), left];
  const range = { first: { blockId: 'a', offset: 0 }, last: { blockId: 'left', offset: 0 } };
  expect(removeTextRange(blocks, range)).toEqual({ blocks: [left], selection: caretAt('left', 0) });
});

it('leaves a quote what it is when its first words are taken out up to a line in it', () => {
  const quote: EditorBlock = {
    id: 'q',
    type: 'quote',
    children: [{ text: 'Quote' }, line('in', 'inside'), line('b', 'b')],
  };
  const range = { first: { blockId: 'q', offset: 0 }, last: { blockId: 'in', offset: 2 } };
  // Only "side" is left of both texts, yet the quote keeps its id and type, because the line that
  // "side" came from stood inside it.
  expect(removeTextRange([quote], range)?.blocks).toEqual([{ ...quote, children: [{ text: 'side' }, line('b', 'b')] }]);
});

// Offset 6 is the end of "second", the last block inside, so the toggle is taken whole and a blank
// paragraph takes its place. Offset 5 ends "first" but leaves "second", so the toggle stays to
// hold it.
it.each([
  ['to the end of the last block in it', 'second', 6, ['paragraph', 'paragraph']],
  ['to the first one', 'first', 5, ['toggle', 'paragraph']],
])('takes out an open toggle that was selected from its start %s', (_, to, end, left) => {
  const inside = [line('first', 'first'), line('second', 'second')];
  const toggle = { id: 'toggle', type: 'toggle', isOpen: true, children: [{ text: 'Head' }, ...inside] };
  const range = { first: { blockId: 'toggle', offset: 0 }, last: { blockId: to, offset: end } };
  expect(removeTextRange([toggle, line('below', 'Below')], range)?.blocks.map(({ type }) => type)).toEqual(left);
});

it.each([
  ['a database at the end', 'above', 2, 'database', 'ove tasks', 'ab'],
  ['columns at the end', 'above', 0, 'columns', 'above tasks ((one) (two))', ''],
  ['a database at the start', 'database', 0, 'columns', 'tasks ((one) (two))', 'above '],
])('takes whole blocks along with the text: %s', (_, from, start, to, copied, left) => {
  const columns = [column('left', line('one', 'one')), column('right', line('two', 'two'))];
  const blocks: EditorBlock[] = [
    line('above', 'above'),
    { id: 'database', type: 'database', children: [{ text: 'tasks' }] },
    { id: 'columns', type: 'column_list', children: columns },
  ].slice(0, to === 'database' ? 2 : 3);
  const first = { blockId: from, offset: start, isWhole: from === 'database' };
  // A whole block has no meaningful text offset. `isWhole` also lets an end lie in a block whose
  // text joins no other.
  const range = { first, last: { blockId: to, offset: Number.MAX_SAFE_INTEGER, isWhole: true } };
  expect(outline(copyTextRange(blocks, range))).toBe(copied);
  const rest = removeTextRange(blocks, range)?.blocks ?? [];
  // The blank at the end of "above " is the separator before an empty paragraph, which stands
  // where the database began.
  expect(outline(rest)).toBe(left);
  // A line that had a database's id would be written over its rows.
  expect(rest.map(({ id }) => id)).not.toContain('database');
});

it('leaves no mention of a page that has only a part of its name', () => {
  const mention = { text: '@Plans', href: '/files/editor/p', page_id: 'p' };
  const blocks: EditorBlock[] = [
    { id: 'a', type: 'paragraph', children: [mention, { text: ' ' }] },
    line('b', 'Below'),
  ];
  const cut = (offset: number) =>
    removeTextRange(blocks, { first: { blockId: 'a', offset }, last: { blockId: 'b', offset: 5 } })?.blocks[0]
      ?.children;
  expect([cut(6), cut(3)]).toEqual([[mention], [{ text: '@Pl' }]]);
});

it('gives a mark or a color to what is selected, but not to code among it, and takes it back', () => {
  const code: EditorBlock = { ...line('code', 'x'), type: 'code' };
  const blocks = [line('a', 'one'), code, { ...line('b', 'two'), type: 'quote' }];
  const range = { first: { blockId: 'a', offset: 1 }, last: { blockId: 'b', offset: 2 } };
  const color = { kind: 'preset', id: 'blue' } as const;
  // Taking back uses the same range on the changed blocks. That works because a mark or color
  // splits runs but leaves the text, and so the offsets, as they were.
  for (const [look, give, take] of [
    [{ bold: true }, toggleMarkInRange(blocks, range, 'bold'), (all) => toggleMarkInRange(all, range, 'bold')],
    [{ textColor: color }, colorTextInRange(blocks, range, color), (all) => colorTextInRange(all, range, null)],
  ] as Array<[object, EditorBlock[], (blocks: EditorBlock[]) => EditorBlock[]]>) {
    expect(give.map(getTextRuns)).toEqual([
      [{ text: 'o' }, { text: 'ne', ...look }],
      [{ text: 'x' }],
      [{ text: 'tw', ...look }, { text: 'o' }],
    ]);
    expect(runsInRange(give, range)).toEqual([
      { text: 'ne', ...look },
      { text: 'tw', ...look },
    ]);
    // Joined texts are compared here, so it does not matter whether the split runs have grown
    // together again.
    expect(show(take(give))).toEqual(['one', 'x', 'two']);
    expect(runsInRange(take(give), range)).toEqual([{ text: 'ne' }, { text: 'tw' }]);
  }
});

it.each([
  [0, 'ab'],
  [1, 'abc'],
])(
  'indents the items with a selected line, and not one before whose first letter the selection ends: %i',
  (offset, indented) => {
    const items = ['a', 'b', 'c', 'd'].map((id) => ({ ...line(id, 'Item'), type: 'bulleted-list' }));
    // The selection starts behind the first letter of "a" and still indents the whole item. "c"
    // counts from offset 1 on, and "d" lies behind the range in both cases.
    const range = { first: { blockId: 'a', offset: 2 }, last: { blockId: 'c', offset } };
    const next = indentListsInRange(items, range, 1);
    expect(next.flatMap((block) => (getIndent(block) ? block.id : [])).join('')).toBe(indented);
  },
);
