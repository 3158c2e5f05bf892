/*
 * Checks when the form makes a task by itself, what it sends, and which sentence it offers at the
 * next opening. Speech is played by calling the handlers that the form gave to the mocked
 * listener, and fake timers stand for the silence between phrases. The sentence that was left is
 * shared between forms, so several tests open a second form to read it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { listenToSpeech } from '../../platform/speech';
import { createQuickTask } from './quickTaskApi';
import { createQuickTaskForm } from './quickTaskForm';

vi.mock('./quickTaskApi', () => ({ createQuickTask: vi.fn(async () => ({})) }));
// The mock returns the function that stops listening. It looks up settleLastWords only when
// called, so a test can delay the last words after the form has opened.
vi.mock('../../platform/speech', async (original) => ({
  ...(await original<object>()),
  listenToSpeech: vi.fn(() => () => settleLastWords()),
}));
let settleLastWords = async () => {};

beforeEach(() => {
  vi.useFakeTimers().clearAllMocks();
  settleLastWords = async () => {};
});
afterEach(() => vi.useRealTimers());

/**
 * The preview is skipped, so a submit goes straight to the creation. The launch is spread last and
 * can override the defaults before it.
 */
function open(launch: { text?: string; listen?: boolean }) {
  const onCreated = vi.fn();
  const settings = () => ({ skipPreview: true, databaseId: null });
  const form = createQuickTaskForm({ text: '', listen: false, autoPreview: true, ...launch }, { settings, onCreated });
  return { form, onCreated, close: form.open() };
}

it('makes no task of the first typed letter', async () => {
  open({}).form.edit('P');
  await vi.runAllTimersAsync();
  expect(createQuickTask).not.toHaveBeenCalled();
});

it('makes one task of a whole spoken sentence, after a silence', async () => {
  open({ listen: true });
  for (const phrase of ['Pay rent', 'on Friday']) {
    vi.mocked(listenToSpeech).mock.lastCall?.[0].onWords(phrase, '');
    // One second is shorter than the silence that sends the sentence, so the second phrase still
    // joins the first.
    await vi.advanceTimersByTimeAsync(1000);
  }
  await vi.runAllTimersAsync();
  expect(vi.mocked(createQuickTask).mock.calls).toMatchObject([[{ text: 'Pay rent on Friday' }]]);
});

it('makes the task of all that was said when it is sent during the last words', async () => {
  const { form } = open({ listen: true });
  const heard = vi.mocked(listenToSpeech).mock.lastCall?.[0];
  heard?.onWords('Pay rent', '');
  // The last words arrive while the form waits for the listener to stop. The second submit falls
  // into the same wait and must not make a second task.
  const lastWords = Promise.resolve().then(() => heard?.onWords('on Friday', ''));
  settleLastWords = () => lastWords;
  void form.submit();
  void form.submit();
  await vi.runAllTimersAsync();
  expect(vi.mocked(createQuickTask).mock.calls).toMatchObject([[{ text: 'Pay rent on Friday' }]]);
});

it('says why it does not listen, but not that nothing was said', () => {
  const { form } = open({ listen: true });
  for (const [error, told] of [
    ['no-speech', null],
    ['audio-capture', expect.stringContaining('No microphone')],
  ]) {
    vi.mocked(listenToSpeech).mock.lastCall?.[0].onError?.(error);
    expect(form.store.getState()).toMatchObject({ activity: 'editing', error: told });
  }
});

it('reports a task that is created after closing as late, so that it closes no later dialog', async () => {
  const { onCreated, close } = open({ text: 'Pay rent' });
  // Closed before the creation has answered, so the reply must carry false.
  close();
  await vi.runAllTimersAsync();
  expect(onCreated).toHaveBeenCalledExactlyOnceWith({}, false);
});

it('offers a sentence that was left when the dialog closed, until it is sent or given up', async () => {
  const textAtNextOpening = () => open({}).form.store.getState().text;
  const { form, close } = open({});
  form.edit('Call the landlord');
  close();
  expect(textAtNextOpening()).toBe('Call the landlord');
  // A text from a link goes before the sentence that was left.
  expect(open({ text: 'Pay rent' }).form.store.getState().text).toBe('Pay rent');
  await form.submit();
  expect(textAtNextOpening()).toBe('');
  form.edit('Never mind');
  form.discard();
  expect(textAtNextOpening()).toBe('');
});

it('offers what was said until the dialog closed, with the words that are settled later, unless it was given up', () => {
  const textAfterLastWords = (isGivenUp: boolean) => {
    const { form, close } = open({ listen: true });
    const heard = vi.mocked(listenToSpeech).mock.lastCall?.[0];
    heard?.onWords('Pay rent', '');
    if (isGivenUp) form.discard();
    close();
    // These words come after the closing. They complete a kept sentence but must not bring back
    // one that was given up.
    heard?.onWords('on Friday', '');
    return open({}).form.store.getState().text;
  };
  expect(textAfterLastWords(false)).toBe('Pay rent on Friday');
  expect(textAfterLastWords(true)).toBe('');
});
