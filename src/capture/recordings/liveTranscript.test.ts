import { afterEach, expect, it, vi } from 'vitest';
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
    stop() {}
  }
  vi.stubGlobal('SpeechRecognition', Recognizer);
  const [onChange, onListening] = [vi.fn(), vi.fn()];
  startSpeechTranscript({ onChange, onListening, restarts: true });
  for (const transcript of ['Buy flour.', 'And eggs.']) {
    const recognizer = started.at(-1);
    recognizer?.onresult({ resultIndex: 0, results: [Object.assign([{ transcript }], { isFinal: true })] });
    recognizer?.onerror({ error: 'no-speech' });
    recognizer?.onend();
    vi.runAllTimers();
  }
  expect(onChange).toHaveBeenLastCalledWith({ settled: 'Buy flour. And eggs.', interim: '' });
  expect([started.length, onListening.mock.calls.length]).toEqual([3, 1]);
});
