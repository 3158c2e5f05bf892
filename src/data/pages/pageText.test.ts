import { afterEach, expect, test, vi } from 'vitest';
import { textDigest } from '../../shared/textDigest';
import { noteClosing } from '../autosave/leaveGuard';
import { noteTouchedPage, type OpenText, PageText } from './pageText';

const { getPageViaApi, maybeSingle, subscribeToTable, updatePage } = vi.hoisted(() => ({
  maybeSingle: vi.fn(async (): Promise<unknown> => ({ data: null })),
  getPageViaApi: vi.fn(),
  updatePage: vi.fn(),
  subscribeToTable: vi.fn((_wanted: unknown, _onChange: unknown, _onJoin: () => void) => () => {}),
}));
vi.mock('../../core/backend/BackendClient', () => ({
  BackendClient: { from: () => ({ select: () => ({ eq: () => ({ maybeSingle }) }) }) },
}));
vi.mock('./pageApi', () => ({ getPageViaApi }));
vi.mock('./pageWrites', () => ({ isUpdateConflict: (error: unknown) => error === 'conflict', updatePage }));
vi.mock('../live/tableChanges', () => ({ subscribeToTable }));
const noEditor = {
  blocks: () => [],
  loadedRevision: (): string | null => null,
  loadedDigest: () => '',
  toContent: () => '',
  mergeRemote: () => [],
  takeOver: () => {},
};
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('text written elsewhere is asked for until the server answers, and no longer once the page is closed', async () => {
  vi.useFakeTimers();
  const mergeRemote = vi.fn(() => []);
  const editor = { ...noEditor, mergeRemote };
  const close = new PageText('page').open(editor, false);
  const join = () => subscribeToTable.mock.lastCall?.[2]();
  const down = new Error('Bad Gateway');
  getPageViaApi.mockRejectedValueOnce(down).mockRejectedValueOnce(down).mockResolvedValueOnce({ updated_at: '2026' });
  join();
  join();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([getPageViaApi.mock.calls.length, mergeRemote.mock.calls.length]).toEqual([3, 1]);

  getPageViaApi.mockImplementation(async () => {
    close();
    throw down;
  });
  join();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getPageViaApi).toHaveBeenCalledTimes(4);
});

test('the first save of a row builds on the revision that opening it made', async () => {
  const [loaded, touched, saved] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z', '2026-01-03T10:00:00Z'];
  const text = new PageText('row');
  text.open({ ...noEditor, loadedRevision: () => loaded }, false);
  noteTouchedPage('row', touched);
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: touched });
  updatePage.mockResolvedValue({ updated_at: saved });
  await text.save({ content: '' });
  await text.save({ content: '' });
  expect(updatePage.mock.calls.map(([, patch]) => patch.expected_updated_at)).toEqual([touched, saved]);
  expect(getPageViaApi).toHaveBeenCalledTimes(1);
});

test('a window that closes after a refused save does not wait for what made the page a new one', async () => {
  const text = new PageText('refused');
  const [loaded, unknown] = ['2026-01-01T10:00:00Z', '1970-01-01T00:00:00.000Z'];
  const [kept, changed, removed] = ['kept', 'changed', 'removed'].map((id) => ({ id, type: 'paragraph' }));
  let blocks = [kept, changed, removed].flatMap((block) => block ?? []);
  const editor = { ...noEditor, blocks: () => blocks, loadedDigest: () => 'old', toContent: () => 'new' };
  text.open({ ...editor, loadedRevision: () => loaded }, false);
  blocks = ['kept', 'changed', 'added'].map((id) => ({ id, type: id === 'changed' ? 'callout' : 'paragraph' }));
  getPageViaApi.mockReset().mockReturnValue(new Promise(() => {}));
  updatePage.mockReset().mockRejectedValueOnce('conflict').mockResolvedValue({ updated_at: loaded });
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalled());
  await text.saveLast({});
  const expected_texts = ['old', textDigest('new')];
  expect(updatePage.mock.lastCall?.[1]).toEqual({
    content: 'new',
    expected_updated_at: unknown,
    expected_texts,
    text_base: [[[0, 0], changed, removed], [[0, 2]]],
  });
});

test('a window that closes does not bring back what another one has taken back', async () => {
  let shown = 'A';
  const text = new PageText('page');
  const mergeRemote = () => {
    shown = 'AB and others';
    return [];
  };
  const blocks = () => [{ id: shown, type: 'paragraph' }];
  const toContent: OpenText['toContent'] = ([block]) => String(block?.id);
  text.open({ ...noEditor, blocks, loadedRevision: () => '2026-01-01', toContent, mergeRemote }, false);
  shown = 'AB';
  updatePage.mockReset().mockRejectedValueOnce('stored, but the answer got lost');
  await text.save({ content: '' }).catch(() => {});
  // Another window writes, and is merged. Then it takes that back: the server holds the first save again.
  updatePage.mockRejectedValueOnce('conflict').mockRejectedValueOnce('conflict').mockResolvedValue({});
  getPageViaApi.mockReset().mockResolvedValueOnce({ updated_at: '2026-01-03', _textDigest: textDigest('AB others') });
  getPageViaApi.mockReturnValue(new Promise(() => {}));
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalledTimes(2));
  await text.saveLast({});
  expect(updatePage.mock.lastCall?.[1].content).toBe('AB and others');
  expect(updatePage.mock.lastCall?.[1].expected_texts).not.toContain(textDigest('AB'));
});

test('a window that closes does not read a newer revision first, but names the texts that it knows', async () => {
  const [loaded, touched] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z'];
  const text = new PageText('closing');
  const loadedDigest = () => 'old';
  text.open({ ...noEditor, loadedRevision: () => loaded, loadedDigest, toContent: () => 'new' }, false);
  noteTouchedPage('closing', touched);
  getPageViaApi.mockReset();
  updatePage.mockReset().mockResolvedValue({ updated_at: touched });
  noteClosing();
  await text.save({ content: '' });
  await text.saveLast({ block_changes: {} });
  const digest = textDigest('new');
  expect(updatePage.mock.calls.map(([, patch]) => patch)).toEqual([
    { content: 'new', expected_updated_at: loaded, expected_texts: ['old', digest] },
    { content: 'new', expected_updated_at: touched, expected_texts: [digest, digest], block_changes: {} },
  ]);

  const unread = new PageText('unread');
  unread.open({ ...noEditor, loadedDigest, toContent: () => 'new' }, false);
  await unread.save({ content: '' });
  expect(updatePage.mock.lastCall?.[1].expected_texts).toEqual(['old', digest]);
  expect(getPageViaApi).not.toHaveBeenCalled();
});

test('text that arrives while this window saves its own is not taken for words of another one', async () => {
  vi.useFakeTimers();
  const [loaded, saved] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z'];
  const mergeRemote = vi.fn(() => []);
  const text = new PageText('page');
  const close = text.open({ ...noEditor, loadedRevision: () => loaded, mergeRemote }, false);
  const answerAfter = (delay: number) => () =>
    new Promise((resolve) => setTimeout(() => resolve({ updated_at: saved }), delay));
  getPageViaApi.mockReset().mockImplementation(answerAfter(2000));
  updatePage.mockImplementationOnce(answerAfter(3000));
  subscribeToTable.mock.lastCall?.[2]();
  subscribeToTable.mock.lastCall?.[2]();
  await vi.advanceTimersByTimeAsync(1000);
  const save = text.save({ content: '' });
  await vi.advanceTimersByTimeAsync(10_000);
  await save;
  expect([getPageViaApi.mock.calls.length, mergeRemote.mock.calls.length]).toEqual([1, 0]);
  close();
});

test('a window that somebody returns to asks for text that it has not heard of', async () => {
  vi.useFakeTimers();
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }));
  const [loaded, newer] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z'];
  const editor = { ...noEditor, loadedRevision: () => loaded };
  const close = new PageText('page').open(editor, false);
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  const requests = async (updated_at: string) => {
    maybeSingle.mockResolvedValue({ data: { updated_at } });
    page.dispatchEvent(new Event('focus'));
    await vi.advanceTimersByTimeAsync(1000);
    return getPageViaApi.mock.calls.length;
  };
  expect([await requests(loaded), await requests(newer), await requests(newer)]).toEqual([0, 1, 1]);
  close();
  expect(await requests('2026-01-03T10:00:00Z')).toBe(1);
});

test('text that was written between the reading of a page and the joining of its channel is asked for', async () => {
  vi.useFakeTimers();
  const [loaded, newer] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z'];
  const editor = { ...noEditor, loadedRevision: () => loaded };
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  for (const [updated_at, requests] of [
    [loaded, 0],
    [newer, 1],
  ] as const) {
    const close = new PageText('page').open(editor, false);
    maybeSingle.mockResolvedValue({ data: { updated_at } });
    subscribeToTable.mock.lastCall?.[2]();
    await vi.advanceTimersByTimeAsync(1000);
    expect(getPageViaApi).toHaveBeenCalledTimes(requests);
    close();
  }
});

test('a name that every window shows by itself is no edit of any of them', async () => {
  vi.useFakeTimers();
  const [loaded, newer] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z'];
  const line = (words: string) => ({ id: 'a', type: 'paragraph', children: [{ text: words }] });
  const mergeRemote = vi.fn(() => []);
  const text = new PageText('page');
  const editor = { ...noEditor, blocks: () => [line('Old')], loadedRevision: () => loaded, mergeRemote };
  const close = text.open(editor, false);
  text.showAdapted((block) => (JSON.stringify(block).includes('Old') ? line('New') : block));
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer, content: JSON.stringify([line('Old')]) });
  maybeSingle.mockResolvedValue({ data: { updated_at: newer } });
  subscribeToTable.mock.lastCall?.[2]();
  await vi.advanceTimersByTimeAsync(1000);
  const stored = { updated_at: newer, content: JSON.stringify([line('New')]) };
  expect(mergeRemote).toHaveBeenCalledWith(stored, [line('New')], []);
  close();
});
