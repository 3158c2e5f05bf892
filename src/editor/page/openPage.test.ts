import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { AutosaveQueue } from '../../data/autosave/autosaveQueue';
import type { BlockChanges } from '../../data/autosave/blockWriter';
import type { LoadedPage } from '../../data/pages/routePages';
import { databasesIn } from '../../shared/blocks/blocks';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { OpenPage } from './openPage';
import { removedDatabases } from './removedDatabases';
import type { SavePayload, SaveQueue } from './saveQueue';

const text = (id: string, content: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text: content }] });

function pageWith(blocks: EditorBlock[], more: Partial<LoadedPage> = {}): LoadedPage {
  return {
    ...{ id: 'page', type: 'page', title: 'Title', metadata: { kept: 1 }, properties: { own: 1 }, position: 0 },
    ...{ parent_id: null, database_id: null, teamspace_id: null, icon: null, cover: null, archived: null },
    ...{ created_at: '', updated_at: '', created_by: null, last_edited_by: null, in_trash: null },
    content: JSON.stringify(blocks),
    ...more,
  };
}

function open(page: PageRecord, queue?: SaveQueue) {
  const state = {
    ...{ page, isBusy: false, sent: [] as JsonRecord[], created: [] as string[], handed: [] as PageRecord[] },
    trash: new Set<string>(),
  };
  const send = (payload: SavePayload) => {
    const record = typeof payload === 'function' ? payload('page') : payload;
    if (record) state.sent.push(record);
  };
  const opened = new OpenPage(page, {
    page: () => state.page,
    queue: () =>
      queue ?? {
        enqueueBlockCreation: (id) => state.created.push(id),
        enqueueBlockUpdate: () => {},
        enqueueBlockDeletion: () => {},
        forgetBlocks: () => {},
        holdsBlock: () => false,
        createsBlock: () => false,
        enqueuePageMetaUpdate: send,
        flushQueue: async () => true,
        whenSaved: async () => {},
      },
    databases: () => ({
      moveToTrash: async (id) => state.trash.add(id).has(id),
      restoreFromTrash: async (id) => state.trash.delete(id),
      moveBelow: async () => {},
    }),
    isBusy: () => state.isBusy,
    onTextLoaded: () => {},
    isLocked: () => false,
    notify: () => {},
    focusBlockElement: () => {},
    selectText: () => {},
    showBlocks: () => {},
    hasFocus: () => true,
    isWriting: () => true,
    onPageChanged: (changed) => {
      state.handed.push(changed);
      state.page = changed;
    },
  });
  const shown = () => opened.editor.blocks.map(getBlockPlainText).join('|');
  const type = (content: string) => opened.editor.handleBlockChange('a', { children: [{ text: content }] });
  return { opened, state, shown, type };
}

/** A queue that tries each save of the page once. */
function queueThat(saves: (takeBlocks: () => BlockChanges) => void): AutosaveQueue {
  const queue = new AutosaveQueue('page', {
    savePage: async () => {},
    write: async () => {},
    remove: async () => {},
    savePageWithBlocks: async (_pageId, _patch, takeBlocks) => saves(takeBlocks),
  });
  queue.configure({ maxRetries: 0 });
  return queue;
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  vi.advanceTimersByTime(1000);
});
afterEach(() => {
  removedDatabases.clear();
  vi.useRealTimers();
});

describe('another copy of the open page', () => {
  it('fills a page that waits for its text, and never one that was written in', () => {
    const empty = open(pageWith([text('a', '')]));
    empty.opened.receive(pageWith([text('b', 'late')]));
    expect(empty.shown()).toBe('late');

    const written = open(pageWith([text('a', '')]));
    written.type('typed');
    written.type('');
    written.opened.receive(pageWith([text('b', 'late')]));
    expect(written.opened.editor.blocks[0]?.id).toBe('a');
  });

  it.each([
    ['began before the last edit', { _routeRequestStartedAt: 900 }, false, 'mine'],
    ['began after the last edit', { _routeRequestStartedAt: 1100 }, false, 'theirs'],
    ['comes while edits are being saved', { _routeRequestStartedAt: 1100 }, true, 'mine'],
  ])('whose loading %s', (_name, stamps, isBusy, expected) => {
    const { opened, state, shown, type } = open(pageWith([text('a', 'old')]));
    type('mine');
    state.isBusy = isBusy;
    opened.receive(pageWith([text('a', 'theirs')], { ...stamps, _routeHydratedAt: 5 }));
    expect(shown()).toBe(expected);
  });

  it('that only brings back what was typed here keeps the history', () => {
    const { opened, state, shown, type } = open(pageWith([text('a', 'old')]));
    type('mine');
    vi.advanceTimersByTime(3000);
    opened.receive({ ...state.page, _routeHydratedAt: 5, _routeRequestStartedAt: performance.now() });
    expect(opened.editor.history('undo')).toBe(true);
    expect(shown()).toBe('old');
  });
});

it.each([
  ['of another window stay behind those typed here', [], 'Milk a and tea'],
  ['of an earlier save without an answer are not repeated', [[text('a', 'Milk and')]], 'Milk and tea'],
])('words %s', (_what, unanswered, merged) => {
  const { opened, shown, type } = open(pageWith([text('a', 'Milk')]));
  const common = opened.editor.blocks;
  type('Milk a');
  opened.text.mergeRemote(pageWith([text('a', 'Milk and tea')]), common, unanswered);
  expect(shown()).toBe(merged);
});

describe('the rest of the screen', () => {
  it('hears of typing in its pauses, of a title at once, and of everything before the page closes', () => {
    const { opened, state, type } = open(pageWith([text('a', 'old')]));
    for (const content of ['m', 'mi', 'min', 'mine']) {
      type(content);
      vi.advanceTimersByTime(100);
    }
    expect(state.handed).toHaveLength(0);
    vi.advanceTimersByTime(200);
    expect(state.handed).toHaveLength(1);
    expect(state.handed[0]).toMatchObject({ metadata: { kept: 1 }, properties: { own: 1 }, _localSyncTimestamp: 1300 });

    opened.saving.queuePageUpdate({ title: 'New' });
    vi.advanceTimersByTime(0);
    expect(state.handed[1]).toMatchObject({ title: 'New', properties: { title: 'New' } });
    expect(state.sent.at(-1)).toMatchObject({ title: 'New', metadata: { title: 'New' } });

    type('last');
    opened.saving.publish();
    expect(state.handed[2]?.content).toContain('last');
    expect(state.sent.at(-1)?.content).toBe(state.handed[2]?.content);
  });
});

describe('a synced block that is deleted here while another page writes in it', () => {
  it.each([
    ['stays deleted as a copy', 'original', 'Own', []],
    ['stays with its row as the original', null, 'Own|Milk powder', ['synced']],
  ])('%s', (_outcome, source, after, created) => {
    const blocks = (line: string): EditorBlock[] => [
      text('a', 'Own'),
      { id: 'synced', type: 'synced_block', properties: { synced_from: source }, children: [text('line', line)] },
    ];
    const { opened, state, shown } = open(pageWith(blocks('Milk')));
    const common = opened.editor.blocks;
    opened.saving.storedIds.add('synced');
    opened.editor.change(common.slice(0, 1));
    state.isBusy = true;
    opened.text.mergeRemote(pageWith(blocks('Milk powder')), common, []);
    opened.editor.history('undo');
    expect([shown(), state.created]).toEqual([after, created]);
  });
});

it('saves the merged text of a block when a save is repeated after another window was faster', async () => {
  const sent: BlockChanges[] = [];
  const queue = queueThat((takeBlocks) => {
    sent.push(takeBlocks());
    opened.text.mergeRemote(pageWith([text('a', 'AAA one'), text('b', 'new two')]), common, []);
    sent.push(takeBlocks());
  });
  const { opened, state, shown, type } = open(pageWith([text('a', 'one two')]), queue);
  const common = opened.editor.blocks;
  opened.saving.storedIds.add('a');
  state.isBusy = true;
  type('one two three');
  await queue.flushQueue();
  expect(shown()).toBe('AAA one|new two three');
  const texts = sent.map(({ written }) => written.map(({ payload }) => JSON.stringify(payload.properties)));
  expect(texts).toEqual([[expect.stringContaining('one two three')], [expect.stringContaining('"AAA one"')]]);
});

it('removes the row that another window made for a line after it was joined here', async () => {
  const removed: Array<readonly string[]> = [];
  const queue = queueThat((takeBlocks) => {
    opened.text.mergeRemote(pageWith([text('a', 'one'), text('b', 'two three')]), common, []);
    removed.push(takeBlocks().removed);
  });
  const { opened, state, shown } = open(pageWith([text('a', 'one'), text('b', 'two')]), queue);
  const common = opened.editor.blocks;
  state.isBusy = true;
  opened.editor.merge('b', 'backward');
  await queue.flushQueue();
  expect([shown(), removed]).toEqual(['onetwo three', [['b']]]);
});

it('never stores a database that was added and taken back without a connection, unless it is brought back', async () => {
  const stored: string[] = [];
  let isOffline = true;
  const queue = queueThat((takeBlocks) => {
    const { written } = takeBlocks();
    if (isOffline) throw new TypeError('Failed to fetch');
    stored.push(...written.map(({ blockId }) => blockId));
  });
  const { opened } = open(pageWith([text('a', 'Own')]), queue);
  opened.editor.change([...opened.editor.blocks, { id: 'db', type: 'database', children: [] }]);
  await queue.flushQueue();
  opened.editor.history('undo');
  isOffline = false;
  await queue.flushQueue();
  expect(stored).toEqual([]);
  opened.editor.history('redo');
  await queue.flushQueue();
  expect(stored).toEqual(['db']);
});

it('moves a database to the trash once the page is saved without it, and does not create it again after an undo', async () => {
  const stored: string[] = [];
  let isRefused = true;
  const queue = queueThat((takeBlocks) => {
    const { written } = takeBlocks();
    if (isRefused) throw new Error('Internal error');
    stored.push(...written.map(({ blockId, operation }) => `${operation} ${blockId}`));
  });
  const { opened, state } = open(pageWith([text('a', 'Own'), { id: 'db', type: 'database' }]), queue);
  opened.saving.storedIds.add('db');
  queue.enqueueBlockUpdate('db', { type: 'database' });
  opened.operations.handleDeleteBlock('db');
  await queue.flushQueue();
  await new Promise((resolve) => setImmediate(resolve));
  expect([...state.trash]).toEqual([]);
  isRefused = false;
  await queue.flushQueue();
  await vi.waitFor(() => expect([...state.trash]).toEqual(['db']));
  opened.editor.history('undo');
  await queue.flushQueue();
  await vi.waitFor(() => expect([...state.trash]).toEqual([]));
  expect(stored.filter((write) => write.startsWith('create'))).toEqual([]);
});

describe('a database inside a block', () => {
  const plan = (title: string): EditorBlock => {
    return { ...text('plan', title), type: 'toggle', children: [{ text: title }, { id: 'db', type: 'database' }] };
  };
  const page = (...blocks: EditorBlock[]) => pageWith([text('a', 'Own'), ...blocks]);
  const settled = () => new Promise((resolve) => setImmediate(resolve));

  it.each<[string, EditorBlock[], (page: OpenPage) => unknown]>([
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
        to.operations.handlePasteBlocks('a', [plan('Plan')], { start: 3, end: 3 });
      },
    ],
  ])('stays alive, and in one place, when it %s', async (_what, there, edit) => {
    const { opened, state } = open(page(plan('Plan')));
    for (const id of ['a', 'plan', 'db']) opened.saving.storedIds.add(id);
    const common = opened.editor.blocks;
    if (there.length === 0) state.trash.add('db');
    edit(opened);
    await settled();
    opened.text.mergeRemote(page(...there), common, []);
    await settled();
    expect([databasesIn(opened.editor.blocks).map(({ id }) => id), [...state.trash]]).toEqual([['db'], []]);
  });

  it('is left alone when it belongs to another page', async () => {
    const { opened, state } = open(page(plan('Plan')));
    opened.operations.handleDeleteBlock('plan');
    opened.editor.history('undo');
    opened.editor.history('redo');
    await settled();
    expect([[...state.trash], state.created]).toEqual([[], ['plan']]);
  });
});
