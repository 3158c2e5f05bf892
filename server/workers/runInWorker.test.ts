/*
 * Runs the sample worker in real threads and processes, with a behavior name that decides whether
 * it answers, fails or goes on until it is stopped. Calls share the module's thread limits, so
 * tests that start endless work abort it and wait for its end before the next one begins. Unless a
 * test says otherwise, the work belongs to ada and has 15 seconds.
 */
import { expect, test, vi } from 'vitest';
import { runInWorker, type WorkerOptions } from './runInWorker';
import type sample from './testing/sample.worker';

const run = (behavior: Parameters<typeof sample>[0], options: Partial<WorkerOptions> = {}) =>
  runInWorker<typeof sample>('sample', [behavior], { userId: 'ada', timeoutMs: 15_000, ...options });

test('progress, results and errors come back, also when more is asked than runs at once', async () => {
  const onProgress = vi.fn();
  // One account gets two threads at a time, so the other calls have to wait and still finish.
  expect(await Promise.all([1, 2, 3, 4, 5].map(() => run('answer', { onProgress })))).toEqual(Array(5).fill('done'));
  expect(onProgress.mock.calls).toEqual(Array(5).fill([50]));
  await expect(run('fail')).rejects.toMatchObject({ message: 'No such page.', code: 'missing' });
});

test('the endless work of one account leaves a thread for another', async () => {
  const stop = new AbortController();
  let ended = 0;
  const endless = [1, 2, 3].map(() => run('spin', { userId: 'eve', signal: stop.signal }).catch(() => ended++));
  // `ended` is read after the answer has come: 0 shows that eve's work was still going on.
  expect([await run('answer'), ended]).toEqual(['done', 0]);
  stop.abort();
  await Promise.all(endless);
});

test('imports that take hours leave a thread for what ends soon, whoever started them', async () => {
  const stop = new AbortController();
  // An hour is above the five minutes that count as soon, so these calls first pass the limit of
  // three long ones. The fourth waits there without taking the last thread.
  const long = { timeoutMs: 3_600_000, signal: stop.signal };
  const endless = [1, 2, 3, 4].map((user) => run('spin', { userId: `user ${user}`, ...long }).catch(() => {}));
  expect(await run('answer')).toBe('done');
  stop.abort();
  await Promise.all(endless);
});

test('who has used the threads for long lets the others go first', async () => {
  await expect(run('spin', { userId: 'mallory', timeoutMs: 300 })).rejects.toThrow('took too long');
  const [first, others] = [new AbortController(), new AbortController()];
  // Four accounts fill all four threads. The first has its own controller, so that exactly one
  // thread can be freed while the others stay busy.
  const busy = [first, others, others, others].map(({ signal }, user) =>
    run('spin', { userId: `busy ${user}`, signal }).catch(() => {}),
  );
  const ended: string[] = [];
  const waiting = ['mallory', 'mallory', 'grace'].map((userId) =>
    run('answer', { userId }).then(() => ended.push(userId)),
  );
  first.abort();
  await Promise.all(waiting);
  // Grace asked last but has used no thread time, while mallory has spent 300 ms.
  expect(ended).toEqual(['grace', 'mallory', 'mallory']);
  others.abort();
  await Promise.all(busy);
});

test('endless work is stopped by its deadline, its memory limit or its caller', async () => {
  await expect(run('spin', { timeoutMs: 200 })).rejects.toThrow('took too long');
  // The deadline is still 15 seconds away; what runs out is the time without progress.
  await expect(run('spin', { silenceMs: 200 })).rejects.toThrow('took too long');
  await expect(run('grow', { memoryMb: 32 })).rejects.toThrow('too much memory');
  await expect(run('spin', { signal: AbortSignal.timeout(200) })).rejects.toMatchObject({ name: 'TimeoutError' });
});

test('a process of its own ends when its buffers pass the limit, and hands over what it made until then', async () => {
  const onProgress = vi.fn();
  // Here the 300 MB cover the whole process, buffers included, and not just the heap.
  const options = { ownProcess: true, memoryMb: 300, onProgress };
  expect(await run('answer', options)).toBe('done');
  expect(onProgress).toHaveBeenCalledWith(50);
  await expect(run('fail', options)).rejects.toMatchObject({ message: 'No such page.', code: 'missing' });
  await expect(run('buffers', options)).rejects.toThrow('too much memory');
});

test('stopping a thread in the middle of unpacking leaves the process alive', async () => {
  for (let round = 0; round < 60; round += 1) {
    const stop = new AbortController();
    // The abort has to fall into the unpacking, so it comes 5 ms after the first sign of progress.
    // Many rounds vary the exact moment.
    const onProgress = () => setTimeout(() => stop.abort(new Error('Canceled.')), 5);
    await expect(run('inflate', { signal: stop.signal, onProgress })).rejects.toThrow('Canceled.');
  }
}, 60_000);
