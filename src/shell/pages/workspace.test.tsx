// @vitest-environment happy-dom
import { act, render } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { AutosaveQueue, type AutosaveServices } from '../../data/autosave/autosaveQueue';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { fetchWorkspaceData } from '../../data/live/workspaceDataService';
import { addDocument, findDocument, findOpenPage } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { PageDocument } from '../../data/pages/pageDocument';
import { isPageLocked } from '../../data/pages/pageFlags';
import { TalvoDocsHomeService } from '../../data/pages/TalvoDocsHomeService';
import { samplePage } from '../../data/testing/samplePage';
import { catchTyping, leaveTyping } from '../../kit/hand/typedAhead';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { followSelectedPage } from './breadcrumbs';
import {
  changePage,
  connectOpenPages,
  createSidebarPage,
  handleMovePage,
  handleNewPage,
  handlePageSelect,
  handleToggleFavorite,
  movePageToTrash,
  showListedPage,
} from './pageActions';
import { getLastOpenedAt, isPageFavorite } from './pageMarks';
import { findPage, pageStore } from './pageStore';
import { buildPageTree } from './pageTree';
import { withPatch } from './unsavedChanges';
import { usePage, usePageTree } from './usePages';
import { connectNotices } from './workspaceNotices';
import { handleWorkspaceChange, PAGES_FAILED, refreshWorkspace } from './workspaceSync';

// Vitest moves this call above the imports, so the `fetchWorkspaceData` imported here and the one
// that the workspace modules import are the same mock. It returns undefined until a test gives it
// an implementation, mostly through `serve`.
vi.mock('../../data/live/workspaceDataService', () => ({ fetchWorkspaceData: vi.fn() }));

/**
 * Page content in its string form, as `parsePageContent` reads it: the JSON text of a list with
 * one paragraph block.
 */
const text = (words: string) => JSON.stringify([{ id: 'b', type: 'paragraph', children: [{ text: words }] }]);
/**
 * The clock is faked, so this counts from the moment of the call on that clock. After the timers
 * have been advanced by 20 seconds, `later(1)` is 21 seconds after the start. The tests depend on
 * that, because `pickLatest` keeps the copy with the later `updated_at`.
 */
const later = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();

/**
 * The answer stands for all later loads until it is replaced. Each load gets the same page
 * objects; a test that needs a fresh copy from the server spreads the page first.
 */
function serve(pages: PageRecord[], errors: { source: 'pages' | 'teamspaces'; error: unknown }[] = []): void {
  vi.mocked(fetchWorkspaceData).mockImplementation(async () => ({ pages, teamspaces: [], errors }));
}

/**
 * Clearing the mock at the end forgets its calls but keeps its implementation. Assertions about
 * `fetchWorkspaceData` thus count the loads after this one, and those still get the same pages.
 */
async function load(pages: PageRecord[]): Promise<void> {
  serve(pages);
  await refreshWorkspace();
  vi.mocked(fetchWorkspaceData).mockClear();
}

/** A row of the table as the live feed sends it. */
const rowOf = ({ title, metadata: _metadata, ...page }: PageRecord) => ({
  ...page,
  properties: { ...page.properties, title },
});

/**
 * Renders by name: a page id for a row, "list" for the list. Cleared after the first render, the
 * map holds nothing but redraws.
 */
const draws = new Map<string, number>();
const countDraw = (name: string) => draws.set(name, (draws.get(name) ?? 0) + 1);

/**
 * Subscribes to a single page by its id, so replacing that page in the store redraws this row
 * without the list taking part.
 */
function Row({ id }: { id: string }) {
  countDraw(id);
  return <li>{usePage(id)?.title}</li>;
}

/**
 * Reads ids alone. `selectTree` returns the same tree object as long as `arrangement` is the same,
 * so a change of title gives this component no reason to draw.
 */
function List() {
  countDraw('list');
  return usePageTree('private').roots.map((id) => <Row key={id} id={id} />);
}

let messages: string[] = [];

// The timers are faked before anything is loaded, so that debounces, retries and time stamps all
// run on the clock that the tests advance.
beforeEach(() => {
  vi.useFakeTimers();
  messages = [];
  connectNotices((notice) => {
    if ('message' in notice) messages.push(notice.message);
  });
  // Opening a page notes that on the server. The stub keeps this from reaching the network in
  // tests that merely select a page.
  vi.spyOn(PageService, 'markPageOpened').mockResolvedValue(null);
});
// The page store, the latest server copies and the unsaved patches are module state and would
// outlive a test. Their resets are registered as account caches, hence the change of account
// between tests.
afterEach(() => {
  signInAs('anna');
  vi.useRealTimers();
});

describe('the live workspace', () => {
  it('redraws the line of a saved page alone, among 10,000, without loading the workspace again', async () => {
    const pages = Array.from({ length: 10_000 }, (_, index) => samplePage(`p${index}`, { position: index }));
    await load(pages);
    const screen = render(<List />);
    draws.clear();

    // The position stays 3, so the page keeps its place and `setPages` keeps the old
    // `arrangement`. Another position would count as a move, and a move loads the workspace again.
    const saved = rowOf(samplePage('p3', { position: 3, title: 'Saved', updated_at: later(1) }));
    // Both feeds tell of the same change.
    for (let feed = 0; feed < 2; feed += 1) handleWorkspaceChange({ eventType: 'UPDATE', table: 'blocks', new: saved });
    await act(() => vi.advanceTimersByTimeAsync(1000));
    expect(screen.getByText('Saved')).toBeTruthy();
    // The whole map is compared: one draw of p3 although the change came twice, no draw of the
    // list, and none of the other 9,999 rows.
    expect([...draws]).toEqual([['p3', 1]]);
    expect(fetchWorkspaceData).not.toHaveBeenCalled();
    screen.unmount();
  });

  // The changes come at 0, 50 and 100 ms. Nothing may be loaded at 150 ms, and one load must have
  // happened by 300 ms. The pause after the last change is thus longer than 50 ms and at most 200
  // ms, and each new change starts it again.
  it('loads once for several changes, a moment after the last', async () => {
    await load([samplePage('a')]);
    const add = (id: string) =>
      handleWorkspaceChange({ eventType: 'INSERT', table: 'blocks', new: rowOf(samplePage(id)) });
    for (const id of ['b', 'c', 'd']) {
      add(id);
      await vi.advanceTimersByTimeAsync(50);
    }
    expect(fetchWorkspaceData).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(150);
    expect(fetchWorkspaceData).toHaveBeenCalledTimes(1);
  });

  // The last value of an entry says whether the change must lead to a load. Blocks within a listed
  // page, rows and columns leave the sidebar as it is, while a block whose page is not known might
  // concern it.
  it.each([
    ['a teamspace', { table: 'teamspaces', new: { id: 't' } }, true],
    ['a page that was moved', { table: 'blocks', new: rowOf(samplePage('a', { position: 9 })) }, true],
    ['a block without a page', { table: 'blocks', new: { id: 'b', type: 'paragraph' } }, true],
    ['a block in a page', { table: 'blocks', new: { id: 'b', type: 'paragraph', parent_id: 'a' } }, false],
    ['a row of a database', { table: 'blocks', new: rowOf(samplePage('r', { type: 'database_row' })) }, false],
    ['a column of a database', { table: 'database_schemas', new: { id: 's' } }, false],
  ])('knows whether %s concerns the list', async (_name, change, loads) => {
    await load([samplePage('a')]);
    handleWorkspaceChange({ eventType: 'UPDATE', ...change });
    // The test above shows that a load comes within 200 ms of the last change, so this wait is
    // enough to tell that none was started.
    await vi.advanceTimersByTimeAsync(200);
    expect(fetchWorkspaceData).toHaveBeenCalledTimes(loads ? 1 : 0);
  });

  it('shows new pages at once and drops deleted ones with what lies below them', async () => {
    await load([samplePage('a'), samplePage('b'), samplePage('below', { parent_id: 'a' })]);
    // The mocked server still answers with a, b and below. The new page can therefore come from
    // this event alone, not from a load.
    handleWorkspaceChange({ eventType: 'INSERT', table: 'blocks', new: rowOf(samplePage('new')) });
    // The trashed page is reported as an update, not as a deletion. No event mentions "below": it
    // has to go because its parent goes.
    handleWorkspaceChange({ eventType: 'UPDATE', table: 'blocks', new: rowOf(samplePage('a', { in_trash: true })) });
    // A deletion carries the page in `old` and leaves `new` empty.
    handleWorkspaceChange({ eventType: 'DELETE', table: 'blocks', new: {}, old: rowOf(samplePage('b')) });
    await vi.advanceTimersByTimeAsync(60);
    expect(pageStore.getState().pages.map(({ id }) => id)).toEqual(['new']);
  });

  // The event for the restored page says nothing of the pages below it, so these can come back
  // only with a load. The server's answer changes along with the event: empty while the page is in
  // the trash, both pages afterwards.
  it('brings back the pages below an open page that is restored', async () => {
    const below = samplePage('below', { parent_id: 'a' });
    await load([samplePage('a'), below]);
    handlePageSelect(findPage('a'));
    for (const in_trash of [true, false]) {
      // The clock moves 200 ms between the two rounds, so the restored copy has a later stamp than
      // the trashed one and is not dismissed as outdated.
      const restored = samplePage('a', { in_trash, updated_at: later(1) });
      serve(in_trash ? [] : [restored, below]);
      handleWorkspaceChange({ eventType: 'UPDATE', table: 'blocks', new: rowOf(restored) });
      await vi.advanceTimersByTimeAsync(200);
    }
    expect(pageStore.getState().pages.map(({ id }) => id)).toEqual(['a', 'below']);
  });

  // Of the two rows, one lies in the home database and is listed. The other lies in "tasks", whose
  // rows the sidebar doesn't show, and must stay out of the store.
  it('lists what another window makes in the home database, without loading the workspace again', async () => {
    await load([samplePage('home', { type: 'database', properties: { metadata: { is_talvodocs_home: true } } })]);
    for (const parent_id of ['home', 'tasks']) {
      const row = samplePage(`in-${parent_id}`, { type: 'database_row', parent_id, database_id: parent_id });
      handleWorkspaceChange({ eventType: 'INSERT', table: 'blocks', new: rowOf(row) });
    }
    await vi.advanceTimersByTimeAsync(1000);
    expect(pageStore.getState().pages.map(({ id }) => id)).toEqual(['home', 'in-home']);
    expect(fetchWorkspaceData).not.toHaveBeenCalled();
  });

  // No pages are loaded here: open views are told of a row even though the list doesn't hold it.
  // One event has the row in `new`, the other in `record`, and both forms must be understood.
  it('tells open database views of their rows', async () => {
    const listener = vi.fn();
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, (event) => listener((event as CustomEvent).detail));
    const row = rowOf(samplePage('r', { type: 'database_row', database_id: 'd', properties: { status: 'Done' } }));
    handleWorkspaceChange({ eventType: 'INSERT', table: 'blocks', new: row });
    handleWorkspaceChange({ eventType: 'UPDATE', table: 'blocks', record: row });
    expect(listener.mock.calls).toMatchObject([
      [{ type: 'row-inserted', databaseId: 'd', row: { id: 'r' } }],
      [{ type: 'row-properties-updated', databaseId: 'd', rowId: 'r', properties: { status: 'Done' } }],
    ]);
  });

  it('keeps the pages and says so when they cannot be loaded', async () => {
    await load([samplePage('a')]);
    // A failed answer has an empty list of pages as well. It must not be taken to mean that the
    // workspace is empty.
    serve([], [{ source: 'pages', error: new Error('offline') }]);
    await refreshWorkspace();
    expect(pageStore.getState()).toMatchObject({ error: PAGES_FAILED, isLoading: false, pages: [{ id: 'a' }] });
  });

  it('keeps what came and went while an answer was on its way', async () => {
    await load([samplePage('a'), samplePage('b')]);
    serve([samplePage('a'), samplePage('b'), samplePage('c')]);
    // Not awaited, so that the load starts with a and b in the list and its answer arrives after
    // the two changes below.
    const loading = refreshWorkspace();
    handleNewPage(samplePage('new'));
    vi.spyOn(PageService, 'moveToTrash').mockResolvedValue({});
    await movePageToTrash('b');
    await loading;
    // Traced through `withLaterChanges`: a is still held and stays, b was there at the start but
    // is gone now and is dropped from the answer, c is new from the server, and "new" is added
    // because neither the start nor the answer has it.
    expect(pageStore.getState().pages.map(({ id }) => id)).toEqual(['a', 'c', 'new']);
  });

  it('drops what was loaded for the previous account', async () => {
    serve([samplePage('theirs')]);
    // The answer is still under way when the account changes. It belongs to the earlier account
    // and must not fill the emptied store.
    const loading = refreshWorkspace();
    signInAs();
    await loading;
    expect(pageStore.getState().pages).toEqual([]);
  });
});

describe('what is done here', () => {
  // The function is passed as it is, so Vitest would run a function that it returns as the cleanup
  // after each test.
  beforeEach(connectOpenPages);

  // Opens a page with a real document and a real autosave queue, in which only the saving itself
  // is replaced. The document is registered before the page is selected, so the selection meets a
  // page that is open already.
  function openInEditor(page: PageRecord, save: AutosaveServices['save'] = async () => {}): PageDocument {
    const document = new PageDocument(page, 'me', {
      openQueue: ({ pageId }) => new AutosaveQueue(pageId, { save }),
      follow: () => () => {},
      trash: { moveToTrash: vi.fn(), restoreFromTrash: vi.fn(), moveBelow: vi.fn(), nameReaders: vi.fn() },
    });
    addDocument(document);
    document.hold(() => {});
    handlePageSelect(page);
    return document;
  }
  // The listed copy and the open copy of a page are separate objects. Tests compare both, as a
  // change that reaches just one of them would show two titles for one page.
  const titles = (id: string) => [findPage(id)?.title, findOpenPage(id)?.title];

  it('stays open with its text when the list reloads without the page and a save is echoed', async () => {
    const row = samplePage('row', { type: 'database_row', database_id: 'home' });
    const document = openInEditor({ ...row, content: text('typed') });
    await load([samplePage('other')]);
    // Built from `row`, not from the opened page, so the echoed save doesn't bring the typed text.
    // The document has to keep that text while it takes the new title.
    const saved = { ...row, title: 'New', updated_at: later(1) };
    handleWorkspaceChange({ eventType: 'UPDATE', table: 'blocks', new: rowOf(saved) });
    await vi.advanceTimersByTimeAsync(1000);
    // The same object, not an equal one: a document that was opened anew would have lost its
    // state.
    expect(findDocument('row')).toBe(document);
    expect(document.toLoadedPage()).toMatchObject({ title: 'New', content: text('typed') });
  });

  it('is not undone by a load that began before it was saved', async () => {
    const page = samplePage('a', { title: 'Old' });
    await load([page, samplePage('b', { position: 9 })]);
    const document = openInEditor({ ...page, content: text('old') });
    document.changeTitle('Typed');
    vi.spyOn(PageService, 'moveBlock').mockImplementation(async () =>
      samplePage('b', { position: -1000, content: text('b'), updated_at: later(0) }),
    );
    await handleMovePage({
      pageId: 'b',
      overPageId: 'a',
      action: 'reorder',
      sectionId: 'private',
      dropPosition: 'above',
    });
    // Both copies are from before the changes: a with its old title, b at position 9. The spread
    // makes a new object, so `receivePage` can't skip it as the copy it has already seen.
    await load([{ ...page }, samplePage('b', { position: 9 })]);
    expect(titles('a')).toEqual(['Typed', 'Typed']);
    expect(findPage('b')?.position).toBe(-1000);
    // The move's response carried the content of a page that is not open: it would go stale in the list.
    expect(findPage('b')).not.toHaveProperty('content');

    await vi.advanceTimersByTimeAsync(3100);
    // The server's confirmation of the typed title. The load after it brings the old title once
    // more, with the old stamp, and must not win now that nothing is unsaved.
    document.receiveFields({ ...page, title: 'Typed', updated_at: later(0) });
    await load([{ ...page }]);
    expect(titles('a')).toEqual(['Typed', 'Typed']);
    const moved = samplePage('b', { position: 9, updated_at: later(1) });
    // Both copies are now stamped later than what is known, so they are accepted: the title in the
    // list and on the open page, and position 9 in place of -1000.
    await load([{ ...page, title: 'From elsewhere', updated_at: later(1) }, moved]);
    expect(titles('a')).toEqual(['From elsewhere', 'From elsewhere']);
    expect(findPage('b')?.position).toBe(9);
  });

  it('keeps a title that cannot be saved, however often the pages are loaded again', async () => {
    vi.spyOn(logger, 'error').mockImplementation(() => {});
    const page = samplePage('a', { title: 'Plan' });
    await load([page]);
    const savePage = vi.fn().mockRejectedValue(new Error('The disk is full.'));
    openInEditor({ ...page, content: text('a') }, savePage).changeTitle('Plan for spring');
    // Each round brings a server copy that is newer than the last and still has the old title. The
    // stamp must not decide here: what is not saved yet goes before any server copy.
    for (const seconds of [1, 2]) {
      await vi.advanceTimersByTimeAsync(20_000);
      await load([{ ...page, updated_at: later(seconds) }]);
      expect(titles('a')).toEqual(['Plan for spring', 'Plan for spring']);
    }

    // From here on a save succeeds. Once the title is stored, it no longer has to be protected,
    // and the next later copy replaces it.
    savePage.mockResolvedValue(null);
    await vi.advanceTimersByTimeAsync(20_000);
    await load([{ ...page, title: 'From elsewhere', updated_at: later(1) }]);
    expect(titles('a')).toEqual(['From elsewhere', 'From elsewhere']);
  });

  it('shows what is stored when an answer comes so late that somebody else has changed it back', async () => {
    const page = samplePage('a');
    await load([page]);
    const document = openInEditor({ ...page, content: text('a') });
    const properties = { is_favorite: false };
    // The toggle asks for true, but both the event and the answer say false, because somebody else
    // has changed it back. Once the answer is there, the local patch must give way to it,
    // whichever of the two came first.
    vi.spyOn(PageService, 'updatePage').mockImplementation(async () => {
      // Told before the answer.
      handleWorkspaceChange({
        eventType: 'UPDATE',
        table: 'blocks',
        new: rowOf({ ...page, properties, updated_at: later(1) }),
      });
      return { ...page, properties, updated_at: later(1) };
    });
    await handleToggleFavorite('a');
    expect([findPage('a'), document.page, pageStore.getState().selectedPage].map(isPageFavorite)).toEqual([
      false,
      false,
      false,
    ]);
  });

  it('shows what is changed in the menus on the open page at once, and for as long as that is being saved', async () => {
    const page = samplePage('a');
    await load([page]);
    const document = openInEditor({ ...page, content: text('a') });
    let end = () => {};
    // A promise that the test resolves by calling `end`, so the change can stay in the state of
    // being saved for as long as needed.
    const saving = new Promise<void>((resolve) => {
      end = resolve;
    });
    const properties = { is_locked: true };
    // The stamp is made when the saving ends, which is after the 20 seconds below, so it stands at
    // 22 seconds. The list loaded next is stamped 21 and loses to it; the last one is stamped 23
    // and wins.
    const saved = saving.then(() => ({ ...page, properties, updated_at: later(2) }));
    const change = changePage('a', { properties }, () => saved);
    // A save of the text began before that.
    document.receiveFields({ ...page, updated_at: later(1) });
    await vi.advanceTimersByTimeAsync(20_000);
    await load([{ ...page, updated_at: later(1) }]);
    expect([findPage('a'), document.page].map(isPageLocked)).toEqual([true, true]);
    end();
    await change;
    // A list that was read before it was saved arrives after that.
    await load([{ ...page, updated_at: later(1) }]);
    expect([findPage('a'), document.page].map(isPageLocked)).toEqual([true, true]);
    // This copy is later than the saved change and has no lock, so somebody has removed it since.
    // The change is saved, and nothing holds the lock in place any longer.
    await load([{ ...page, updated_at: later(3) }]);
    expect([findPage('a'), document.page].map(isPageLocked)).toEqual([false, false]);
  });

  // The page is locked and unlocked before either change is answered. A change that fails must not
  // go back to what was shown when it began, since that may be an earlier change that fails too.
  // `holdPatch` therefore goes back to `stored`, the page as the server has it.
  it('sends the changes of a page in their order, and shows what the server has when all fail', async () => {
    await load([samplePage('a')]);
    const failures: ((error: Error) => void)[] = [];
    const changes = [true, false].map((is_locked) =>
      changePage(
        'a',
        { properties: { is_locked } },
        () => new Promise((_resolve, reject) => failures.push(reject)),
      ).catch(() => {}),
    );
    for (const [index, change] of changes.entries()) {
      // Advancing by nothing lets pending promises run, so that the next request can go out. There
      // is one request in the first round and a second one only after the first has failed.
      await vi.advanceTimersByTimeAsync(0);
      expect(failures).toHaveLength(index + 1);
      failures[index]?.(new Error('Down'));
      await change;
    }
    expect(isPageLocked(findPage('a'))).toBe(false);
  });

  it('waits with refreshes after a move, and makes up for them', async () => {
    await load([samplePage('a'), samplePage('b', { position: 5 })]);
    vi.spyOn(PageService, 'moveBlock').mockImplementation(async (id) => samplePage(id, { position: -1000 }));
    await handleMovePage({
      pageId: 'b',
      overPageId: 'a',
      action: 'reorder',
      sectionId: 'private',
      dropPosition: 'above',
    });
    // The insert comes one second after the move. Normally it would cause a load within 200 ms,
    // yet there is none two seconds after the move. It is made up for during the third second,
    // once.
    await vi.advanceTimersByTimeAsync(1000);
    handleWorkspaceChange({ eventType: 'INSERT', table: 'blocks', new: rowOf(samplePage('c')) });
    await vi.advanceTimersByTimeAsync(1000);
    expect(fetchWorkspaceData).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1000);
    expect(fetchWorkspaceData).toHaveBeenCalledTimes(1);
  });

  it('orders favorites in their list alone, wherever the pages lie', async () => {
    const favorite = { properties: { is_favorite: true } };
    await load([
      samplePage('below', { parent_id: 'p', position: 9, ...favorite }),
      samplePage('row', { type: 'database_row', parent_id: 'db', position: 20, ...favorite }),
      samplePage('team', { teamspace_id: 't1', position: 5 }),
    ]);
    // A copy, because the store changes its own map in place. This one plays the server and must
    // change through `updatePage` alone.
    const stored = new Map(pageStore.getState().byId);
    const update = vi.spyOn(PageService, 'updatePage').mockImplementation(async (id, patch) => {
      // Merges the patch as the client does, so the fields that it doesn't name survive. The stamp
      // lies ahead of the clock, which makes the answer later than the loaded page.
      const saved = { ...withPatch(stored.get(id) ?? samplePage(id), patch), updated_at: later(stored.size) };
      stored.set(id, saved);
      return saved;
    });
    const move = vi.spyOn(PageService, 'moveBlock');
    const drop = { action: 'reorder', sectionId: 'favorites', overPageId: 'row' } as const;
    // This page is no favorite yet; the drop makes it one. It lands between "below" at 9 and "row"
    // at 20, so its `favorite_position` is (9 + 20) / 2 = 14.5.
    await handleMovePage({ ...drop, pageId: 'team', dropPosition: 'above' });
    await handleMovePage({ ...drop, pageId: 'below', dropPosition: 'below' });
    expect(buildPageTree(pageStore.getState().pages, 'favorites').roots).toEqual(['team', 'row', 'below']);
    // The order among the favorites is kept in the metadata. The page's own position and teamspace
    // stay as they are, which is why `moveBlock` isn't called either.
    expect(findPage('team')).toMatchObject({ teamspace_id: 't1', position: 5 });
    expect(update).toHaveBeenCalledWith('team', { metadata: { favorite_position: 14.5 } }, expect.anything());
    expect(move).not.toHaveBeenCalled();
  });

  it('stays while its answer is lost, and is sent again as the same change', async () => {
    await load([samplePage('a')]);
    // A `TypeError` is what `fetch` throws when no answer comes. It is not known then whether the
    // change was stored, so the change stays visible and is sent again. An ordinary error, as in
    // the next test, takes it back.
    const update = vi.spyOn(PageService, 'updatePage').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    update.mockResolvedValue(samplePage('a', { properties: { is_favorite: true } }));
    const toggled = handleToggleFavorite('a');
    await vi.advanceTimersByTimeAsync(100);
    expect(isPageFavorite(findPage('a') ?? samplePage('a'))).toBe(true);
    await vi.advanceTimersByTimeAsync(5000);
    await toggled;
    const [first, second] = update.mock.calls.map(([, , options]) => options?.change?.name);
    // Both requests carry the same change name, which marks the second as a repetition and not as
    // another change. The user gets no message, as nothing has failed for good.
    expect([second, messages]).toEqual([first, []]);
    expect(first).toBeTruthy();
  });

  it('is taken back and reported when it cannot be saved', async () => {
    vi.spyOn(logger, 'error').mockImplementation(() => {});
    const page = samplePage('a');
    await load([page, samplePage('b', { position: 5 })]);
    vi.spyOn(PageService, 'updatePage').mockRejectedValue(new Error('offline'));
    const document = openInEditor({ ...page, content: text('a') });
    const toggled = handleToggleFavorite('a');
    expect([findPage('a'), document.page].map(isPageFavorite)).toEqual([true, true]);
    await toggled;
    expect([findPage('a'), document.page].map(isPageFavorite)).toEqual([false, false]);

    vi.spyOn(PageService, 'moveBlock').mockRejectedValue(new Error('offline'));
    const errors = [{ source: 'pages' as const, error: new Error('offline') }];
    // The load fails as well, so the old place of the page can't come from a fresh list. It has to
    // be restored from what is known here.
    vi.mocked(fetchWorkspaceData).mockResolvedValue({ pages: [], teamspaces: [], errors });
    await handleMovePage({ pageId: 'b', overPageId: 'a', action: 'nest', sectionId: 'private', dropPosition: 'nest' });
    await vi.advanceTimersByTimeAsync(0);
    expect(findPage('b')).toMatchObject({ parent_id: null, position: 5 });
    expect(messages).toEqual(['Failed to update favorite. Please try again.', 'Move failed. Reverting...']);
  });

  // `lacksTeamspaces` says that they were not loaded, not that there are none. One good answer
  // sets it to false, even with an empty list, and a later failure doesn't set it back.
  it('knows whether there are teamspaces while the server is away', async () => {
    const errors = (['pages', 'teamspaces'] as const).map((source) => ({ source, error: new Error('offline') }));
    serve([], errors);
    await refreshWorkspace();
    expect(pageStore.getState().lacksTeamspaces).toBe(true);
    await load([samplePage('a')]);
    serve([], errors);
    await refreshWorkspace();
    expect(pageStore.getState().lacksTeamspaces).toBe(false);
  });

  it('notes each opening of a page once', async () => {
    const open = (id: string) => {
      // One opening consists of showing the listed page and then selecting two more copies of it,
      // each a new object. The three together must be noted once.
      showListedPage(id);
      // The screen selects the page with every copy that it reads.
      for (let copy = 0; copy < 2; copy += 1) handlePageSelect(samplePage(id, { content: text('words') }));
    };
    await load([samplePage('a')]);
    open('a');
    // Leaving the page ends the opening, so showing the same page a minute later is a new one.
    showListedPage(null);
    await vi.advanceTimersByTimeAsync(60_000);
    open('a');
    handlePageSelect(samplePage('tasks', { type: 'database' }));
    expect(vi.mocked(PageService.markPageOpened).mock.calls.map(([id]) => id)).toEqual(['a', 'a', 'tasks']);
    // The fake clock stands still after the second opening, so the times can be compared exactly.
    expect(getLastOpenedAt(findPage('a') ?? samplePage('a'))).toBe(Date.now());

    // The server's list may have been read before, and older servers send whole pages.
    await load([samplePage('a', { content: text('words') })]);
    expect(getLastOpenedAt(findPage('a') ?? samplePage('a'))).toBe(Date.now());
    expect(findPage('a')).not.toHaveProperty('content');
  });

  it('is made once in a place, however often it is asked for meanwhile', async () => {
    await load([samplePage('a'), samplePage('b')]);
    const create = vi.spyOn(PageService, 'createPage').mockImplementation(async () => samplePage('new'));
    // All three are asked for before any is answered. The second request for a joins the first,
    // while b is another place and gets its own page.
    const made = ['a', 'a', 'b'].map((parentId) => createSidebarPage({ parentId }));
    await Promise.all(made);
    expect(create.mock.calls.map(([fields]) => fields?.parentId)).toEqual(['a', 'b']);
    // The first page in a is finished by now, so asking again makes another one: the third request
    // in all.
    await createSidebarPage({ parentId: 'a' });
    expect(create).toHaveBeenCalledTimes(3);
  });

  it('takes what is typed after each press, also while an earlier page waits for a connection', async () => {
    await load([samplePage('a')]);
    let answer = () => {};
    const answered = new Promise<void>((resolve) => {
      answer = resolve;
    });
    const create = vi.spyOn(PageService, 'createPage').mockImplementation(async () => {
      await answered;
      return samplePage('new');
    });
    vi.spyOn(PageService, 'updatePage').mockImplementation(async () => samplePage('new'));
    const line = document.body.appendChild(document.createElement('input'));
    const press = () => {
      // Puts the focus back into an ordinary field, so that the check below proves that this press
      // moved it. That happens before the server answers, or the first letters typed would be
      // lost.
      line.focus();
      const made = createSidebarPage({ parentId: 'a' });
      expect(document.activeElement).toBeInstanceOf(HTMLTextAreaElement);
      return made;
    };
    // Nothing is typed between these two presses, so they ask for the same page and one request
    // goes out.
    const made = [press(), press()];
    await vi.advanceTimersByTimeAsync(0);
    expect(create).toHaveBeenCalledTimes(1);
    // With a name typed, the waiting page is taken. The third press therefore stands for another
    // page and sends a second request, though the first is still unanswered.
    if (document.activeElement instanceof HTMLTextAreaElement) document.activeElement.value = 'Milk';
    // Something else is typed for in between.
    catchTyping('elsewhere');
    leaveTyping('elsewhere');
    made.push(press());
    await vi.advanceTimersByTimeAsync(0);
    expect(create).toHaveBeenCalledTimes(2);
    answer();
    await Promise.all(made);
    line.remove();
  });

  it('waits for a connection, and takes the name that was typed meanwhile', async () => {
    await load([samplePage('a')]);
    // The first attempt to create the page fails for want of a connection, and so does the first
    // attempt to rename it below. Both have to be repeated without the user doing anything.
    const create = vi.spyOn(PageService, 'createPage').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    create.mockImplementation(async () => samplePage('new'));
    const rename = vi.spyOn(PageService, 'updatePage').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    rename.mockImplementation(async () => samplePage('new'));
    const created = createSidebarPage({ parentId: 'a' });
    await vi.advanceTimersByTimeAsync(2000);
    expect(document.activeElement).toBeInstanceOf(HTMLTextAreaElement);
    if (document.activeElement instanceof HTMLTextAreaElement) document.activeElement.value = 'Milk';
    // Something else is typed for now.
    catchTyping('elsewhere');
    await vi.advanceTimersByTimeAsync(10_000);
    await created;
    const ids = create.mock.calls.map(([fields]) => fields?.request_id);
    // Two requests with the same `request_id`, so the repeated one can be recognized.
    // `expect.any(String)` rules out that they agree merely by both having none.
    expect(ids).toEqual([expect.any(String), ids[0]]);
    expect(rename).toHaveBeenLastCalledWith('new', { title: 'Milk' }, { change: expect.anything() });
    leaveTyping('elsewhere');
  });

  it('is a row of the home database when made in it', async () => {
    await load([samplePage('home', { type: 'database', properties: { metadata: { is_talvodocs_home: true } } })]);
    vi.spyOn(TalvoDocsHomeService, 'resolveTalvoDocsHomeDatabaseId').mockResolvedValue('home');
    const create = vi.spyOn(PageService, 'createPage').mockImplementation(async () => samplePage('new'));
    // Without a parent, or with the home database as its parent, the page becomes the same kind of
    // row in that database.
    for (const parentId of [null, 'home']) await createSidebarPage({ parentId });
    const row = { type: 'database_row', database_id: 'home', parentId: 'home' };
    expect(create.mock.calls.map(([fields]) => fields)).toMatchObject([row, row]);
  });

  it('is linked from its parent where the sidebar cannot show it', async () => {
    const favorite = { properties: { is_favorite: true } };
    await load([
      samplePage('a'),
      samplePage('b', favorite),
      samplePage('row', { type: 'database_row', parent_id: 'db' }),
    ]);
    vi.spyOn(PageService, 'createPage').mockImplementation(async (fields) =>
      samplePage(`in-${fields?.parentId}`, { parent_id: String(fields?.parentId) }),
    );
    const append = vi.spyOn(PageService, 'appendToPage').mockResolvedValue(samplePage('row'));
    // One after the other, because the last parent, "in-row", is the page that the third round
    // makes. The sidebar has a row for a and for b, but "row" lies in a database whose rows it
    // doesn't list, and so does whatever is below it.
    for (const parentId of ['a', 'b', 'row', 'in-row']) await createSidebarPage({ parentId });
    const links = append.mock.calls.map(([id, [link]]) => [id, link?.properties?.page_id]);
    expect(links).toEqual([
      ['row', 'in-row'],
      ['in-row', 'in-in-row'],
    ]);
  });

  it('never deletes the home database', async () => {
    await load([samplePage('home', { properties: { metadata: { is_talvodocs_home: true } } })]);
    const remove = vi.spyOn(PageService, 'moveToTrash');
    // The refusal comes before any request: the result is false, the server isn't asked and the
    // user is told why.
    expect(await movePageToTrash('home')).toBe(false);
    expect(remove).not.toHaveBeenCalled();
    expect(messages).toEqual(['The permanent TalvoDocs home database cannot be deleted.']);
  });
});

describe('the trail of the open page', () => {
  it('follows its ancestors and asks the server only for those that no list holds', async () => {
    // Stands for the server, which knows the database that no list holds. The calls are counted at
    // the end.
    const read = vi.spyOn(PageService, 'getPageViaApi').mockResolvedValue(samplePage('db', { title: 'Tasks' }));
    await load([samplePage('top', { title: 'Top' }), samplePage('below', { parent_id: 'top', title: 'Below' })]);
    const stop = followSelectedPage();
    const titles = () => pageStore.getState().breadcrumbs.map(({ title }) => title);
    handlePageSelect(findPage('below'));
    expect(titles()).toEqual(['Top', 'Below']);
    // The page is in the list already, so this replaces it there. The trail has to follow a change
    // of an ancestor, not just a change of the selected page.
    handleNewPage({ ...samplePage('top'), title: 'Renamed' });
    expect(titles()).toEqual(['Renamed', 'Below']);

    handlePageSelect(samplePage('row', { type: 'database_row', database_id: 'db', parent_id: 'db', title: 'Row' }));
    // The database is asked for asynchronously; this lets the answer arrive before the trail is
    // read.
    await vi.advanceTimersByTimeAsync(0);
    expect(titles()).toEqual(['Tasks', 'Row']);
    handleNewPage({ ...samplePage('row'), type: 'database_row', database_id: 'db', title: 'Renamed row' });
    expect(titles()).toEqual(['Tasks', 'Renamed row']);
    // One request over the whole test: the listed ancestors needed none, and renaming the row
    // didn't ask for its database again.
    expect(read).toHaveBeenCalledTimes(1);
    stop();
  });
});
