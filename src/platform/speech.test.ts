/*
 * Checks that listenToSpeech reports the last words however the platform treats them, and that a
 * new recognition waits for the one before. Each test installs FakeRecognizer as the global
 * recognizer and runs on fake timers, so the waits pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FakeRecognizer } from './fakes/speech';
import { listenToSpeech } from './speech';

beforeEach(() => {
  vi.useFakeTimers();
  FakeRecognizer.install();
});
afterEach(() => {
  vi.useRealTimers();
  FakeRecognizer.remove();
});

function listen() {
  const heard: string[] = [];
  const onEnd = vi.fn();
  const stop = listenToSpeech({ onWords: (settled) => void (settled && heard.push(settled)), onEnd });
  // A recognizer joins `all` only when it starts. For a listener that still waits, this is
  // therefore the recognizer before it, not its own.
  return { heard, onEnd, stop, recognizer: FakeRecognizer.all.at(-1) };
}

it.each<[string, Partial<FakeRecognizer>]>([
  ['settles them after it was stopped', {}],
  ['never settles them', { settles: false }],
  ['never ends', { stop() {} }],
])('reports the last words once, before it has stopped, when the platform %s', async (_name, platform) => {
  const { heard, onEnd, stop, recognizer } = listen();
  Object.assign(recognizer ?? {}, platform);
  recognizer?.hear('Buy milk', true);
  recognizer?.hear(' and eggs');
  const stopped = stop().then(() => heard.join(''));
  void stop();
  await vi.runAllTimersAsync();
  expect(await stopped).toBe('Buy milk and eggs');
  // Words that come after the end must be ignored, and a requested stop must not call onEnd: two
  // reports and no call.
  recognizer?.hear(' and eggs', true);
  expect([heard.length, onEnd.mock.calls.length]).toEqual([2, 0]);
});

it('listens again only when the last words of the time before are there', async () => {
  const first = listen();
  first.recognizer?.hear('Buy milk');
  void first.stop();
  const second = listen();
  const third = listen();
  void third.stop();
  await vi.runAllTimersAsync();
  FakeRecognizer.all.at(-1)?.hear('Buy eggs', true);
  // The third was stopped while it still waited, so it never starts. That leaves two recognizers
  // for three listeners.
  expect([first.heard, second.heard, third.heard, FakeRecognizer.all.length]).toEqual([
    ['Buy milk'],
    ['Buy eggs'],
    [],
    2,
  ]);
});
