import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { hasFailedLoads, repeatFailedLoads } from '../../kit/failedLoads';
import { findUnansweredReads, sendRead } from './sendRead';

/** The requests that were sent, to be answered by the test. */
let sent: { answer: (text: string) => void; fail: () => void; init: RequestInit }[];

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

it('sends a lost request again once the server answers others, and takes the first reply', async () => {
  const reply = sendRead(send);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sent).toHaveLength(1);
  repeatFailedLoads();
  await vi.advanceTimersByTimeAsync(60_000);
  sent[0]?.fail();
  sent[1]?.answer('pages');
  expect(await (await reply).text()).toBe('pages');
  expect(aborted()).toEqual([false, false]);
  expect(sent[1]?.init.cache).toBe('no-store');
  expect(hasFailedLoads()).toBe(false);
});

it('leaves a slow request its time, and drops the repeated one', async () => {
  const reply = sendRead(send);
  await vi.advanceTimersByTimeAsync(10_000);
  repeatFailedLoads();
  await vi.advanceTimersByTimeAsync(60_000);
  sent[0]?.answer('slow');
  expect(await (await reply).text()).toBe('slow');
  expect(aborted()).toEqual([false, true]);
});

it('fails when the server answers nobody, and frees its connection', async () => {
  const reply = expect(sendRead(send)).rejects.toThrow('Failed to fetch');
  await vi.advanceTimersByTimeAsync(30_000);
  await reply;
  expect(aborted()).toEqual([true]);
  expect(hasFailedLoads()).toBe(false);
});

it('sends a read anew over another connection, but only while it has no reply', async () => {
  const replies = [sendRead(send), sendRead(send)];
  const resend = findUnansweredReads();
  sent[1]?.answer('views');
  await replies[1];
  for (const repeat of resend) repeat();
  expect(aborted()).toEqual([true, false, false]);
  sent[2]?.answer('pages');
  expect(await (await replies[0])?.text()).toBe('pages');
  expect(findUnansweredReads()).toEqual([]);
});
