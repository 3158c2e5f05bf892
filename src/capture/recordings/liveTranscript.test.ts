/*
 * Drives the live transcript with fake recognizers and fake timers, to check that settled words
 * survive restarts, pauses and the end of a recording. The first test builds its own recognizer to
 * count the starts; the second uses the shared fake.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { FakeRecognizer } from '../../platform/fakes/speech';
import { startSpeechTranscript } from './liveTranscript';

vi.mock('./recordingsService', () => ({}));

afterEach(() => void vi.useRealTimers().unstubAllGlobals());

it('goes on listening after a long silence has ended recognition, and tells of it only once', () => {
  vi.useFakeTimers();
  const started: Recognizer[] = [];
  class Recognizer {
    onstart = () => {};
    onresult = (_event: object) => {};
    onerror = (_event: object) => {};
    onend = () => {};
    start() {
      started.push(this);
      this.onstart();
    }
    /**
     * Does nothing, since the test itself calls `onend` to play a browser that ends recognition.
     */
    stop() {}
  }
  vi.stubGlobal('SpeechRecognition', Recognizer);
  const [onChange, onListening] = [vi.fn(), vi.fn()];
  startSpeechTranscript({ onChange, onListening, restarts: true });
  for (const transcript of ['Buy flour.', 'And eggs.']) {
    const recognizer = started.at(-1);
    // Imitates the browser's result: a list of alternatives that also carries `isFinal`.
    recognizer?.onresult({ resultIndex: 0, results: [Object.assign([{ transcript }], { isFinal: true })] });
    recognizer?.onerror({ error: 'no-speech' });
    recognizer?.onend();
    vi.runAllTimers();
  }
  expect(onChange).toHaveBeenLastCalledWith({ settled: 'Buy flour. And eggs.', interim: '' });
  // One start at the beginning and one after each of the two endings make 3, but listening is
  // announced once.
  expect([started.length, onListening.mock.calls.length]).toEqual([3, 1]);
});

it('keeps the phrase during which a recording is paused or ends', async () => {
  vi.useFakeTimers();
  FakeRecognizer.install();
  const onChange = vi.fn();
  const words = startSpeechTranscript({ onChange });
  FakeRecognizer.all.at(-1)?.hear('Buy flour');
  words?.pause();
  words?.resume();
  await vi.runAllTimersAsync();
  expect(onChange).toHaveBeenLastCalledWith({ settled: 'Buy flour', interim: '' });
  FakeRecognizer.all.at(-1)?.hear('and eggs');
  // Reads the last call at the moment `finish` resolves, which proves that the phrase was reported
  // before that and not afterwards.
  const finished = words?.finish().then(() => onChange.mock.lastCall);
  await vi.runAllTimersAsync();
  expect(await finished).toEqual([{ settled: 'Buy flour and eggs', interim: '' }]);
  FakeRecognizer.remove();
});
