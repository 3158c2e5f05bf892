import { afterEach, expect, test, vi } from 'vitest';
import { PageText } from './pageText';

const { getPageViaApi, subscribeToTable } = vi.hoisted(() => ({
  getPageViaApi: vi.fn(),
  subscribeToTable: vi.fn((_wanted: unknown, _onChange: unknown, _onJoin: () => void) => () => {}),
}));
vi.mock('./pageApi', () => ({ getPageViaApi }));
vi.mock('./pageWrites', () => ({}));
vi.mock('../live/tableChanges', () => ({ subscribeToTable }));
afterEach(() => vi.useRealTimers());

test('text written elsewhere is asked for until the server answers, and no longer once the page is closed', async () => {
  vi.useFakeTimers();
  const mergeRemote = vi.fn(() => []);
  const editor = { blocks: () => [], loadedRevision: () => null, toContent: () => '', mergeRemote };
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
