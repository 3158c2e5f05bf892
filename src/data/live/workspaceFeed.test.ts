/*
 * Checks the live feed in two ways. The first test uses a test server with two accounts and waits
 * for a real rename to come through; the second drives a fake channel, a fake event stream and
 * fake timers to see which source is open at which moment.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../testing/signedIn';
import type { WorkspaceChangeEvent } from './workspaceFeed';

let workspace: SignedIn;

beforeAll(async () => {
  workspace = await signInToTestServer();
}, 60_000);
// `workspace` is still undefined here when signing in has failed.
afterAll(() => workspace?.server.close());

it('tells this window within a second that another one renamed a page, and nothing of other people', async () => {
  const { subscribeWorkspaceChanges } = await import('./workspaceFeed');
  const { BackendClient } = await import('../../core/backend/BackendClient');
  const { logger } = await import('../../shared/logger');
  const { server, user } = workspace;
  const stranger = await server.signUp('stranger@example.com');
  const create = async (title: string, by = user) =>
    (await by.api('/v1/pages', { method: 'POST', body: { title } })).json();
  const page = await create('Old');

  const changes: WorkspaceChangeEvent[] = [];
  const stop = subscribeWorkspaceChanges({
    apiOrigin: server.address,
    getAccessToken: async () => user.accessToken,
    logger,
    onPayload: (change) => changes.push(change),
    onJoin: () => {},
    platformClient: BackendClient,
    userId: user.id,
  });
  // `Object(undefined)` is an empty object, so a change without a new row gives an undefined title
  // instead of throwing.
  const titles = () => changes.map((change) => Object(change.new ?? change.record).properties?.title);
  // The connection stands when a first change comes through.
  await vi.waitUntil(async () => (await create('Ready?')) && titles().includes('Ready?'), { timeout: 10_000 });

  // Made before the rename, so that its event has had time to arrive when 'New' is seen.
  await create('Secret', stranger);
  await user.api(`/v1/pages/${page.id}`, { method: 'PUT', body: { title: 'New' } });
  await vi.waitUntil(() => titles().includes('New'), { timeout: 1000, interval: 10 });
  // The page was made before the subscription, so its first event here is the rename and not an
  // INSERT.
  expect(changes.find((change) => Object(change.new).id === page.id)).toMatchObject({
    eventType: 'UPDATE',
    table: 'blocks',
  });
  expect(titles()).not.toContain('Secret');
  stop();
});

it('keeps the event stream open only while the channel is down', async () => {
  const { subscribeWorkspaceChanges } = await import('./workspaceFeed');
  vi.useFakeTimers();
  let report: (status: string) => void = () => {};
  const subscribe = (listener: typeof report) => {
    report = listener;
  };
  // The feed goes on with whatever `on` returns, so the fake returns itself.
  const channel = { on: () => channel, subscribe };
  const unsubscribe = vi.fn();
  const onJoin = vi.fn();
  const createEventStream = vi.fn((_options: { onOpen?: () => void }) => ({ unsubscribe }));
  const stop = subscribeWorkspaceChanges({
    apiOrigin: '',
    getAccessToken: async () => '',
    logger: { warn: () => {}, error: () => {}, debug: () => {} },
    onPayload: () => {},
    onJoin,
    platformClient: { channel: () => channel, removeChannel: async () => report('CLOSED') } as never,
    userId: 'ada',
    createEventStream,
  });
  // Gives the number of streams opened and closed so far, after the status and the wait.
  const streams = async (status: string, waitMs: number) => {
    report(status);
    await vi.advanceTimersByTimeAsync(waitMs);
    return [createEventStream.mock.calls.length, unsubscribe.mock.calls.length];
  };
  // Joining cancels the timer that was started with the subscription, so even a minute brings no
  // stream.
  expect(await streams('SUBSCRIBED', 60_000)).toEqual([0, 0]);
  expect(await streams('CHANNEL_ERROR', 1000)).toEqual([0, 0]);
  // A second error does not restart the wait: 1000 ms of the 3000 have passed, and the stream
  // opens 2000 ms later.
  expect(await streams('CHANNEL_ERROR', 60_000)).toEqual([1, 0]);
  // From then on it has told of all changes, until the channel does.
  createEventStream.mock.lastCall?.[0].onOpen?.();
  expect(onJoin.mock.calls).toEqual([[false], [true]]);
  // The channel was lost, but the open stream has covered the gap. So the stream is closed and
  // onJoin gets false: nothing needs to be asked for again.
  expect(await streams('SUBSCRIBED', 60_000)).toEqual([1, 1]);
  expect(onJoin.mock.calls).toEqual([[false], [true], [false]]);
  // The fake reports 'CLOSED' on removal. After a stop that must not count as a loss, or a second
  // stream would open within the next minute.
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(createEventStream).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
