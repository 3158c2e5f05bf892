/*
 * Checks that an edit made here and an edit made elsewhere both survive when a page is closed and
 * reopened before its save has settled. The mocks share one in-memory `server` record, whose
 * `updated_at` decides whether a write is accepted, and each load or write takes half a second of
 * fake time. The test edits block a, changes block b behind the editor's back, closes the page,
 * reopens it after a chosen delay and then compares both the editor and the server.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { findDocument } from '../../data/pages/openPages';
import { getPageViaApi } from '../../data/pages/pageApi';
import { openDocument } from '../../data/pages/pageDocument';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import { mergePageChildrenIntoContent } from '../../shared/pageRecords';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { textDigest } from '../../shared/textDigest';
import { PageEditor } from './pageEditor';

/**
 * Hoisted because `vi.mock` factories are lifted above the imports and could not otherwise reach
 * it.
 */
const server = vi.hoisted(() => ({ content: '', updated_at: '', children: [] as JsonRecord[] }));
const answered = vi.hoisted(() => () => new Promise((resolve) => setTimeout(resolve, 500)));

vi.mock('../../core/backend/BackendClient', () => ({
  BackendClient: {
    from: () => ({ select: () => ({ eq: () => ({ maybeSingle: async () => ({ data: null }) }) }) }),
  },
}));
// No live change is ever announced, so the words of others arrive only when the page is loaded.
vi.mock('../../data/live/tableChanges', () => ({ subscribeToTable: () => () => {} }));
vi.mock('../../data/pages/pageApi', () => ({ getPageViaApi: () => answered().then(storedPage), pagePath: String }));
vi.mock('../../data/pages/pageWrites', () => ({
  isUpdateConflict: (error: unknown) => error === 'conflict',
  restoreIfTrashed: async () => {},
  updatePage: async (_id: string, { content, expected_updated_at }: JsonRecord) => {
    await answered();
    // Compared after the wait, so a `store` made while the write was under way refuses it too.
    if (expected_updated_at !== server.updated_at) throw 'conflict';
    store(String(content));
    return { updated_at: server.updated_at, block_changes_saved: true };
  },
}));
afterEach(() => vi.useRealTimers());

const line = (id: string, text: string) => ({ id, type: 'paragraph', children: [{ text }] });
const textOf = (blocks: readonly EditorBlock[]) => blocks.map(getBlockPlainText).join(' | ');

function store(content: string): void {
  // Each write moves the stamp on by one second, which makes older stamps conflict. `updated_at`
  // must already hold a valid date, or `toISOString` throws.
  Object.assign(server, { content, updated_at: new Date(Date.parse(server.updated_at) + 1000).toISOString() });
}

/** The page as it is loaded. */
function storedPage(): PageRecord {
  const { children, ...text } = server;
  const page = { id: 'page', type: 'page', title: 'Plan', metadata: {}, properties: {}, ...text };
  const loaded = { ...page, _textDigest: textDigest(server.content) };
  // Only these fields are used.
  return mergePageChildrenIntoContent(loaded as unknown as PageRecord, children as never);
}

/** Opens the page as a screen does: with what is there already, and loads it as well. */
function open() {
  // A document still in memory wins over the stored page, so a reopened page may start from
  // unsaved words while the load is pending.
  const document = findDocument('page') ?? openDocument(storedPage(), 'ann');
  void getPageViaApi('page').then((loaded) => openDocument(loaded, 'ann'));
  const editor = new PageEditor(document, {
    isLocked: () => false,
    notify: () => {},
    focusBlockElement: () => {},
    selectText: () => {},
    showBlocks: () => {},
    hasFocus: () => true,
    isWriting: () => true,
  });
  const stops = [document.hold(() => {}), editor.follow()];
  const close = () => {
    for (const stop of stops) stop();
  };
  return { editor, close };
}

test.each([
  ['while its save is refused', 100, false],
  ['while the words of others are read', 700, true],
  ['while the merged text is sent', 1100, true],
])('a page that is left and opened again %s keeps the words of others', async (_when, awayMs, hasRows) => {
  vi.useFakeTimers();
  signInAs('ann');
  const row = { id: 'a', type: 'paragraph', parent_id: 'page', properties: { children: [{ text: 'one' }] } };
  Object.assign(server, { updated_at: '2026-01-01T00:00:00.000Z', children: hasRows ? [row] : [] });
  store(JSON.stringify([line('a', 'one'), line('b', 'two')]));
  const first = open();
  first.editor.handleBlockChange('a', { children: [{ text: 'one mine' }] });
  // The document was opened at second 1 and this moves the server to second 2, so a save that
  // expects second 1 is refused.
  store(JSON.stringify([line('a', 'one'), line('b', 'two theirs')]));
  first.close();
  await vi.advanceTimersByTimeAsync(awayMs);
  const second = open();
  await vi.advanceTimersByTimeAsync(20_000);
  second.editor.handleBlockChange('a', { children: [{ text: 'one mine more' }] });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(textOf(second.editor.blocks)).toBe('one mine more | two theirs');
  expect(textOf(JSON.parse(server.content))).toBe('one mine more | two theirs');
  second.close();
  signInAs();
});
