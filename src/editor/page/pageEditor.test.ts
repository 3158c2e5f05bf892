/*
 * Checks a `PageEditor` and its block operations on a `PageDocument`, with mocks for the trash and
 * for the saving. `open` joins them: the document shows the blocks first, then the editor is built
 * on it and starts to follow it. A test changes the page through `operations` or `editor`, often
 * goes back with `editor.history('undo')`, and reads the outcome from `editor.blocks`, from the
 * store and from `takeFocusRequest`. One test sends long runs of random edits through the same
 * setup and compares the page, as JSON, with its start, its end and the content handed to the
 * queue.
 */
import { describe, expect, it, vi } from 'vitest';
import { AutosaveQueue } from '../../data/autosave/autosaveQueue';
import type { NotifyOfPage } from '../../data/pages/pageDatabases';
import { PageDocument } from '../../data/pages/pageDocument';
import { samplePage } from '../../data/testing/samplePage';
import { blocksToJson } from '../../shared/blocks/blockIdentity';
import { createBlockOfType, databasesIn, getNestedBlocks, getTextRuns } from '../../shared/blocks/blocks';
import { BLOCK_TYPES, isBlockType, traitsOf } from '../../shared/blocks/blockTypes';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { caretAt } from '../../shared/blocks/textSelection';
import type { BlockRecord, EditorBlock } from '../../shared/records';
import { AiReview } from '../ai/aiReview';
import { serializeBlockClipboard } from '../model/clipboard';
import { slashCommandItems, turnIntoItems } from '../model/slashCommands';
import { copyTextRange, type TextRange } from '../model/textRange';
import { type BlockOperations, createBlockOperations } from './blockOperations';
import { PageEditor } from './pageEditor';

/**
 * The words default to the id, so `text('c2')` is a paragraph that reads "c2" and an expected text
 * names its block.
 */
const text = (id: string, content = id, type = 'paragraph'): EditorBlock => ({
  id,
  type,
  children: [{ text: content }],
});

/** A queue that saves at once. */
function fakeServer() {
  let content: unknown = null;
  const queue = new AutosaveQueue('page', { save: async () => {} });
  Object.assign<AutosaveQueue, Partial<AutosaveQueue>>(queue, {
    enqueuePageMetaUpdate: (patch) => {
      // A patch given as a function is worked out at once, so the content is the page as it stands
      // at that moment. A patch without content leaves the last one in place.
      content = (typeof patch === 'function' ? patch() : patch).content ?? content;
    },
    flushQueue: async () => true,
    whenSaved: async () => {},
  });
  return { queue, content: () => content };
}

function open(blocks: EditorBlock[], { isLocked = false } = {}) {
  const server = fakeServer();
  // The default answers are those of a trash that works. The name from `nameReaders` turns up
  // again in the expected notice about a deleted database.
  const databases = {
    moveToTrash: vi.fn(async () => true),
    restoreFromTrash: vi.fn(async () => {}),
    moveBelow: vi.fn(async () => {}),
    nameReaders: vi.fn(async () => 'the rollup "Total" of "Clients"'),
  };
  const notices: string[] = [];
  const selected: TextRange[] = [];
  const notifySaving = vi.fn<NotifyOfPage>();
  const services = { openQueue: () => server.queue, follow: () => () => {}, trash: databases };
  const children = databasesIn(blocks).map(({ id, type }) => ({ id, type }) as BlockRecord);
  const document = new PageDocument(samplePage('page', { content: '[]', children }), 'me', services);
  document.showText(blocks);
  document.notify = notifySaving;
  // The focus callbacks read `editor`, which has no value until the constructor has returned. A
  // constructor that called them would throw a ReferenceError.
  const editor = new PageEditor(document, {
    isLocked: () => isLocked,
    notify: (_type, message) => notices.push(message),
    focusBlockElement: () => {},
    selectText: (range) => selected.push(range),
    showBlocks: () => {},
    hasFocus: (blockId) => editor.store.get().activeId === blockId,
    isWriting: () => editor.store.get().activeId !== null,
  });
  editor.follow();
  return { editor, operations: createBlockOperations(editor), server, databases, notices, selected, notifySaving };
}

/** A small generator with a seed, so that a failing run can be repeated. */
function randomFrom(seed: number) {
  // Seed 0 starts from 1 instead of 0. The bit operations and `Math.imul` cut each later state to
  // 32 bits, so a seed gives the same numbers on any machine.
  let state = seed * 2654435761 + 1;
  return (below: number) => {
    state = (Math.imul(state ^ (state >>> 15), 2246822519) + 374761393) | 0;
    // The state may be negative after `| 0`; without `Math.abs` the remainder could be too, and
    // would be no index. The result runs from 0 to `below` - 1.
    return Math.abs(state) % below;
  };
}

/**
 * Shared by several tests and opened again for each seed, so edits have to build new blocks
 * instead of changing these. Tests reach the column list as `editor.blocks[4]`.
 */
const PAGE: EditorBlock[] = [
  text('a', 'first'),
  text('b', 'second', 'bulleted-list'),
  {
    ...text('c', 'outer', 'bulleted-list'),
    children: [{ text: 'outer' }, text('c1', 'in', 'bulleted-list'), text('c2')],
  },
  { id: 'd', type: 'divider' },
  {
    id: 'e',
    type: 'column_list',
    children: [
      { id: 'e1', type: 'column', children: [text('e11'), text('e12', 'x', 'to_do')] },
      { id: 'e2', type: 'column', children: [text('e21')] },
    ],
  },
  text('f', 'last', 'heading-1'),
];

it('leaves the caret in a text, not in a database, when an undo takes the line below it away', () => {
  const { editor, operations } = open([text('a', 'above'), { id: 'd', type: 'database' }]);
  // The new line stands below the database, so the closest block that the undo leaves is the
  // database, which offers a caret no text.
  operations.handleAddBlock('paragraph', editor.blocks[1]);
  expect(editor.blocks).toHaveLength(3);
  editor.history('undo');
  expect([editor.blocks.length, editor.store.get().activeId]).toEqual([2, 'a']);
});

it('calls off what has not arrived by the undo that would reach behind it', () => {
  const { editor } = open([text('a', 'one')]);
  const write = (words: string) => editor.handleBlockChange('a', { children: [{ text: words }] });
  const callOff = vi.fn();
  write('one two');
  editor.beginStep(callOff);
  write('one two three');
  const afterUndo = () => {
    editor.history('undo');
    return [getBlockPlainText(editor.blocks[0] ?? text('a')), callOff.mock.calls.length];
  };
  // The first undo takes back "three". The second is used up by calling off the step and leaves
  // the text alone, and the third gets to what was written before the step. The callback has run
  // once in the end.
  expect([afterUndo(), afterUndo(), afterUndo()]).toEqual([
    ['one two', 0],
    ['one two', 1],
    ['one', 1],
  ]);
});

describe('any run of edits', () => {
  it('goes back to the start and forward to the end', () => {
    for (let seed = 0; seed < 300; seed += 1) runWithSeed(seed);
  });

  function runWithSeed(seed: number) {
    const random = randomFrom(seed);
    const { editor, operations, server } = open(PAGE);
    const first = blocksToJson(editor.blocks);
    const all = (blocks: EditorBlock[]): EditorBlock[] =>
      blocks.flatMap((block) => [block, ...all(getNestedBlocks(block))]);
    // An empty list would give undefined in spite of the cast; the page can be picked from because
    // it keeps at least one block.
    const pick = <Entry>(entries: readonly Entry[]): Entry => entries[random(entries.length)] as Entry;
    const anyBlock = () => pick(all(editor.blocks));
    const types = ['paragraph', 'heading-2', 'numbered-list', 'to_do', 'code', 'divider', 'toggle'];
    // The edits hit blocks they may not suit, such as a split in a divider, and their results go
    // unchecked: a refusal is fine as long as the page as a whole can be undone. The first edit
    // puts the nested blocks back behind the new text, as `children` holds both. The order of the
    // entries decides what a seed does.
    const edits: Array<(block: EditorBlock) => void> = [
      (block) =>
        editor.handleBlockChange(block.id, { children: [{ text: `t${random(99)}` }, ...getNestedBlocks(block)] }),
      (block) => editor.split({ blockId: block.id, start: random(4), end: 2 + random(4) }),
      (block) => editor.merge(block.id, random(2) ? 'backward' : 'forward'),
      (block) => editor.indent(block.id, random(3) ? 1 : -1),
      (block) => operations.handleAddBlock(pick(types), block, { placement: random(2) ? 'above' : 'below' }),
      (block) => operations.handleDeleteBlock(block.id, { mergeWithPrevious: random(2) === 0 }),
      (block) => operations.handleDuplicateBlock(block),
      (block) => operations.handleMoveBlock(block.id, random(2) ? 'up' : 'down'),
      (block) => operations.dropBlock(block.id, pick(editor.blocks).id, random(2) ? 'above' : 'below'),
      (block) => operations.turnInto(block, pick(types)),
      (block) => operations.replaceByType(block.id, pick(types)),
      (block) => operations.handlePasteBlocks(block.id, [text('p', 'pasted'), pick(PAGE)], { start: 1, end: 2 }),
      (block) => {
        // The end is drawn apart from the start, so it may come before it on the page, or lie in
        // the same block or in one nested in it.
        const last = { blockId: anyBlock().id, offset: random(4) };
        operations.removeText({ first: { blockId: block.id, offset: random(4) }, last });
      },
      (block) => {
        // One to five blocks at the top: 2 and 3 + 0 select a single one, 0 and 3 + 2 select five.
        // On a page that has become shorter the list may be empty.
        const selectedIds = editor.blocks.slice(random(3), 3 + random(3)).map(({ id }) => id);
        editor.store.setSelection({
          anchorId: block.id,
          focusId: null,
          selectedIds,
          isDragging: false,
          isSelecting: false,
        });
        pick([
          () => operations.duplicateSelection(),
          () => operations.moveSelection(random(2) ? 'up' : 'down'),
          () => operations.deleteSelection(),
          () => operations.colorSelection('textColor', { kind: 'preset', id: 'blue' }),
        ])();
      },
    ];
    // The block is picked from the page as the last step left it; ids from the start may be gone
    // by then.
    for (let step = 0; step < 90; step += 1) pick(edits)(anyBlock());

    const last = blocksToJson(editor.blocks);
    const name = `seed ${seed}`;
    expect(server.content(), name).toBe(last);
    // `history` returns false when no step is left, which ends the loop.
    while (editor.history('undo'));
    expect(blocksToJson(editor.blocks), name).toBe(first);
    while (editor.history('redo'));
    expect(blocksToJson(editor.blocks), name).toBe(last);
    expect(server.content(), name).toBe(last);
    // Pasting brings in `p` and blocks of `PAGE` with ids that may be on the page already, and
    // duplicating repeats whole blocks. Rows are looked up by id, so a repeated one would mix two
    // blocks up.
    const ids = all(editor.blocks).map((block) => block.id);
    expect(new Set(ids).size, name).toBe(ids.length);
  }
});

describe('what the rows of a page hear', () => {
  it('is one call for the edited block, whatever the length of the page', () => {
    const { editor } = open(Array.from({ length: 500 }, (_, index) => text(`${index}`)));
    const calls: string[] = [];
    // All 500 rows listen, and so does the order; typing moves no block, so neither the other 499
    // nor the order may be called.
    for (const id of editor.store.order()) editor.store.subscribeRow(id, () => calls.push(id));
    editor.store.subscribe('order', () => calls.push('order'));
    editor.handleBlockChange('250', { children: [{ text: 'typed' }] });
    expect(calls).toEqual(['250']);
  });
});

describe('operations', () => {
  it('puts the caret back when a split and a merge are undone', () => {
    const { editor } = open([text('a', 'hello')]);
    editor.selectionChanged(caretAt('a', 2), false);
    editor.split(caretAt('a', 2));
    const made = editor.blocks[1]?.id ?? '';
    // "hello" was split into "he" and "llo" and is whole again here. The two undos part it and
    // then join it, and the caret is back behind "he".
    editor.merge(made, 'backward');
    expect(editor.blocks.map(getBlockPlainText)).toEqual(['hello']);
    editor.history('undo');
    editor.history('undo');
    expect(editor.takeFocusRequest('a')).toEqual(caretAt('a', 2));
  });

  it('works inside containers without touching what stands around them', () => {
    const { editor, operations } = open(PAGE);
    editor.split(caretAt('e11', 1));
    operations.replaceByType('e21', 'heading-1');
    const [left, right] = getNestedBlocks(editor.blocks[4] as EditorBlock);
    // "e11" is split after its first letter into "e" and "11", both still in the left column,
    // above the "x" of the to-do. The text of a container joins its blocks with line breaks.
    expect(getBlockPlainText(left as EditorBlock)).toBe('e\n11\nx');
    expect(getNestedBlocks(right as EditorBlock)).toMatchObject([{ id: 'e21', type: 'heading-1' }]);
    expect(editor.blocks).toHaveLength(PAGE.length);
  });

  it('leaves on the page what a block holds, whatever the menus make of it', () => {
    const lost: string[] = [];
    for (const { id: type } of turnIntoItems) {
      // A divider holds nothing.
      for (const from of Object.keys(BLOCK_TYPES).filter((other) => other !== 'divider')) {
        const block = {
          ...text('a', 'kept', from),
          ...(traitsOf(from).text === null && { url: 'kept', children: [] }),
        };
        const { editor, operations } = open([block]);
        operations.turnInto(block, type);
        // The whole page is searched, as a type that cannot hold the text may hand it to a block
        // beside it.
        if (!blocksToJson(editor.blocks).includes('kept')) lost.push(`${from} as ${type}`);
      }
    }
    for (const { id: type } of slashCommandItems.filter((item) => isBlockType(item.id))) {
      const { editor, operations } = open([text('a', '/hkept')]);
      operations.replaceByType('a', type, '/h');
      // The quotes make the match exact: "/hkept" with the typed command still in it would count
      // as a loss, too.
      if (!/"kept"/.test(blocksToJson(editor.blocks))) lost.push(`a line by "/" as ${type}`);
    }
    expect(lost).toEqual([]);
  });

  it('changes nothing when a block is turned into what it is', () => {
    const toggle = { ...text('a', 'summary', 'toggle'), content: 'body', isOpen: true };
    const { editor, operations } = open([toggle]);
    operations.turnInto(toggle, 'toggle');
    expect(editor.blocks).toEqual([toggle]);
  });

  it.each<[string, Partial<EditorBlock>, string[]]>([
    ['joins what is left of the first and the last', {}, ['heading-1: onour', 'paragraph: after']],
    [
      'leaves a last block that holds more than text',
      { type: 'toggle', content: 'body' },
      ['heading-1: on', 'toggle: our', 'paragraph: after'],
    ],
  ])('takes out a text selected over several blocks: %s', (_name, last, expected) => {
    const blocks = [
      text('a', 'one', 'heading-1'),
      text('b'),
      text('c'),
      { ...text('d', 'four'), ...last },
      text('after'),
    ];
    const { editor, operations, selected } = open(blocks);
    // "one" keeps "on" and "four" keeps "our"; the blocks between go altogether. Joined, they read
    // "onour" in the type of the first block.
    const range = { first: { blockId: 'a', offset: 2 }, last: { blockId: 'd', offset: 1 } };
    const copied = copyTextRange(editor.blocks, range).map((block) => `${block.type}: ${getBlockPlainText(block)}`);
    expect(copied).toEqual(['paragraph: e', 'paragraph: b', 'paragraph: c', `${last.type ?? 'paragraph'}: f`]);
    operations.removeText(range);
    expect(editor.blocks.map((block) => `${block.type}: ${getBlockPlainText(block)}`)).toEqual(expected);
    expect(editor.takeFocusRequest('a')).toEqual(caretAt('a', 2));
    editor.history('undo');
    expect(editor.blocks).toEqual(blocks);
    // The undo gives back the selection over the blocks through `selectText`, as a caret request
    // for one block could not express it.
    expect(selected).toEqual([range]);
  });

  it('selects nothing again in a text that was left before the undone change', () => {
    const { editor } = open([text('a'), text('b')]);
    editor.selectionChanged({ blockId: 'b', start: 0, end: 1 }, false);
    editor.handleBlockChange('b', { type: 'quote' });
    editor.history('undo');
    expect(editor.takeFocusRequest('b')).toEqual(caretAt('b', 1));
  });

  // The two ids are where the caret must be after the undo and after the redo. For the deleted
  // divider, the undo leads to `d`, which is back, and the redo to `c`, the block before the gap.
  it.each<[string, string, string, (operations: BlockOperations, editor: PageEditor) => void]>([
    ['a deleted block', 'd', 'c', ({ handleDeleteBlock }) => handleDeleteBlock('d')],
    ['a deleted column', 'e21', 'e12', ({ handleDeleteBlock }) => handleDeleteBlock('e2')],
    ['a ticked to-do in a column', 'e12', 'e12', (_, editor) => editor.handleBlockChange('e12', { checked: true })],
    ['a moved block', 'f', 'f', ({ dropBlock }) => dropBlock('f', 'c', 'above')],
    ['an added block', 'e21', 'new', ({ handleAddBlock }, editor) => handleAddBlock('quote', editor.blocks[4])],
  ])('leads to what an undo and a redo change, away from the caret: %s', (_name, undone, redone, change) => {
    const { editor, operations } = open(PAGE);
    // The id of an added block is made up during the test, so an id outside this list is reported
    // as `new`.
    const known = ['a', 'b', 'c', 'd', 'e11', 'e12', 'e21', 'f'];
    const goBack = () => editor.requestFocus(caretAt('a', 1));
    const placeAfter = (direction: 'undo' | 'redo') => {
      goBack();
      editor.selectionChanged(caretAt('a', 1), false);
      editor.history(direction);
      const { activeId } = editor.store.get();
      return known.includes(activeId ?? '') ? activeId : 'new';
    };
    goBack();
    editor.selectionChanged(caretAt('a', 1), false);
    change(operations, editor);
    expect([placeAfter('undo'), placeAfter('redo')]).toEqual([undone, redone]);
  });

  it.each([
    [true, 'e\ninside', 'tour'],
    [false, 'e', 'tour\ninside'],
  ])('takes out what a toggle shows, not what it hides (open: %s)', (isOpen, copied, left) => {
    const toggle = { id: 'a', type: 'toggle', isOpen, children: [{ text: 'te' }, text('b', 'inside')] };
    const { editor, operations } = open([toggle, text('d', 'four')]);
    const range = { first: { blockId: 'a', offset: 1 }, last: { blockId: 'd', offset: 1 } };
    // Open, the toggle gives up "inside" along with the "e" of "te", and "t" and "our" become
    // "tour". Closed, the nested block is not part of what was selected and stays in the toggle.
    expect(copyTextRange(editor.blocks, range).map(getBlockPlainText)).toEqual([copied, 'f']);
    operations.removeText(range);
    expect(editor.blocks.map(getBlockPlainText)).toEqual([left]);
  });

  it('adds a column beside another, and takes the columns away with their last one', () => {
    const { editor, operations } = open(PAGE);
    const columns = () => getNestedBlocks(editor.blocks[4] as EditorBlock);
    operations.handleAddBlock('paragraph', columns()[0]);
    const added = columns()[1] as EditorBlock;
    expect(added).toMatchObject({ type: 'column', children: [{ type: 'paragraph', children: [{ text: '' }] }] });
    expect(editor.store.get().activeId).toBe(getNestedBlocks(added)[0]?.id);
    operations.handleDeleteBlock(added.id);
    operations.handleDeleteBlock('e2');
    expect(editor.store.get().activeId).toBe('e11');
    operations.turnInto(editor.blocks[4] as EditorBlock, 'paragraph');
    expect(columns()).toHaveLength(1);
    operations.handleDeleteBlock('e1');
    expect(editor.blocks.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'd', 'f']);
    // The first undo brings back the list with `e1`, the second `e2`. The refused change of the
    // list into a paragraph left no step, or two would not be enough.
    editor.history('undo');
    editor.history('undo');
    expect(columns().map(({ id }) => id)).toEqual(['e1', 'e2']);
  });

  it('follows an Enter that came before the results of a mention, while writing has gone on', () => {
    const { editor, operations } = open([text('a', 'ask @anon'), text('b', '')]);
    // The "@" is at 4 and the query has two letters, so the mention ends at 7, where Enter was
    // pressed; "on" was written after that.
    const menu = { isOpen: true, blockId: 'a', start: 4, query: 'an', position: { top: 0, left: 0 }, chosenAt: 7 };
    const lines = () =>
      editor.blocks.map((block) =>
        getTextRuns(block)
          .map((run) => run.text)
          .join(''),
      );
    editor.requestFocus(caretAt('a', 9));
    operations.insertMention('a', menu, { id: 'p', type: 'page', title: 'Anna' });
    expect(lines()).toEqual(['ask @Anna on', '']);
    expect(editor.takeFocusRequest('a')).toEqual(caretAt('a', 12));
    editor.history('undo');

    editor.requestFocus(caretAt('a', 9));
    operations.breakAfterMention('a', menu);
    expect(lines()).toEqual(['ask @an', 'on', '']);
    const below = editor.blocks[1]?.id ?? '';
    expect(editor.takeFocusRequest(below)).toEqual(caretAt(below, 2));
    editor.history('undo');

    // Once the writing has moved to another block, the line is still broken, but the caret must
    // not be pulled back to it.
    editor.requestFocus(caretAt('b', 0));
    editor.selectionChanged(caretAt('b', 0), false);
    operations.breakAfterMention('a', menu);
    expect(lines()).toEqual(['ask @an', 'on', '']);
    expect(editor.store.get().activeId).toBe('b');
  });

  it('inserts a mention without losing the text and marks around it', () => {
    const block = { ...text('a'), children: [{ text: 'ask ' }, { text: '@an or @andy', bold: true }] };
    const { editor, operations } = open([block]);
    operations.insertMention('a', { start: 4, query: 'an' }, { id: 'p', type: 'page', title: 'Anna' });
    expect(getTextRuns(editor.blocks[0] as EditorBlock)).toEqual([
      { text: 'ask ' },
      { text: '@Anna', bold: true, href: '/files/editor/p', page_id: 'p' },
      { text: ' ', bold: true },
      { text: ' or @andy', bold: true },
    ]);
    expect(editor.takeFocusRequest('a')).toEqual(caretAt('a', 10));
    editor.history('undo');
    expect(editor.blocks[0]).toEqual(block);
  });

  it.each<[string, (operations: BlockOperations, block: EditorBlock, editor: PageEditor) => void, string[]]>([
    ['a slash choice', (to) => to.replaceByType('a', 'heading-1'), ['heading-1>quote']],
    ['a divider', (to) => to.replaceByType('a', 'divider'), ['divider', 'paragraph', 'quote']],
    ['code', (to, block) => to.turnInto(block, 'code'), ['code', 'quote']],
    [
      'a pasted text',
      (to) => to.handlePasteBlocks('a', [text('p', 'p', 'to_do')], { start: 0, end: 0 }),
      ['to_do>quote'],
    ],
    [
      'a pasted divider',
      (to) => to.handlePasteBlocks('a', [{ id: 'p', type: 'divider' }], { start: 0, end: 0 }),
      ['paragraph>quote', 'divider'],
    ],
    [
      "the AI's answer",
      (_to, _block, editor) => {
        const review = new AiReview(editor);
        const blocks = [text('p', 'p', 'to_do')];
        review.store.setState({ operation: 'ask_ai', targetBlockId: 'a', prompt: '', status: 'ready', blocks }, true);
        review.apply('replace');
      },
      ['to_do', 'quote'],
    ],
  ])('keeps the blocks inside a paragraph whose place is taken by %s', (_name, act, expected) => {
    const block = { ...text('a'), children: [{ text: '' }, text('inner', 'inner', 'quote')] };
    const { editor, operations } = open([block]);
    act(operations, block, editor);
    // Each top block is written with the types directly inside it: "heading-1>quote" is a quote
    // that stayed inside, while "divider", "paragraph", "quote" are three blocks in a row because
    // a divider can hold nothing.
    const types = editor.blocks.map((top) => [top, ...getNestedBlocks(top)].map(({ type }) => type).join('>'));
    expect(types).toEqual(expected);
  });

  it('moves a database to the trash instead of deleting its rows, and brings it back without a notice of it', async () => {
    const database = { ...createBlockOfType('database'), id: 'db' };
    const { editor, operations, databases, notifySaving } = open([text('a'), database]);
    // The first move to the trash answers false, which must not lead to a notice; the second
    // deletion gets the default true.
    databases.moveToTrash.mockResolvedValueOnce(false);
    operations.handleDeleteBlock('db');
    await vi.waitFor(() => expect(databases.moveToTrash).toHaveBeenCalledWith('db', 'page'));
    editor.history('undo');
    await vi.waitFor(() => expect(databases.restoreFromTrash).toHaveBeenCalledWith('db'));
    // The page that another window has saved still shows it.
    expect(notifySaving).not.toHaveBeenCalled();
    // Cleared, or the later wait for a restore would be met by this first call.
    databases.restoreFromTrash.mockClear();

    operations.handleDeleteBlock('db');
    await vi.waitFor(() => expect(notifySaving).toHaveBeenCalled());
    expect(notifySaving.mock.calls[0]?.[1]).toMatch(/brings it back\. Until then, it is missing in the rollup "Total"/);
    const hide = vi.fn();
    // The third argument is a promise that ends the notice. It has to stay open until the undo has
    // made the message pointless.
    void notifySaving.mock.calls[0]?.[2]?.then(hide);
    expect(hide).not.toHaveBeenCalled();
    editor.history('undo');
    await vi.waitFor(() => expect(hide).toHaveBeenCalled());
    await vi.waitFor(() => expect(databases.restoreFromTrash).toHaveBeenCalledWith('db'));
    operations.turnInto(database, 'paragraph');
    expect(editor.blocks[1]?.type).toBe('database');
  });

  it('copies and moves a database inside a list item as one on the page', async () => {
    const item = {
      ...text('i', 'item', 'bulleted-list'),
      children: [{ text: 'item' }, { ...createBlockOfType('database'), id: 'db' }],
    };
    const { editor, operations, databases } = open([text('a'), item]);
    const databaseIn = (index: number) => getNestedBlocks(editor.blocks[index] as EditorBlock)[0];
    operations.handleDuplicateBlock(item);
    const copy = databaseIn(2);
    expect(copy).toMatchObject({ type: 'database', properties: { _copyOf: 'db' } });

    operations.handleDeleteBlock('i');
    await vi.waitFor(() => expect(databases.moveToTrash).toHaveBeenCalledWith('db', 'page'));
    // `db` is no longer on the page, so the paste brings back the database itself. The next one
    // finds it there and makes a copy.
    operations.handlePasteBlocks('a', [item], { start: 1, end: 1 });
    await vi.waitFor(() => expect(databases.restoreFromTrash).toHaveBeenCalledWith('db'));
    operations.handlePasteBlocks('a', [item], { start: 1, end: 1 });
    // The database itself counts by its id and the copies by their source, which gives `db` three
    // times; the ids themselves must differ.
    const pasted = databasesIn(editor.blocks).map(({ id, properties }) => (id === 'db' ? id : properties?._copyOf));
    expect(pasted).toEqual(['db', 'db', 'db']);
    expect(new Set(databasesIn(editor.blocks).map(({ id }) => id)).size).toBe(3);
  });

  it('shows a database that is pasted into a synced block from where it is', () => {
    const { editor, operations } = open([{ id: 's', type: 'synced_block', children: [text('s1')] }]);
    operations.handlePasteBlocks('s1', [{ ...createBlockOfType('database'), id: 'db' }], { start: 2, end: 2 });
    expect(editor.blocks[0]?.children).toMatchObject([{ id: 's1' }, { type: 'database_embed', database_id: 'db' }]);
  });

  it('leaves one empty paragraph when the last block goes', () => {
    const { editor, operations } = open([text('a')]);
    operations.handleDeleteBlock('a');
    expect(editor.blocks).toMatchObject([{ type: 'paragraph', children: [{ text: '' }] }]);
    expect(editor.store.get().activeId).toBe(editor.blocks[0]?.id);
  });

  it('keeps the caret in a block that moves', () => {
    const { editor, operations } = open(PAGE);
    // In the second case the caret is in `e21` while the whole column list moves, so it has to
    // survive a move of a block around it.
    for (const [blockId, moved] of [
      ['b', 'b'],
      ['e21', 'e'],
    ] as const) {
      const caret = caretAt(blockId, 1);
      editor.selectionChanged(caret, false);
      operations.handleMoveBlock(moved, 'up');
      expect(editor.takeFocusRequest(blockId)).toEqual(caret);
    }
  });

  it.each<[string, (operations: BlockOperations) => void]>([
    ['deleted', (operations) => operations.deleteSelection()],
    ['moved', (operations) => operations.moveSelection('down')],
    ['duplicated', (operations) => operations.duplicateSelection()],
  ])('selects the blocks again that were %s when that is undone', (_, act) => {
    const { editor, operations } = open([text('a'), text('b'), text('c')]);
    editor.selectBlocks(['a', 'b']);
    act(operations);
    const { activeId } = editor.store.get();
    // A browser would report a caret in the block the action has activated. The undo must select
    // both blocks again in spite of it.
    if (activeId) editor.selectionChanged(caretAt(activeId, 0), false);
    editor.history('undo');
    expect(editor.store.get().selection.selectedIds).toEqual(['a', 'b']);
  });

  it.each([
    ['as it was at the same place', caretAt('a', 1), 'a', true],
    ['only as a copy elsewhere in the line', caretAt('a', 0), 'a', false],
    ['only as a copy in another block', caretAt('a', 1), 'c', false],
  ])('brings back what was cut %s', (_, caret, blockId, isBack) => {
    const blocks = [text('a', 'ab'), text('b', 'b', 'quote'), text('c')];
    const { editor, operations } = open(blocks);
    // The cut takes the "b" of "ab" and all of the quote, which leaves "a" and `c`; its place is
    // offset 1 in `a`.
    const range = { first: { blockId: 'a', offset: 1 }, last: { blockId: 'b', offset: 1 } };
    operations.removeText(range, false, true);
    expect(editor.blocks).toHaveLength(2);
    editor.selectionChanged(caret, false);
    expect(editor.pasteBack(serializeBlockClipboard(copyTextRange(blocks, range)), blockId, true)).toBe(isBack);
    expect(blocksToJson(editor.blocks) === blocksToJson(blocks)).toBe(isBack);
  });

  it('refuses every edit of a locked page', () => {
    const { editor, operations, notices } = open(PAGE, { isLocked: true });
    const a = PAGE[0] as EditorBlock;
    operations.handleAddBlock('paragraph', a);
    operations.handleDeleteBlock('a');
    operations.handleDuplicateBlock(a);
    operations.handleMoveBlock('a', 'down');
    operations.turnInto(a, 'code');
    operations.dropBlock('a', 'b', 'below');
    operations.replaceByType('a', 'code');
    editor.handleBlockChange('a', { children: [] });
    expect([editor.split(caretAt('a', 1)), editor.merge('a', 'forward'), editor.history('undo')]).toEqual([
      false,
      false,
      false,
    ]);
    // The same array and not an equal one: a refused edit may not even rebuild the blocks.
    expect(editor.blocks).toBe(PAGE);
    expect(new Set(notices)).toEqual(new Set(['Unlock the page to edit it']));
  });
});
