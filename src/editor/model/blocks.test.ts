/*
 * Checks the functions that work on blocks as plain data, with no editor or DOM: storing, copying,
 * reading text, changing type, reordering, numbering and preparing stored content. The small
 * builders below make the blocks that go in, and the tests compare what comes out by value. Where
 * a function promises to leave something alone, the comparison is by identity instead, so an equal
 * copy would fail.
 */
import { describe, expect, it } from 'vitest';
import { cloneBlockWithFreshIds, createBlockOfType, toPersistedBlockProperties } from '../../shared/blocks/blocks';
import { editSiblings, findBlockPlace, replaceBlock } from '../../shared/blocks/blockTree';
import { blocksOfPage, prepareBlocks, writeLinesAbove } from '../../shared/blocks/pageBlocks';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import type { EditorBlock } from '../../shared/records';
import { findLists, moveBlockSelection, moveBlocksBeside, numberListItems } from './blockLists';
import { turnBlockInto } from './turnInto';

/**
 * Each run becomes a child of its own, so an empty line is written with one empty run. Without a
 * run the block would have an empty list of children, which is another case.
 */
const text = (id: string, ...runs: string[]): EditorBlock => ({
  id,
  type: 'paragraph',
  children: runs.map((run) => ({ text: run })),
});
/**
 * The ids are joined without a separator, so that an order of one-letter ids reads as a word such
 * as BCAD.
 */
const ids = (blocks: EditorBlock[]) => blocks.map((block) => block.id).join('');
const columns: EditorBlock = {
  id: 'list',
  type: 'column_list',
  children: [
    { id: 'left', type: 'column', children: [text('a', 'one')] },
    { id: 'right', type: 'column', children: [text('b', 'two'), text('c', 'three')] },
  ],
};

describe('blocks', () => {
  it('stores a row without losing properties, the top level winning', () => {
    const code = {
      id: 'x',
      type: 'code',
      language: 'python',
      properties: { language: 'go', keep: 1, children: 'old' },
    };
    // The block has no children at its top level, so an empty list is stored, and the copy under
    // `properties` does not come back in its place.
    expect(toPersistedBlockProperties(code)).toEqual({ language: 'python', keep: 1, children: [] });
  });

  it('copies a tree without sharing an id or a function', () => {
    let next = 0;
    const copy = cloneBlockWithFreshIds({ ...columns, onRowClick: () => {} }, () => `new${next++}`);
    // The JSON text brings the ids of all depths into one flat list. It would also drop a function
    // silently, so `onRowClick` is looked for on the copy itself.
    const found = JSON.stringify(copy).match(/"id":"([^"]+)"/g);
    // Six ids: the column list, its two columns and the three paragraphs in them. One id given
    // twice would make the set smaller.
    expect(new Set(found).size).toBe(6);
    expect(found?.every((id) => id.includes('new'))).toBe(true);
    expect('onRowClick' in copy).toBe(false);
  });

  // Nested blocks begin a new line, an image gives its trimmed address, and code is read with its
  // entities and line breaks decoded. A divider has no text and gives the name of its type.
  it.each([
    [text('a', 'one ', 'two'), 'one two'],
    [{ ...text('a', 'item'), children: [{ text: 'item' }, text('b', 'nested')] }, 'item\nnested'],
    [{ id: 'a', type: 'image', url: ' https://x.example/a.png ', children: [{ text: '' }] }, 'https://x.example/a.png'],
    [{ id: 'a', type: 'code', children: [{ text: 'a &lt; b<br>c' }] }, 'a < b\nc'],
    [{ id: 'a', type: 'divider' }, 'divider'],
    [text('a', ''), ''],
  ])('reads the text of %o', (block, expected) => {
    expect(getBlockPlainText(block)).toBe(expected);
  });

  it.each([
    ['an empty line', text('a', ''), true],
    ['a line with words', text('a', 'Whom to ask'), false],
    ['an empty line that holds others', { ...text('a', ''), children: [{ text: '' }, text('b', 'two')] }, false],
    ['columns', columns, false],
  ])('writes lines above the text of a page, over nothing but an empty line: %s', (_, first, isReplaced) => {
    const written = writeLinesAbove(first, ['Pack bags', 'Go']);
    expect(written.slice(0, 2).map((block) => getBlockPlainText(block))).toEqual(['Pack bags', 'Go']);
    // An empty first line gives way to the written ones. Any other block must follow them
    // unchanged, also one whose own line is empty but which has blocks nested in it.
    expect(written.slice(2)).toEqual(isReplaced ? [] : [first]);
  });

  // Code keeps its text as escaped HTML and a paragraph keeps it plain, so the change of type has
  // to convert in both directions. Converting twice or not at all would alter the characters that
  // the user sees.
  it('keeps the characters of code when it becomes text and back', () => {
    const source = text('a', 'if (a < b && c > "d")');
    const code = turnBlockInto(source, 'code');
    expect(code.children).toEqual([{ text: 'if (a &lt; b &amp;&amp; c &gt; &quot;d&quot;)' }]);
    expect(turnBlockInto(code, 'paragraph').children).toEqual(source.children);
  });

  it('turns an indented list item into plain text, and leaves none in a divider', () => {
    const item = { ...text('a', 'x'), type: 'numbered-list', properties: { indent: 2 } };
    // The indent goes together with the list type. `toEqual` passes over keys that are undefined,
    // so it does not tell a removed `properties` from one set to undefined.
    expect(turnBlockInto(item, 'paragraph')).toEqual(text('a', 'x'));
    expect(turnBlockInto(item, 'divider')).toEqual({ id: 'a', type: 'divider' });
  });
});

describe('lists of blocks', () => {
  const list = ['A', 'B', 'C', 'D'].map((id) => text(id, id));

  // A and C selected take B along, since the whole span moves: ABC steps over D and gives DABC. At
  // either end there is no neighbor to step over, and an unknown id selects nothing.
  it.each([
    [['B', 'C'], 'up', 'BCAD'],
    [['A', 'C'], 'down', 'DABC'],
    [['A'], 'up', 'ABCD'],
    [['D'], 'down', 'ABCD'],
    [['X'], 'up', 'ABCD'],
  ] as const)('moves %o %s', (selected, direction, expected) => {
    const moved = moveBlockSelection(list, selected, direction);
    expect(ids(moved)).toBe(expected);
    // An unchanged order must come back as the very same list, because callers can tell by
    // identity that nothing happened.
    expect(moved === list).toBe(expected === 'ABCD');
  });

  // The first string is spread into ids. CA above D gives BACD, as the moved blocks keep the order
  // of the list and not that of the ids. A target that is itself moved, or that does not exist,
  // leaves the list alone.
  it.each([
    ['A', 'C', 'below', 'BCAD'],
    ['A', 'C', 'above', 'BACD'],
    ['D', 'B', 'above', 'ADBC'],
    ['D', 'B', 'below', 'ABDC'],
    ['B', 'A', 'below', 'ABCD'],
    ['B', 'B', 'above', 'ABCD'],
    ['B', 'X', 'above', 'ABCD'],
    ['BC', 'D', 'below', 'ADBC'],
    ['CA', 'D', 'above', 'BACD'],
    ['BC', 'C', 'below', 'ABCD'],
  ] as const)('drops %s beside %s (%s)', (moved, beside, placement, expected) => {
    const next = moveBlocksBeside(list, [...moved], beside, placement);
    expect(ids(next)).toBe(expected);
    expect(next === list).toBe(expected === 'ABCD');
  });

  // Each item is written as its indent and its mark, # for numbered and - for bulleted. In the
  // last case the bullet at indent 2 does not break the count at indent 1, which goes from 1 to 2,
  // but the bullet at indent 1 does, so the next number there is 1 again.
  it.each([
    ['starts again after another block', '0# 0# 0- 0#', '1 2 - 1'],
    ['counts each level for itself', '0# 1# 1# 0# 1# 0#', '1 1 2 2 1 3'],
    ['goes on after other blocks below an item', '0# 1- 0# 1# 2- 1# 1- 1# 0#', '1 - 2 1 - 2 - 1 3'],
  ])('numbers items: %s', (_, list, expected) => {
    const blocks = list.split(' ').map(([indent, mark], index) => ({
      ...text(String(index), ''),
      type: mark === '#' ? 'numbered-list' : 'bulleted-list',
      properties: { indent: Number(indent) },
    }));
    const numbers = numberListItems(blocks);
    expect(blocks.map(({ id }) => numbers.get(id) ?? '-').join(' ')).toBe(expected);
  });

  it('names to the first item of each list the others, whatever their marks', () => {
    const types = ['paragraph', 'bulleted-list', 'numbered-list', 'to_do', 'paragraph', 'to_do'];
    const lists = findLists(types.map((type, index) => ({ ...text(String(index), ''), type })));
    // Names are appended with a space before each, hence the leading one. The paragraph at 4 ends
    // the first list, so item 5 begins another and has no others to name.
    expect([...lists]).toEqual([
      ['1', ' item-2 item-3'],
      ['5', ''],
    ]);
  });

  it('finds and changes a block at any depth, and nothing else', () => {
    const page = [text('top', ''), columns];
    expect(findBlockPlace(page, 'c')?.container?.id).toBe('right');
    const next = replaceBlock(page, 'c', text('c', 'changed'));
    expect(getBlockPlainText(next[1] as EditorBlock)).toBe('one\ntwo\nchanged');
    // Only the path down to the changed block is made anew. The paragraph beside the columns and
    // the left column stay the same records, and an unknown id gives back the same page.
    expect(next[0]).toBe(page[0]);
    expect((next[1] as EditorBlock).children?.[0]).toBe(columns.children?.[0]);
    expect(replaceBlock(page, 'missing', text('missing', ''))).toBe(page);
  });

  it('leaves a line to write in when a column loses its last block', () => {
    // The callback empties the left column, whose one block is `a`. The paragraph expected below
    // is therefore put in by `editSiblings`.
    const next = editSiblings([columns], 'a', (siblings) => siblings.filter((block) => block.id !== 'a'));
    const left = next[0]?.children?.[0] as EditorBlock;
    expect(left.children).toMatchObject([{ type: 'paragraph', children: [{ text: '' }] }]);
  });
});

describe('the blocks of a page', () => {
  it('reads old names, renews a repeated id and drops the stale copy of the text', () => {
    const stored = [
      { id: 'a', type: 'list_item', children: [{ text: 'x' }], properties: { indent: 1, children: [{ text: 'old' }] } },
      { id: 'a', type: 'numbered_list_item', children: [{ text: 'y' }] },
      null,
    ];
    // Of two blocks with one id the first keeps it, so what refers to that id still finds a block.
    // The null entry is dropped.
    const [first, second, ...rest] = prepareBlocks(JSON.stringify(stored));
    expect(first).toEqual({ id: 'a', type: 'bulleted-list', children: [{ text: 'x' }], properties: { indent: 1 } });
    expect(second?.type).toBe('numbered-list');
    expect(second?.id).not.toBe('a');
    expect(rest).toEqual([]);
  });

  it('gives every column a block to write in and loses no text that stands beside the blocks', () => {
    const bare = { id: 'list', type: 'column_list', children: [{ id: 'left', type: 'column' }, text('a', 'one')] };
    const mixed = { id: 'right', type: 'column', children: [{ text: 'two' }, text('b', 'three')] };
    const [list, column] = prepareBlocks([bare, mixed]);
    expect(list?.children).toMatchObject([
      { id: 'left', type: 'column', children: [{ type: 'paragraph', children: [{ text: '' }] }] },
      { type: 'column', children: [text('a', 'one')] },
    ]);
    expect(getBlockPlainText(column as EditorBlock)).toBe('two\nthree');
    // Preparing the same content again must give equal blocks, including the ids made up for the
    // added column and paragraph.
    expect(prepareBlocks([bare, mixed])).toEqual([list, column]);
  });

  it('gives to-dos and toggles the text that an import left elsewhere, so that it stays when they change', () => {
    const stored = [
      { id: 'a', type: 'todo', properties: { title: [{ plain_text: 'Buy ' }, { text: { content: 'milk' } }] } },
      { id: 'b', type: 'toggle', summary: 'Details', children: [] },
      { id: 'c', type: 'toggle', summary: 'Where', content: 'At home' },
      { id: 'd', type: 'toggle', summary: 'Who', content: [{ text: { content: 'Ann & ' } }, { text: 'Bo' }] },
      { id: 'e', type: 'toggle', summary: 'What', children: [text('f', 'Tea')] },
      { id: 'g', type: 'toggle', summary: 'When', content: [text('h', 'Today')] },
    ];
    const blocks = prepareBlocks(stored);
    expect(blocks.map(({ children }) => children)).toEqual([
      [{ text: 'Buy milk' }],
      [{ text: 'Details' }],
      [{ text: 'Where' }],
      [{ text: 'Who' }],
      [{ text: 'What' }, text('f', 'Tea')],
      [{ text: 'When' }, text('h', 'Today')],
    ]);
    // Text in `content` stays there, with its runs joined and escaped. Blocks in `content` move to
    // the children instead and leave it undefined, or they would be held twice.
    expect(blocks.map(({ content }) => content)).toEqual([
      undefined,
      undefined,
      'At home',
      'Ann &amp; Bo',
      undefined,
      undefined,
    ]);
    const turned = blocks.slice(0, 2).map((block) => turnBlockInto(block, 'paragraph').children);
    expect(turned).toEqual([[{ text: 'Buy milk' }], [{ text: 'Details' }]]);
  });

  it('shows text that another writer stored like a title, and keeps its marks', () => {
    const children = [
      { type: 'text', text: { content: 'Buy ' }, plain_text: 'Buy ' },
      { plain_text: 'milk', bold: true },
    ];
    const [block] = prepareBlocks(JSON.stringify([{ id: 'a', type: 'paragraph', children }]));
    expect(block?.children).toEqual([{ text: 'Buy ' }, { text: 'milk', bold: true }]);
  });

  it('takes no address from a link below an image that has none yet', () => {
    const stored = [createBlockOfType('image'), text('b', 'https://a.example')];
    // The paragraph is a sibling of the image, so its text must not be taken for the image's own
    // address.
    expect(prepareBlocks(stored)[0]?.url).toBeUndefined();
  });

  it.each([['[]'], [''], ['{}']])('shows one empty paragraph for the content %o', (content) => {
    const page = { id: 'p', type: 'page', content, properties: {} } as unknown as Parameters<typeof blocksOfPage>[0];
    // An object in place of a list counts as no blocks. `toMatchObject` leaves the id of the new
    // paragraph open.
    expect(blocksOfPage(page)).toMatchObject([{ type: 'paragraph', children: [{ text: '' }] }]);
  });
});
