import { afterEach, expect, test, vi } from 'vitest';
import { blocksToJson } from '../../shared/blocks/blockIdentity';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { textDigest } from '../../shared/textDigest';
import { samplePage } from '../testing/samplePage';
import { type OpenText, PageText } from './pageText';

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
/** The text of a page that was loaded with a revision, in an editor that shows `blocks`. */
function openText(updated_at = '2026-01-01T10:00:00Z', open: Partial<OpenText> = {}, loaded: Partial<PageRecord> = {}) {
  const merge = vi.fn((): EditorBlock[] => []);
  // The text changes in the given record.
  Object.assign(open, { blocks: [], merge, ...open });
  return { text: new PageText(open as OpenText, samplePage('page', { updated_at, ...loaded })), merge };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const line = (id: string, text = id): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });
const digestOf = (...blocks: EditorBlock[]) => textDigest(blocksToJson(blocks));
const [loaded, newer, newest] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z', '2026-01-03T10:00:00Z'];
const unknown = '1970-01-01T00:00:00.000Z';
const conflict = 'conflict';

test('text written elsewhere is asked for until the server answers, and no longer once the page is closed', async () => {
  vi.useFakeTimers();
  const { text, merge } = openText();
  const close = text.follow();
  const join = () => subscribeToTable.mock.lastCall?.[2]();
  const down = new Error('Bad Gateway');
  getPageViaApi.mockRejectedValueOnce(down).mockRejectedValueOnce(down).mockResolvedValueOnce({ updated_at: newer });
  join();
  join();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([getPageViaApi.mock.calls.length, merge.mock.calls.length]).toEqual([3, 1]);

  getPageViaApi.mockImplementation(async () => {
    close();
    throw down;
  });
  join();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getPageViaApi).toHaveBeenCalledTimes(4);
});

test('a save that others have overtaken takes in their words and is sent again', async () => {
  const { text, merge } = openText(loaded);
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  updatePage.mockReset().mockRejectedValueOnce(conflict).mockResolvedValue({ updated_at: newest });
  await text.save({ content: '' });
  await text.save({ content: '' });
  expect(updatePage.mock.calls.map(([, patch]) => patch.expected_updated_at)).toEqual([loaded, newer, newest]);
  expect(merge).toHaveBeenCalledTimes(1);
});

test('a window that closes after a refused save does not wait for what made the page a new one', async () => {
  const [kept, changed, removed] = [line('kept'), line('changed'), line('removed')];
  const open = { blocks: [kept, changed, removed] };
  const { text } = openText(loaded, open, { _textDigest: 'old' });
  const shown = [kept, line('changed', 'here'), line('added')];
  open.blocks = shown;
  getPageViaApi.mockReset().mockReturnValue(new Promise(() => {}));
  updatePage.mockReset().mockRejectedValueOnce(conflict);
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalled());
  expect(text.lastText()).toMatchObject({
    content: blocksToJson(shown),
    expected_updated_at: unknown,
    expected_texts: ['old', digestOf(...shown)],
    text_base: [[[0, 0], changed, removed], [[0, 2]]],
  });
});

test('a window that closes does not bring back what another one has taken back', async () => {
  const open = { blocks: [line('A')], merge: vi.fn(() => [line('AB others')]) };
  const { text } = openText(loaded, open);
  open.blocks = [line('AB')];
  updatePage.mockReset().mockRejectedValueOnce('stored, but the answer got lost');
  await text.save({ content: '' }).catch(() => {});
  expect(text.lastText().expected_texts).toContain(digestOf(line('AB')));
  // Another window writes, and is merged. Then it takes that back: the server holds the first save again.
  updatePage.mockRejectedValueOnce(conflict).mockRejectedValueOnce(conflict);
  getPageViaApi.mockReset().mockResolvedValueOnce({ updated_at: newest, _textDigest: 'AB others' });
  getPageViaApi.mockReturnValue(new Promise(() => {}));
  open.merge.mockImplementation(() => {
    open.blocks = [line('AB and others')];
    return [line('AB others')];
  });
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalledTimes(2));
  expect(text.lastText().expected_texts).not.toContain(digestOf(line('AB')));
});

test('a window that may close does not read a newer revision first, but names the texts that it knows', async () => {
  const open = { blocks: [line('old')] };
  const { text } = openText(loaded, open, { _textDigest: 'old' });
  getPageViaApi.mockReset().mockReturnValue(new Promise(() => {}));
  updatePage
    .mockReset()
    .mockRejectedValueOnce(conflict)
    .mockResolvedValue({ updated_at: newer, block_changes_saved: true });
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalled());
  open.blocks = [line('new')];
  await text.save({ content: '' }, true);
  expect(updatePage.mock.lastCall?.slice(1)).toEqual([
    {
      content: blocksToJson(open.blocks),
      expected_updated_at: unknown,
      expected_texts: ['old', digestOf(line('new'))],
      block_changes: { upsert: [expect.objectContaining({ id: 'new' })], remove: [] },
    },
    { keepalive: true },
  ]);
});

test('text that arrives while this window saves its own is not taken for words of another one', async () => {
  vi.useFakeTimers();
  const { text, merge } = openText(loaded);
  const close = text.follow();
  const answerAfter = (delay: number) => () =>
    new Promise((resolve) => setTimeout(() => resolve({ updated_at: newer }), delay));
  getPageViaApi.mockReset().mockImplementation(answerAfter(2000));
  updatePage.mockReset().mockImplementationOnce(answerAfter(3000));
  subscribeToTable.mock.lastCall?.[2]();
  subscribeToTable.mock.lastCall?.[2]();
  await vi.advanceTimersByTimeAsync(1000);
  const save = text.save({ content: '' });
  await vi.advanceTimersByTimeAsync(10_000);
  await save;
  expect([getPageViaApi.mock.calls.length, merge.mock.calls.length]).toEqual([1, 0]);
  close();
});

test('a window that somebody returns to asks for text that it has not heard of', async () => {
  vi.useFakeTimers();
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }));
  const close = openText(loaded).text.follow();
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  const requests = async (updated_at: string) => {
    maybeSingle.mockResolvedValue({ data: { updated_at } });
    page.dispatchEvent(new Event('focus'));
    await vi.advanceTimersByTimeAsync(1000);
    return getPageViaApi.mock.calls.length;
  };
  expect([await requests(loaded), await requests(newer), await requests(newer)]).toEqual([0, 1, 1]);
  close();
  expect(await requests(newest)).toBe(1);
});

test('text that was written between the reading of a page and the joining of its channel is asked for', async () => {
  vi.useFakeTimers();
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  for (const [updated_at, requests] of [
    [loaded, 0],
    [newer, 1],
  ] as const) {
    const close = openText(loaded).text.follow();
    maybeSingle.mockResolvedValue({ data: { updated_at } });
    subscribeToTable.mock.lastCall?.[2]();
    await vi.advanceTimersByTimeAsync(1000);
    expect(getPageViaApi).toHaveBeenCalledTimes(requests);
    close();
  }
});

test('a name that every window shows by itself is no edit of any of them', () => {
  const { text, merge } = openText(loaded, { blocks: [line('a', 'Old')] });
  text.showAdapted((block) => (JSON.stringify(block).includes('Old') ? line('a', 'New') : block));
  const stored = samplePage('page', { updated_at: newer });
  text.receive({ ...stored, content: JSON.stringify([line('a', 'Old')]) });
  expect(merge).toHaveBeenCalledWith(
    { ...stored, content: JSON.stringify([line('a', 'New')]) },
    [line('a', 'New')],
    [],
  );
});
