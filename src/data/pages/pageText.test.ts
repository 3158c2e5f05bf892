/*
 * Drives a real `PageText` against a pretended server and checks which requests it sends and what
 * it hands to `merge`. Reads, writes and the notices of a table are replaced, while naming saves,
 * merging texts and packing bases run as they do in the app. A test sets the server's answers,
 * then saves, calls `receive`, or fires the callback given to `subscribeToTable`, and looks at the
 * recorded calls. Those mocks are shared by all tests and keep their calls and answers from one to
 * the next, so a test that counts requests from zero has to reset them first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { blocksToJson } from '../../shared/blocks/blockIdentity';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { samplePage } from '../testing/samplePage';
import { type OpenText, PageText } from './pageText';

/**
 * `vi.mock` is lifted above the imports, so what its factories use must be hoisted too. By default
 * `maybeSingle` finds no row, which ends a check of the revision without a request.
 */
const { getPageViaApi, maybeSingle, subscribeToTable, updatePage } = vi.hoisted(() => ({
  maybeSingle: vi.fn(async (): Promise<unknown> => ({ data: null })),
  getPageViaApi: vi.fn(),
  updatePage: vi.fn(),
  subscribeToTable: vi.fn((_wanted: unknown, _onChange: unknown, _read: (wasLost: boolean) => void) => () => {}),
}));
vi.mock('../../core/backend/BackendClient', () => ({
  BackendClient: { from: () => ({ select: () => ({ eq: () => ({ maybeSingle }) }) }) },
}));
vi.mock('./pageApi', () => ({ getPageViaApi }));
// The plain string stands for a refused save. Any other error, such as a failed fetch, makes
// `save` give up at once instead of reading and trying again.
vi.mock('./pageWrites', () => ({ isUpdateConflict: (error: unknown) => error === 'conflict', updatePage }));
vi.mock('../live/tableChanges', () => ({ subscribeToTable }));
/** The text of a page that was loaded with a revision, in an editor that shows `blocks`. */
function openText(updated_at = loaded, blocks: EditorBlock[] = [], more: Partial<PageRecord> = {}) {
  // It only records: the shown blocks stay as the test set them, even after a merge.
  const merge = vi.fn<OpenText['merge']>();
  const open: OpenText & { blocks: EditorBlock[] } = { blocks, merge, receive: (page) => text.receive(page) };
  const text: PageText = new PageText(open, samplePage('page', { updated_at, saves: null, ...more }));
  // Somebody writes.
  open.blocks = [...blocks];
  return { text, merge, open };
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const line = (id: string, text = id): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });
const [loaded, newer, newest] = ['2026-01-01T10:00:00Z', '2026-01-02T10:00:00Z', '2026-01-03T10:00:00Z'];
const conflict = 'conflict';
const stored = (updated_at: string, saves: unknown, ...blocks: EditorBlock[]) =>
  samplePage('page', { updated_at, saves, content: blocksToJson(blocks) });
/** What the latest request named as the window's save. */
const lastSave = () => updatePage.mock.lastCall?.[1].save;
/**
 * Names the save just sent as the latest, so `PageText` takes it as stored. The flag keeps it from
 * writing the rows separately.
 */
const answer = async (_id: string, { save }: JsonRecord) => ({
  updated_at: newer,
  saves: [save],
  block_changes_saved: true,
});

test('text written elsewhere is asked for until the server answers, and no longer once the page is closed', async () => {
  vi.useFakeTimers();
  const { text, merge } = openText();
  const close = text.follow();
  // The third argument is what the channel calls on joining: true after a lost connection, which
  // reads the page, false at first, which only compares revisions.
  const join = subscribeToTable.mock.lastCall?.[2];
  const down = new Error('Bad Gateway');
  getPageViaApi.mockRejectedValueOnce(down).mockRejectedValueOnce(down).mockResolvedValueOnce({ updated_at: newer });
  join?.(false);
  join?.(true);
  await vi.advanceTimersByTimeAsync(60_000);
  // Each failure doubles the wait: reads start after 300, 900 and 2100 ms, and the third one
  // succeeds. The minute leaves room for a fourth, which must not come.
  expect([getPageViaApi.mock.calls.length, merge.mock.calls.length]).toEqual([3, 1]);

  // Closes the page while its request is under way, when there is no timer left to clear. Only the
  // check in the error path can prevent another attempt.
  getPageViaApi.mockImplementation(async () => {
    close();
    throw down;
  });
  join?.(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getPageViaApi).toHaveBeenCalledTimes(4);
});

test('a save that others have overtaken takes in their words and is sent again', async () => {
  const { text, merge, open } = openText();
  getPageViaApi.mockReset().mockResolvedValue(stored(newer, [['b', 1]]));
  updatePage.mockReset().mockRejectedValueOnce(conflict).mockImplementation(answer);
  await text.save({ content: '' });
  const first = lastSave();
  // A new list is needed: with the very list that was just stored, `save` would leave out the text
  // and `text_from`.
  open.blocks = [line('a')];
  await text.save({ content: '' });
  // The refused save was made from nothing known, its repetition from the other window's save, and
  // the last one from this window's own accepted save.
  expect(updatePage.mock.calls.map(([, patch]) => patch.text_from)).toEqual([null, ['b', 1], first]);
  expect(merge).toHaveBeenCalledTimes(1);
});

test('a window knows its own words again when the answer to its save got lost', async () => {
  const { text, merge, open } = openText(loaded, [line('a', 'one')]);
  const common = open.blocks;
  open.blocks = [line('a', 'one two')];
  updatePage.mockReset().mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await text.save({ content: '' }).catch(() => {});
  open.blocks = [line('a', 'one three')];
  const bases = [];
  // Round one lacks the lost save, so the base is the common text, and the sent "one two" becomes
  // "others two". Round two names that save, so this becomes the base. By round three it is
  // settled, and the base is the text read last.
  for (const saves of [[['b', 1]], [['b', 2], lastSave()], [['b', 3], lastSave()]]) {
    text.receive(stored(newer, saves, line('a', 'others')));
    bases.push(merge.mock.lastCall?.[2]);
  }
  // They stand beside the words that were read before.
  expect(bases).toEqual([common, [line('a', 'others two')], [line('a', 'others')]]);
});

test('text that still stands in a window stays when an older backup was restored', async () => {
  const { text, merge } = openText(newer, [line('a')], { saves: [['b', 5]] });
  // Dropped, as its revision is older than the known one. The read after a conflict skips that
  // comparison, so the same page does get merged below.
  text.receive(stored(loaded, [['b', 3]]));
  expect(merge).not.toHaveBeenCalled();
  updatePage.mockReset().mockRejectedValueOnce(conflict).mockImplementation(answer);
  getPageViaApi.mockReset().mockResolvedValue(stored(loaded, [['b', 3]]));
  await text.save({ content: '' });
  // The backup knows `b` only up to save 3, while this text was made from save 5. With an empty
  // base, a block missing there does not count as removed.
  expect(merge.mock.lastCall?.[2]).toEqual([]);
});

test('a window that may close does not read first, and says what its text was made from', async () => {
  const [kept, changed, removed] = [line('kept'), line('changed'), line('removed')];
  const { text, open } = openText(loaded, [kept, changed, removed]);
  open.blocks = [kept, line('changed', 'here'), line('added')];
  // This read never ends, so the first save hangs after its refusal and stays without an answer.
  getPageViaApi.mockReset().mockReturnValue(new Promise(() => {}));
  updatePage.mockReset().mockRejectedValueOnce(conflict).mockImplementation(answer);
  void text.save({ content: '' });
  await vi.waitFor(() => expect(getPageViaApi).toHaveBeenCalled());
  // Has to be taken before `saveLast`, whose own request would otherwise be the latest.
  const [window, number] = lastSave();
  await text.saveLast({ content: '' });
  // One base for each text the server may hold: the loaded one, then the one sent. Pairs are first
  // and last positions in the shown list: `[0, 0]` is `kept`, `[0, 2]` all three blocks. Blocks
  // that differ or are gone are written out.
  expect(updatePage.mock.lastCall?.slice(1)).toEqual([
    {
      content: blocksToJson(open.blocks),
      save: [window, number + 1],
      text_from: null,
      expected_updated_at: loaded,
      text_base: [[[0, 0], changed, removed], [[0, 2]]],
      sent_saves: [number],
      block_changes: { upsert: [expect.objectContaining({ id: 'added' })], remove: [] },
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
  subscribeToTable.mock.lastCall?.[2](true);
  await vi.advanceTimersByTimeAsync(1000);
  const save = text.save({ content: '' });
  await vi.advanceTimersByTimeAsync(10_000);
  await save;
  // The read starts at 300 ms and arrives at 2300, during the save that runs from 1000 to 4000.
  // Its revision is only noted, and as the save's answer brings the same one, nothing is left to
  // read.
  expect([getPageViaApi.mock.calls.length, merge.mock.calls.length]).toEqual([1, 0]);
  close();
});

test('a window that somebody returns to asks for text that it has not heard of', async () => {
  vi.useFakeTimers();
  // Must be in place before `follow`, which adds its listeners to whatever globals exist then.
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
  // The counts add up: the known revision asks for nothing, a newer one is read once, and hearing
  // of it again adds no request.
  expect([await requests(loaded), await requests(newer), await requests(newer)]).toEqual([0, 1, 1]);
  close();
  expect(await requests(newest)).toBe(1);
});

test('text that was written between the reading of a page and the joining of its channel is asked for', async () => {
  vi.useFakeTimers();
  getPageViaApi.mockReset().mockResolvedValue({ updated_at: newer });
  // The calls are not reset between the rounds, so the one without a request has to come first.
  for (const [updated_at, requests] of [
    [loaded, 0],
    [newer, 1],
  ] as const) {
    const close = openText(loaded).text.follow();
    maybeSingle.mockResolvedValue({ data: { updated_at } });
    subscribeToTable.mock.lastCall?.[2](false);
    await vi.advanceTimersByTimeAsync(1000);
    expect(getPageViaApi).toHaveBeenCalledTimes(requests);
    close();
  }
});

test('a name that every window shows by itself is no edit of any of them', () => {
  const { text, merge } = openText(loaded, [line('a', 'Old')]);
  text.showAdapted((block) => (JSON.stringify(block).includes('Old') ? line('a', 'New') : block));
  text.receive(stored(newer, [['b', 1]], line('a', 'Old')));
  // Both the stored text and the base went through the same change, so the merge sees no
  // difference between them. The last value is false because the page named its saves.
  expect(merge.mock.lastCall?.slice(1)).toEqual([[line('a', 'New')], [line('a', 'New')], false]);
});
