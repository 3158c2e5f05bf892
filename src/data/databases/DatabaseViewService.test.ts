// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import { ApiError, apiRequest } from '../../core/backend/apiRequest';
import { signInAs } from '../../core/testing/signInAs';
import { DatabaseViewService, VIEW_PERMISSION_BACKOFF_MS } from './DatabaseViewService';

// Only apiRequest is replaced. ApiError stays the real class, so its status and message reach the
// service's own error checks.
vi.mock('../../core/backend/apiRequest', async (original) => ({ ...(await original<object>()), apiRequest: vi.fn() }));
const server = vi.mocked(apiRequest);
const { getDatabaseViews, createView, updateView } = DatabaseViewService;
const OVERRIDES = 'talvoMindra.databaseViewOverrides';

beforeEach(() => {
  server.mockReset();
  localStorage.clear();
  signInAs('ann');
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

// A 403 starts a backoff for database 'd' alone, and during it both reading and creating are
// answered locally.
it('works with views of its own while the server refuses, and asks again later', async () => {
  server.mockRejectedValueOnce(new ApiError('No', 403));
  expect(await getDatabaseViews('d')).toMatchObject([{ id: 'local-default-d', is_local_only: true }]);
  expect(await createView('d', { name: 'Board', visible_properties: ['a'] })).toMatchObject({
    id: expect.stringMatching(/^local-view-d-/),
    name: 'Board',
    visible_properties: ['a'],
  });
  // Still one call: createView found the backoff running and never reached the server.
  expect(server).toHaveBeenCalledTimes(1);
  // Advancing by exactly the backoff is enough, because a request is held back only while the end
  // time is later than now.
  vi.advanceTimersByTime(VIEW_PERMISSION_BACKOFF_MS);
  server.mockResolvedValueOnce({});
  expect(await getDatabaseViews('d')).toEqual([]);

  // A 500 without permission wording is rethrown and gives no local view.
  server.mockRejectedValueOnce(new ApiError('Broken', 500));
  await expect(getDatabaseViews('d')).rejects.toThrow('Broken');
});

it('reads the views once for all who ask at the same time, and again for one who asks after a change', async () => {
  const before = { views: [{ id: 'v', name: 'Old' }] };
  let answer = (_reply: unknown) => {};
  server.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const early = [getDatabaseViews('d'), getDatabaseViews('d')];
  expect(server).toHaveBeenCalledTimes(1);
  // This one reply serves two requests: the PUT reads `view` from it, the later list request reads
  // `views`.
  server.mockResolvedValue({ view: { id: 'v' }, views: [{ id: 'v', name: 'New' }] });
  // A request with a method clears the shared reads, so the next reader starts a request of its
  // own although the first is still unanswered.
  await updateView('v', { name: 'New' });
  const late = getDatabaseViews('d');
  answer(before);
  expect((await Promise.all([...early, late])).map(([view]) => view?.name)).toEqual(['Old', 'Old', 'New']);
});

it('sends the shown properties inside the settings and gives them in both places', async () => {
  const config = { icon: 'x', visible_properties: ['a', 'b'] };
  server.mockResolvedValueOnce({ view: { id: 'v', config } });
  const view = await updateView('v', { visible_properties: ['a', 'b'], is_local_only: true });
  // `is_local_only` is dropped and the list moves into `config`, so neither appears at the top
  // level of the body.
  expect(server.mock.calls[0]?.[1]?.body).toEqual({ config: { visible_properties: ['a', 'b'] } });
  expect(view).toEqual({ id: 'v', config, visible_properties: ['a', 'b'] });
});

it('keeps a change that the server cannot take on this device, until it takes one', async () => {
  const stored = { id: 'v', name: 'Old', config: { icon: 'x' } };
  // updateView recognises this failure by its message text, not by the status 500.
  server.mockRejectedValueOnce(new ApiError('record "new" has no field "updated_at"', 500));
  expect(await updateView('v', { config: { view_order: 20 } })).toMatchObject({ id: 'v', is_local_only: true });
  signInAs('ann');
  server.mockResolvedValueOnce({ views: [stored] });
  // The override is merged into the server's view: `icon` comes from the server, `view_order` from
  // this device.
  expect(await getDatabaseViews('d')).toMatchObject([
    { name: 'Old', config: { icon: 'x', view_order: 20 }, is_local_only: true },
  ]);
  server.mockResolvedValueOnce({ view: { ...stored, name: 'New' } });
  await updateView('v', { name: 'New' });
  // The accepted PUT removes the override, and with the last one gone the storage key itself
  // disappears.
  expect(localStorage.getItem(OVERRIDES)).toBeNull();
  server.mockResolvedValueOnce({ views: [stored] });
  expect(await getDatabaseViews('d')).toEqual([stored]);
});
