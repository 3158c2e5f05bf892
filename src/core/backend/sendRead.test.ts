/*
 * Checks how reads and saves behave when replies are slow, lost or cut off, with fake timers and a
 * network that the test answers by hand. Each call of `send` adds an entry to `sent`, so an index
 * there is the order of sending, repeats included. The tests move the clock past the patience of 8
 * seconds or the limit of 30, report that the server answers others, and then look at which
 * requests were aborted.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { hasFailedRequests, repeatFailedRequests } from '../../kit/failedRequests';
import { replaceDeadConnections } from './connections';
import { sendRead } from './sendRead';
import { sendSave } from './sendSave';

/** The requests that were sent, to be answered by the test. */
let sent: { answer: (text: string) => void; fail: () => void; init: RequestInit }[];

/**
 * Stays pending until the test answers it, fails it or its signal aborts. An abort after the reply
 * changes nothing here, but `aborted` still shows it.
 */
const send = (init: RequestInit) =>
  new Promise<Response>((resolve, reject) => {
    const fail = () => reject(new TypeError('Failed to fetch'));
    init.signal?.addEventListener('abort', fail);
    sent.push({ answer: (text) => resolve(new Response(text)), fail, init });
  });
const aborted = () => sent.map(({ init }) => init.signal?.aborted);

beforeEach(() => {
  sent = [];
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

// After 10 seconds the read is only held for a repeat. The repeat disarms the limit of 30 seconds,
// and the failure of the first attempt does not count while the second is running. That failed
// attempt is no longer tracked, so it is not aborted either.
it('sends a lost request again once the server answers others, and takes the first reply', async () => {
  const reply = sendRead(send);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sent).toHaveLength(1);
  repeatFailedRequests();
  await vi.advanceTimersByTimeAsync(60_000);
  sent[0]?.fail();
  sent[1]?.answer('pages');
  expect(await (await reply).text()).toBe('pages');
  expect(aborted()).toEqual([false, false]);
  expect(sent[1]?.init.cache).toBe('no-store');
  expect(hasFailedRequests()).toBe(false);
});

it('leaves a slow request its time, and drops the repeated one', async () => {
  const reply = sendRead(send);
  await vi.advanceTimersByTimeAsync(10_000);
  repeatFailedRequests();
  await vi.advanceTimersByTimeAsync(60_000);
  sent[0]?.answer('slow');
  expect(await (await reply).text()).toBe('slow');
  expect(aborted()).toEqual([false, true]);
});

// The expectation is attached before the clock moves, so that the rejection already has a handler
// when it comes.
it('fails when the server answers nobody, and frees its connection', async () => {
  const reply = expect(sendRead(send)).rejects.toThrow('Failed to fetch');
  await vi.advanceTimersByTimeAsync(30_000);
  await reply;
  expect(aborted()).toEqual([true]);
  expect(hasFailedRequests()).toBe(false);
});

// The requests are numbered 0 and 1 for the reads, 2 for the small save, 3 for the upload and 4
// for the repeat of read 0. Read 1 has its reply and is left alone. The upload counts as 3,000,000
// / 10 = 300,000 ms, far above the 10,000 ms from which a save is no longer dropped with the
// connections.
it('after a loss of connections, sends reads anew and lets saves fail, but only while they have no reply', async () => {
  const question = vi.fn(async () => new Response()).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  vi.stubGlobal('fetch', question);
  const replies = [sendRead(send), sendRead(send)];
  const save = expect(sendSave(send, '{}')).rejects.toThrow('Failed to fetch');
  const upload = sendSave(send, 'x'.repeat(3_000_000));
  sent[1]?.answer('views');
  await replies[1];
  await replaceDeadConnections();
  await save;
  expect(aborted()).toEqual([true, false, true, false, false]);
  sent[3]?.answer('stored');
  sent[4]?.answer('pages');
  expect(await (await replies[0])?.text()).toBe('pages');
  expect(await (await upload).text()).toBe('stored');
  vi.unstubAllGlobals();
});

// The 20 seconds stay below the limit of 30, and nothing reports that others are answered.
it('leaves a save its time while the server is too busy to answer anybody', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  await vi.advanceTimersByTimeAsync(5000);
  const save = sendSave(send, '{}');
  await replaceDeadConnections();
  await vi.advanceTimersByTimeAsync(20_000);
  sent[0]?.answer('stored');
  expect(await (await save).text()).toBe('stored');
  vi.unstubAllGlobals();
});

// The upload adds 1,000,000 / 10 = 100,000 ms to its patience, so after 60 seconds it is not yet
// held and the second report passes it by.
it('lets a save without a reply fail when the server answers others, but leaves a long upload its time', async () => {
  const save = expect(sendSave(send, '{}')).rejects.toThrow('Failed to fetch');
  const upload = sendSave(send, 'x'.repeat(1_000_000));
  await vi.advanceTimersByTimeAsync(10_000);
  repeatFailedRequests();
  await save;
  await vi.advanceTimersByTimeAsync(50_000);
  repeatFailedRequests();
  sent[1]?.answer('stored');
  expect(await (await upload).text()).toBe('stored');
  expect(hasFailedRequests()).toBe(false);
});
