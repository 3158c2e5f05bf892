import { describe, expect, it } from 'vitest';
import type { EditorBlock } from '../../shared/records';
import { applyUndoRedo, createEditorHistory, pushUndoEntry } from './history';
import { indentListBlock, mergeTextBlocks, splitTextBlock } from './splitMerge';

const block = (id: string, text: string, type = 'paragraph', properties?: EditorBlock['properties']): EditorBlock => ({
  id,
  type,
  children: [{ text }],
  ...(properties && { properties }),
});
const texts = (blocks: EditorBlock[] | null | undefined) =>
  blocks?.map((entry) => entry.children?.map((run) => run.text).join(''));

describe('undo and redo', () => {
  const type = (history = createEditorHistory(), letters: Array<[text: string, at: number, group?: string]> = []) => {
    let blocks = [block('a', ''), block('b', 'stays')];
    for (const [text, timestamp, group = 'a:0'] of letters) {
      const next = blocks.with(0, block('a', text));
      pushUndoEntry(history, blocks, next, { mergeKey: group, timestamp });
      blocks = next;
    }
    return { history, blocks };
  };

  it.each([
    [
      'within a second',
      [
        ['x', 0],
        ['xy', 999],
        ['xyz', 1998],
      ],
      1,
    ],
    [
      'a second apart',
      [
        ['x', 0],
        ['xy', 1000],
      ],
      2,
    ],
    [
      'in another group',
      [
        ['x', 0],
        ['xy', 1, 'a:1'],
      ],
      2,
    ],
  ] as Array<[string, Array<[string, number, string?]>, number]>)('groups typing %s', (_name, letters, steps) => {
    expect(type(undefined, letters).history.undo).toHaveLength(steps);
  });

  it('restores only what the step changed', () => {
    const history = createEditorHistory();
    const start = [block('a', 'A'), block('b', 'B')];
    const second = [block('a', 'A2'), block('b', 'B')];
    const third = second.with(1, block('b', 'B2'));
    pushUndoEntry(history, start, second, { mergeKey: 'a' });
    pushUndoEntry(history, second, third, { mergeKey: 'b' });
    const back = applyUndoRedo(history, 'undo', third);
    expect(texts(back)).toEqual(['A2', 'B']);
    const first = applyUndoRedo(history, 'undo', back ?? []);
    expect(texts(first)).toEqual(['A', 'B']);
    expect(texts(applyUndoRedo(history, 'redo', first ?? []))).toEqual(['A2', 'B']);
    expect(history.redo).toHaveLength(1);
  });

  it('throws history away that no longer fits the page, and changes nothing', () => {
    const { history, blocks } = type(undefined, [['x', 0]]);
    expect(applyUndoRedo(history, 'undo', [...blocks, block('new', '')])).toBeNull();
    expect([history.undo, history.redo]).toEqual([[], []]);
  });

  it('takes back its own steps in a synced block, and leaves what another page wrote there', () => {
    const page = (...lines: string[]): EditorBlock[] => [
      { id: 'synced', type: 'synced_block', children: lines.map((text, at) => block(`${at}`, text)) },
    ];
    const history = createEditorHistory();
    pushUndoEntry(history, page('Milk', 'Tea'), page('Milk 1', 'Tea'));
    pushUndoEntry(history, page('Milk 1', 'Tea'), page('Milk 1', 'Tea 2'));
    const once = applyUndoRedo(history, 'undo', page('Oat Milk 1', 'Tea 2', 'Eggs'));
    expect(once).toEqual(page('Oat Milk 1', 'Tea', 'Eggs'));
    const twice = applyUndoRedo(history, 'undo', once ?? []);
    expect(twice).toEqual(page('Oat Milk', 'Tea', 'Eggs'));
    expect(applyUndoRedo(history, 'redo', twice ?? [])).toEqual(once);
  });

  it('goes back 100 steps', () => {
    const letters = Array.from({ length: 101 }, (_, at): [string, number] => [`${at}`, at * 1000]);
    expect(type(undefined, letters).history.undo).toHaveLength(100);
  });
});

describe('Enter, Backspace and Tab', () => {
  const bold = { ...block('a', ''), children: [{ text: 'he', bold: true }, { text: 'llo' }] };
  const fresh = block('n', '');

  it('splits at the caret, drops what was selected, and keeps the marks', () => {
    const result = splitTextBlock([bold], { blockId: 'a', start: 1, end: 4 }, fresh);
    expect(result?.blocks.map((entry) => entry.children)).toEqual([[{ text: 'h', bold: true }], [{ text: 'o' }]]);
    expect(result?.selection).toEqual({ blockId: 'n', start: 0, end: 0 });
  });

  it.each([
    [{ indent: 2 }, 'bulleted-list', 1],
    [{ indent: 0 }, 'paragraph', 0],
    [undefined, 'paragraph', 0],
  ])('steps out of an empty list item with %o', (properties, type, indent) => {
    const item = block('a', '', 'bulleted-list', properties);
    for (const result of [
      splitTextBlock([item], { blockId: 'a', start: 0, end: 0 }, fresh),
      mergeTextBlocks([item], 'a', 'backward'),
    ]) {
      expect(result?.blocks).toMatchObject([{ id: 'a', type, properties: { indent } }]);
    }
  });

  it('makes room above a text without touching it', () => {
    const heading = block('a', 'Title', 'heading-1');
    const result = splitTextBlock([heading], { blockId: 'a', start: 0, end: 0 }, fresh);
    expect(result).toEqual({ blocks: [fresh, heading], selection: { blockId: 'a', start: 0, end: 0 } });
  });

  it.each([
    ['quote', 'said', {}, true],
    ['callout', 'note', { icon: '💡' }, true],
    ['callout', '', { media: [{ id: 'i', type: 'image' }] }, false],
    ['toggle', '', { content: 'inside' }, false],
    ['code', '', {}, true],
    ['code', 'x = 1', {}, false],
  ])('takes the frame off a %s with the text "%s" and %o: %s', (type, text, properties, isTakenOff) => {
    const result = mergeTextBlocks([block('a', text, type, properties)], 'a', 'backward');
    expect(result?.blocks ?? null).toEqual(isTakenOff ? [block('a', text)] : null);
  });

  it('joins two texts and puts the caret where they meet', () => {
    const item = block('i', 'item', 'bulleted-list');
    const result = mergeTextBlocks([item, bold], 'a', 'backward');
    expect(result?.blocks).toEqual([{ ...item, children: [{ text: 'item' }, ...bold.children] }]);
    expect(result?.selection).toEqual({ blockId: 'i', start: 4, end: 4 });
    expect(mergeTextBlocks([bold, block('p', '', 'image')], 'a', 'forward')).toBeNull();
  });

  it('indents list items only', () => {
    const item = [block('i', '', 'bulleted-list')];
    expect(indentListBlock(item, 'i', 1)?.[0]?.properties).toEqual({ indent: 1 });
    expect(indentListBlock(item, 'i', -1)).toBe(item);
    expect(indentListBlock([bold], 'a', 1)).toBeNull();
  });
});
