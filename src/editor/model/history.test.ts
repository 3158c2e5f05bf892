/*
 * Checks undo and redo while others edit the same page, and then what Enter, Backspace and Tab do
 * to blocks. The undo tests push steps as pairs of block lists, then apply undo or redo to a list
 * that may have moved on since, and expect only the step's own change to go or return. The history
 * is changed in place by each call, so the order of calls within a test matters. The editing tests
 * call plain functions and look at the blocks and the caret that come back.
 */
import { describe, expect, it } from 'vitest';
import { caretAt } from '../../shared/blocks/textSelection';
import type { EditorBlock } from '../../shared/records';
import { readParagraphs as read } from '../testing/paragraphs';
import { applyUndoRedo, createEditorHistory, type EditorHistory, pushUndoEntry } from './history';
import { indentListBlock, mergeTextBlocks, splitTextBlock } from './splitMerge';

const block = (id: string, text: string, type = 'paragraph', properties?: EditorBlock['properties']): EditorBlock => ({
  id,
  type,
  children: [{ text }],
  ...(properties && { properties }),
});
const texts = (blocks: EditorBlock[]) => blocks.map((entry) => entry.children?.map((run) => run.text).join(''));

describe('undo and redo', () => {
  // Plays typing into the first block: every letter is a full text with its time, pushed as a step
  // from the list before to the list after. The second block never changes.
  const type = (history = createEditorHistory(), letters: Array<[text: string, at: number, group?: string]> = []) => {
    let blocks = [block('a', ''), block('b', 'stays')];
    for (const [text, timestamp, group = 'a:0'] of letters) {
      // A new array for each letter keeps the earlier list as it was, which the pushed step needs
      // as its starting point.
      const next = blocks.with(0, block('a', text));
      pushUndoEntry(history, blocks, next, { mergeKey: group, timestamp });
      blocks = next;
    }
    return { history, blocks };
  };

  // The gap is measured from the last letter, not from the first: 0, 999 and 1998 stay one step
  // though they span almost two seconds. A gap of exactly 1000 begins a new step, and so does
  // another merge key after only 1 ms.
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

  // The blocks to show after the step come back as "before", for redo as well as for undo. If
  // there is nothing to take back, this gives an empty list.
  const step = (history: EditorHistory, direction: 'undo' | 'redo', blocks: EditorBlock[]) =>
    applyUndoRedo(history, direction, blocks)?.before ?? [];

  it('restores only what the step changed', () => {
    const history = createEditorHistory();
    const start = [block('a', 'A'), block('b', 'B')];
    const second = [block('a', 'A2'), block('b', 'B')];
    const third = second.with(1, block('b', 'B2'));
    pushUndoEntry(history, start, second, { mergeKey: 'a' });
    pushUndoEntry(history, second, third, { mergeKey: 'b' });
    // Each result is handed to the next call, as the editor's current blocks would be. Two undos
    // and one redo leave one step to redo.
    const back = step(history, 'undo', third);
    expect(texts(back)).toEqual(['A2', 'B']);
    const first = step(history, 'undo', back);
    expect(texts(first)).toEqual(['A', 'B']);
    expect(texts(step(history, 'redo', first))).toEqual(['A2', 'B']);
    expect(history.redo).toHaveLength(1);
  });

  // Each row holds the blocks before the own step, after it, as others have left them since, and
  // as undo should leave them. In the first, the step added 1, others wrote X and Y around it, and
  // undo takes out the 1 alone. Where others removed or joined blocks, undo must not bring those
  // back or part them again.
  it.each([
    ['added to the same line', 'a b', 'a:a1 b', 'a:Xa1Y b', 'a:XaY b'],
    ['added blocks', 'a b', 'a:a1 b', 'x a:a1 y b', 'x a y b'],
    ['removed another block', 'a b', 'a:a1 b', 'a:a1', 'a'],
    ['moved the blocks', 'a b', 'a:a1 b', 'b a:a1', 'b a'],
    ['wrote in a block that was new', 'a:one-two', 'a:one- b:two', 'a:one- b:two!', 'a:one-two!'],
    ['wrote beside a removed block', 'a b', 'a', 'a:a2 x', 'a:a2 x b'],
    ['joined the next line', 'a:one b:two c', 'a:one-1 b:two c', 'a:one-1two c', 'a:onetwo c'],
    ['joined its line and wrote on', 'a:one b:five-six', 'a:one b:five-six-1', 'a:onefive-six-1-2', 'a:onefive-six-2'],
    [
      'joined and wrote in a new line',
      'a:one b:two-three',
      'a:one b:1two-three',
      'a:one-21two-three',
      'a:one-2two-three',
    ],
    [
      'joined a third line',
      'a:one b:two c:eight-nine',
      'a:onetwo c:eight-nine',
      'a:onetwoeight-nine-2',
      'a:one b:twoeight-nine-2',
    ],
    ['joined another line', 'a x: b:one', 'a x:one', 'a b: x:one', 'a b:one x:'],
  ])('takes back its step after others %s, and does it again', (_what, before, after, current, undone) => {
    const history = createEditorHistory();
    pushUndoEntry(history, read(before), read(after));
    const back = step(history, 'undo', read(current));
    expect(back).toEqual(read(undone));
    // Redo has to arrive at exactly the state before the undo, with the work of others in it.
    expect(step(history, 'redo', back)).toEqual(read(current));
  });

  it('brings the caret back between the same words after others wrote before them', () => {
    const history = createEditorHistory();
    const selectionAfter = caretAt('a', 5);
    pushUndoEntry(history, read('a:one'), read('a:one-1'), { selectionBefore: caretAt('a', 3), selectionAfter });
    const undone = applyUndoRedo(history, 'undo', read('a:new-one-1'));
    // The caret stood at 3, behind "one". Others put the four characters "new-" before it, so it
    // belongs at 7.
    expect([undone?.before, undone?.selectionBefore]).toEqual([read('a:new-one'), caretAt('a', 7)]);
    const redone = applyUndoRedo(history, 'redo', read('a:very-new-one'));
    // Redo uses the selection from after the step: 5, moved by the nine characters of "very-new-",
    // gives 14. The text differs from what undo left, so the place has to be worked out from the
    // current blocks.
    expect([redone?.before, redone?.selectionBefore]).toEqual([read('a:very-new-one-1'), caretAt('a', 14)]);

    // The two ends of a selection move separately. Only the first block got four more characters,
    // so 1 becomes 5 while the end in the other block stays at 2.
    const range = (offset: number) => ({ first: { blockId: 'a', offset }, last: { blockId: 'b', offset: 2 } });
    pushUndoEntry(history, read('a:one b:two'), read('a:o b:o'), { selectionBefore: range(1) });
    expect(applyUndoRedo(history, 'undo', read('a:new-o b:o'))?.selectionBefore).toEqual(range(5));
  });

  it('goes on to the step before when others left nothing of the last one', () => {
    const history = createEditorHistory();
    pushUndoEntry(history, read('a b'), read('a:a1 b'));
    pushUndoEntry(history, read('a:a1 b'), read('a:a1 b:b1'));
    // The block of the last step is gone, so that step would change nothing. One call passes over
    // it and takes back the step before, which leaves nothing for the next call.
    expect(step(history, 'undo', read('a:a1 c'))).toEqual(read('a c'));
    expect(applyUndoRedo(history, 'undo', read('a c'))).toBeNull();
  });

  it('leaves the words of others alone that came in the middle of a typing group', () => {
    const history = createEditorHistory();
    pushUndoEntry(history, read('a b'), read('a:a1 b'), { mergeKey: 'a', timestamp: 0 });
    // Both pushes share a key and lie 1 ms apart, so they form one step. The words in the other
    // block came between them, and comparing the first list with the last would count them as part
    // of the typing.
    pushUndoEntry(history, read('a:a1 b:theirs'), read('a:a12 b:theirs'), { mergeKey: 'a', timestamp: 1 });
    expect(step(history, 'undo', read('a:a12 b:theirs'))).toEqual(read('a b:theirs'));
  });

  it('takes back its own steps in a synced block, and leaves what another page wrote there', () => {
    // The lines are nested in one block and take their position as id, so the same line is found
    // again in each version of the page.
    const page = (...lines: string[]): EditorBlock[] => [
      { id: 'synced', type: 'synced_block', children: lines.map((text, at) => block(`${at}`, text)) },
    ];
    const history = createEditorHistory();
    pushUndoEntry(history, page('Milk', 'Tea'), page('Milk 1', 'Tea'));
    pushUndoEntry(history, page('Milk 1', 'Tea'), page('Milk 1', 'Tea 2'));
    // Another page has written "Oat " in a line this history changed and has added a line. Undo
    // removes " 2" first and " 1" next, and both additions stay.
    const once = step(history, 'undo', page('Oat Milk 1', 'Tea 2', 'Eggs'));
    expect(once).toEqual(page('Oat Milk 1', 'Tea', 'Eggs'));
    const twice = step(history, 'undo', once);
    expect(twice).toEqual(page('Oat Milk', 'Tea', 'Eggs'));
    expect(step(history, 'redo', twice)).toEqual(once);
  });

  it('takes back a pasted image whose proportions came after the next step', () => {
    const history = createEditorHistory();
    const image = (properties = {}) => ({ id: 'image', type: 'image', url: '/a.png', properties });
    const [start, pasted] = [[block('a', 'a')], [block('a', 'a'), image()]];
    pushUndoEntry(history, start, pasted);
    // The image no longer equals the one that was pasted, as it has gained a proportion. Undo must
    // still remove it rather than take it for the work of others.
    expect(applyUndoRedo(history, 'undo', [block('a', 'a'), image({ aspectRatio: 2 })])?.before).toEqual(start);
  });

  it('shows a database once when others have moved it too', () => {
    const database = { id: 'db', type: 'database' };
    const list = (...holders: string[]) =>
      ['left', 'middle', 'right'].map((id) => ({
        ...{ id, type: 'quote' },
        children: [{ text: id }, ...(holders.includes(id) ? [database] : [])],
      }));
    const history = createEditorHistory();
    // The step moved the database from left to middle, and others then moved it on to the right.
    // Undo may neither leave it in two places nor lose it; the count of one rules out both.
    pushUndoEntry(history, list('left'), list('middle'));
    const shown = applyUndoRedo(history, 'undo', list('right'))?.before ?? [];
    expect(JSON.stringify(shown).match(/"db"/g)).toHaveLength(1);
  });

  it('goes back 100 steps', () => {
    // The letters come a full second apart, so none of them merge and 101 steps are pushed, one
    // more than is kept.
    const letters = Array.from({ length: 101 }, (_, at): [string, number] => [`${at}`, at * 1000]);
    expect(type(undefined, letters).history.undo).toHaveLength(100);
  });
});

describe('Enter, Backspace and Tab', () => {
  // Together the runs read "hello", with the bold ending after the second letter.
  const bold = { ...block('a', ''), children: [{ text: 'he', bold: true }, { text: 'llo' }] };
  const fresh = block('n', '');

  it('splits at the caret, drops what was selected, and keeps the marks', () => {
    // From 1 to 4 the selection covers "ell", across the end of the bold run. What is left on each
    // side keeps its own marks, and the caret goes to the start of the new block.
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
    // Enter and Backspace must agree on an empty item. It first moves out one level, from 2 to 1,
    // and becomes a paragraph only at level 0, where a missing indent counts as 0.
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
    // The new block goes above, so the heading keeps its id and its caret. Splitting it the usual
    // way would hand the text to a block with another id.
    expect(result).toEqual({ blocks: [fresh, heading], selection: { blockId: 'a', start: 0, end: 0 } });
  });

  // Backspace at the start turns the block into a paragraph and drops its properties. It is
  // refused with null where something besides the text would be lost, such as pictures or a
  // toggle's content, and also for code that is not empty.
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
    // The upper block survives with its id and type and takes over the runs of the lower one. The
    // caret lands at 4, the length of "item".
    expect(result?.blocks).toEqual([{ ...item, children: [{ text: 'item' }, ...bold.children] }]);
    expect(result?.selection).toEqual({ blockId: 'i', start: 4, end: 4 });
    // An image has no text to join, so there is no result.
    expect(mergeTextBlocks([bold, block('p', '', 'image')], 'a', 'forward')).toBeNull();
  });

  it('parts an address from its end, and makes them one again', () => {
    const href = 'https://a.example/room';
    const line = { ...block('a', ''), children: [{ text: 'See ' }, { text: href, href }, { text: ' now' }] };
    // The caret stands inside the link, before "/room". The part above must then lead to the
    // shorter address, and the rest is no link any more.
    const end = 'See https://a.example'.length;
    const parted = splitTextBlock([line], { blockId: 'a', start: end, end }, fresh);
    const [address] = href.split('/room');
    expect(parted?.blocks.map(({ children }) => children)).toEqual([
      [{ text: 'See ' }, { text: address, href: address }],
      [{ text: '/room' }, { text: ' now' }],
    ]);
    const [joined] = mergeTextBlocks(parted?.blocks ?? [], 'n', 'backward')?.blocks ?? [];
    // After joining, the two pieces are still separate runs, but both lead to the full address
    // again.
    expect(joined?.children?.filter((run) => 'href' in run && run.href === href)).toHaveLength(2);
  });

  it('indents list items only', () => {
    const item = [block('i', '', 'bulleted-list')];
    expect(indentListBlock(item, 'i', 1)?.[0]?.properties).toEqual({ indent: 1 });
    // An item that is already at the edge gives back the very same array, which differs from the
    // null for a block that is no list item.
    expect(indentListBlock(item, 'i', -1)).toBe(item);
    expect(indentListBlock([bold], 'a', 1)).toBeNull();
  });
});
