/*
 * Runs an open page against records handed to it as if from the server, and checks what the screen
 * shows, what is saved and which databases land in the trash. A real document, autosave queue and
 * editor work together here; saving and the trash are small fakes kept in memory. Edits go through
 * the editor into the document, foreign versions come in through `receive` or `merge`, and the
 * results are read back as joined plain text. Saves run when a test flushes the queue, because the
 * timers are fake, and what follows a save needs a further wait.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { AutosaveQueue } from '../../data/autosave/autosaveQueue';
import { PageDocument } from '../../data/pages/pageDocument';
import { removedDatabases } from '../../data/pages/removedDatabases';
import { samplePage } from '../../data/testing/samplePage';
import { databasesIn } from '../../shared/blocks/blocks';
import { blocksOfPage } from '../../shared/blocks/pageBlocks';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import type { BlockRecord, EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { createBlockOperations } from './blockOperations';
import { PageEditor } from './pageEditor';

const text = (id: string, content: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text: content }] });

const database: EditorBlock = { id: 'db', type: 'database' };
/** Makes the database one of the page. */
const row = database as unknown as BlockRecord;

/**
 * Blocks are stored as a JSON string in `content`, as in a page record; `more` is spread last, so
 * it can replace even that.
 */
const pageWith = (blocks: EditorBlock[], more: Partial<PageRecord> = {}): PageRecord =>
  samplePage('page', { content: JSON.stringify(blocks), ...more });

type Save = (patch: JsonRecord) => unknown;

/** A page on one screen, whose queue tries each save once. */
function open(page: PageRecord, save: Save = () => {}) {
  // Ids of the databases now in the trash. The fakes below change this set, so a test can also
  // fill it beforehand.
  const trash = new Set<string>();
  const document = new PageDocument(page, 'me', {
    openQueue: ({ pageId }) => {
      // The async wrapper turns an error thrown by `save` into a rejected promise, so a test can
      // refuse a save by simply throwing.
      const queue = new AutosaveQueue(pageId, { save: async (patch) => save(patch) });
      // Without retries, a refused save stays refused until the test flushes again.
      queue.configure({ maxRetries: 0 });
      return queue;
    },
    follow: () => () => {},
    trash: {
      // `add` returns the set itself, so this resolves to true, while `delete` below tells whether
      // the id was there.
      moveToTrash: async (id) => trash.add(id).has(id),
      restoreFromTrash: async (id) => trash.delete(id),
      moveBelow: async () => {},
      nameReaders: async () => '',
    },
  });
  const { editor, operations } = showOn(document);
  const shown = () => editor.blocks.map(getBlockPlainText).join('|');
  // Replaces the whole text of block `a`, so pages that use it need a block with that id.
  const type = (content: string) => editor.handleBlockChange('a', { children: [{ text: content }] });
  return { document, queue: document.queue, editor, operations, trash, shown, type };
}

/**
 * Adds one more screen to a document. Calling it twice gives two editors over the same blocks,
 * each with its own history.
 */
function showOn(document: PageDocument) {
  const editor = new PageEditor(document, {
    isLocked: () => false,
    notify: () => {},
    focusBlockElement: () => {},
    selectText: () => {},
    showBlocks: () => {},
    hasFocus: () => true,
    isWriting: () => true,
  });
  editor.follow();
  return { editor, operations: createBlockOperations(editor) };
}

/**
 * `base` is the list both sides started from. Tests must take it before their own edit, or that
 * edit would not count as a change.
 */
const merge = (document: PageDocument, page: PageRecord, base: EditorBlock[], mayHoldOurs = false) =>
  document.merge(page, blocksOfPage(page), base, mayHoldOurs);

beforeEach(() => {
  // `setImmediate` is not in the list and stays real, so tests can await it to let pending
  // promises finish while the autosave timers stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.advanceTimersByTime(1000);
});
afterEach(() => {
  // This record is shared by the whole module, so a database deleted in one test would still be
  // known in the next.
  removedDatabases.clear();
  vi.useRealTimers();
});

describe('what comes from the server', () => {
  it('fills a page that waits for its text, beside what was written there meanwhile', () => {
    const empty = open(pageWith([text('a', '')]));
    empty.document.receive(pageWith([text('b', 'late')]));
    expect(empty.shown()).toBe('late');

    const written = open(pageWith([text('a', '')]));
    written.type('typed');
    written.document.receive(pageWith([text('b', 'late')]));
    // Sorted, because the test asks that both lines survive and not which comes first.
    expect(written.shown().split('|').sort()).toEqual(['late', 'typed']);
  });

  it('leaves what is unsaved here, changes nothing when it is older than the last save, and shows otherwise', async () => {
    // `count` follows a fixed 0, so it must stay between 1 and 9 to give a valid day.
    const day = (count: number) => `2026-01-0${count}T10:00:00Z`;
    const { document, queue, shown, type } = open(pageWith([text('a', 'old')], { title: 'Old', updated_at: day(1) }));
    const receive = (line: string, title: string, count: number) => {
      document.receive(pageWith([text('a', line)], { title, updated_at: day(count) }));
      return [shown(), document.page.title];
    };
    type('mine');
    document.changeTitle('Mine');
    expect(receive('theirs', 'Theirs', 2)).toEqual(['mine', 'Mine']);
    // From here nothing is unsaved, so the time decides: 1 is older and leaves "mine" standing, 4
    // is newer and replaces both text and title.
    await queue.flushQueue();
    expect(receive('mine', 'Mine', 3)).toEqual(['mine', 'Mine']);
    expect(receive('old', 'Old', 1)).toEqual(['mine', 'Mine']);
    expect(receive('theirs', 'Theirs', 4)).toEqual(['theirs', 'Theirs']);
  });

  it('and was typed here keeps the history', () => {
    const { document, editor, shown, type } = open(pageWith([text('a', 'old')]));
    type('mine');
    document.receive(pageWith([text('a', 'mine')]));
    expect(editor.history('undo')).toBe(true);
    expect(shown()).toBe('old');
  });
});

it.each([
  ['of another window stay behind those typed here', false, 'Milk a and tea'],
  ['that may be those of an earlier save are not repeated', true, 'Milk and tea'],
])('words %s', (_what, mayHoldOurs, merged) => {
  const { document, shown, type } = open(pageWith([text('a', 'Milk')]));
  // Both cases start from "Milk", with "Milk a" here and "Milk and tea" there. As foreign words, "
  // and tea" goes behind " a". If the other text may hold an earlier save of ours, the "a" counts
  // as the start of "and" and is not written twice.
  const common = document.blocks;
  type('Milk a');
  merge(document, pageWith([text('a', 'Milk and tea')]), common, mayHoldOurs);
  expect(shown()).toBe(merged);
});

describe('the rest of the window', () => {
  it('shows a title as it is typed, and is left alone while somebody writes the text', async () => {
    const sent: JsonRecord[] = [];
    const { document, queue, type } = open(pageWith([text('a', 'old')]), (patch) => sent.push(patch));
    const listener = vi.fn();
    document.subscribe(listener);
    type('mine');
    expect(listener).not.toHaveBeenCalled();
    document.changeTitle('New');
    expect(listener).toHaveBeenCalledTimes(1);
    expect(document.page).toMatchObject({ title: 'New', properties: { title: 'New' } });
    await queue.flushQueue();
    // The array must match in length too, so the text and the title have to leave in one single
    // patch.
    expect(sent).toMatchObject([
      { title: 'New', metadata: { title: 'New' }, content: document.toLoadedPage().content },
    ]);
  });

  it('shows the same text on two screens, each with its own steps back', () => {
    const first = open(pageWith([text('a', 'one'), text('b', 'two')]));
    const second = showOn(first.document).editor;
    first.type('one more');
    second.handleBlockChange('b', { children: [{ text: 'two more' }] });
    expect([first.shown(), second.blocks.map(getBlockPlainText).join('|')]).toEqual(Array(2).fill('one more|two more'));
    // Takes back the first screen's step alone: "one more" becomes "one" on both, and "two more"
    // from the second stays.
    first.editor.history('undo');
    expect(second.blocks.map(getBlockPlainText).join('|')).toBe('one|two more');
  });
});

it('takes in what arrives late on a screen that was left, beside what was written since', () => {
  const opened = open(pageWith([text('a', 'one'), { id: 'image', type: 'image' }]));
  const left = showOn(opened.document).editor;
  // `follow` returns the function that ends it; calling that at once leaves this editor without
  // news of the document, though it can still write to it.
  left.follow()();
  opened.type('one more');
  left.handleBlockChange('image', { url: 'picture.png' });
  expect(opened.document.blocks).toEqual([text('a', 'one more'), { id: 'image', type: 'image', url: 'picture.png' }]);
  // `toBe` asks for the very same array, not merely equal blocks.
  expect(opened.editor.store.get().blocks).toBe(opened.document.blocks);
});

describe('a synced block that is deleted here while another page writes in it', () => {
  it.each([
    ['stays deleted as a copy', 'original', 'Own'],
    ['stays as the original', null, 'Own|Milk powder'],
  ])('%s', (_outcome, source, after) => {
    const blocks = (line: string): EditorBlock[] => [
      text('a', 'Own'),
      { id: 'synced', type: 'synced_block', properties: { synced_from: source }, children: [text('line', line)] },
    ];
    const opened = open(pageWith(blocks('Milk')));
    const common = opened.editor.blocks;
    // Keeps "Own" and drops the synced block, which the undo below tries to bring back after the
    // other page's words have arrived.
    opened.editor.change(common.slice(0, 1));
    merge(opened.document, pageWith(blocks('Milk powder')), common);
    opened.editor.history('undo');
    expect(opened.shown()).toBe(after);
  });
});

it('moves a database to the trash once the page is saved without it, and takes it out again after an undo', async () => {
  let isRefused = true;
  const save: Save = () => {
    if (isRefused) throw new Error('Internal error');
  };
  const opened = open(pageWith([text('a', 'Own'), database], { children: [row] }), save);
  opened.operations.handleDeleteBlock('db');
  await opened.queue.flushQueue();
  // Gives a move to the trash time to happen, so that the empty set below proves the refused save
  // caused none.
  await new Promise((resolve) => setImmediate(resolve));
  expect([...opened.trash]).toEqual([]);
  isRefused = false;
  await opened.queue.flushQueue();
  await vi.waitFor(() => expect([...opened.trash]).toEqual(['db']));
  opened.editor.history('undo');
  await opened.queue.flushQueue();
  await vi.waitFor(() => expect([...opened.trash]).toEqual([]));
});

describe('a database inside a block', () => {
  const plan = (title: string): EditorBlock => {
    return { ...text('plan', title), type: 'toggle', children: [{ text: title }, { id: 'db', type: 'database' }] };
  };
  // Leaves out `children`, so the database inside the plan is not the page's own unless a test
  // adds `row`.
  const page = (...blocks: EditorBlock[]) => pageWith([text('a', 'Own'), ...blocks]);
  const settled = () => new Promise((resolve) => setImmediate(resolve));

  it.each<[string, EditorBlock[], (page: ReturnType<typeof open>) => unknown]>([
    [
      'is deleted here while another window writes beside it',
      [plan('Plan B')],
      (to) => to.operations.handleDeleteBlock('plan'),
    ],
    [
      'is deleted in another window while this one writes beside it',
      [],
      (to) => to.editor.handleBlockChange('plan', { children: plan('Plan B').children }),
    ],
    [
      'moves with cut and paste while another window writes at its old place',
      [plan('Plan B')],
      (to) => {
        to.operations.handleDeleteBlock('plan');
        // "Own" has three letters, so 3 is the end of its text. The pasted plan carries the same
        // ids as the one just cut, which is how the database could end up in two places.
        to.operations.handlePasteBlocks('a', [plan('Plan')], { start: 3, end: 3 });
      },
    ],
  ])('stays alive, and in one place, when it %s', async (_what, there, edit) => {
    const opened = open({ ...page(plan('Plan')), children: [row] });
    const common = opened.editor.blocks;
    // An empty list means the other window deleted the plan, so its database starts in the trash
    // and has to be taken out again.
    if (there.length === 0) opened.trash.add('db');
    edit(opened);
    await settled();
    merge(opened.document, page(...there), common);
    await settled();
    // Exactly one `db` among the blocks rules out both a loss and a duplicate.
    expect([databasesIn(opened.editor.blocks).map(({ id }) => id), [...opened.trash]]).toEqual([['db'], []]);
  });

  it('is left alone when it belongs to another page', async () => {
    // No `row` among the children here, so neither the deletion nor its undo and redo may touch
    // the trash.
    const opened = open(page(plan('Plan')));
    opened.operations.handleDeleteBlock('plan');
    opened.editor.history('undo');
    opened.editor.history('redo');
    await settled();
    expect([...opened.trash]).toEqual([]);
  });
});
