// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { FakeRecognizer } from '../../platform/fakes/speech';
import { addConversation, chatStore, openConversation } from './chatStore';
import { sendWithLastWords, startDictation } from './dictation';

// Vitest lifts this above the imports; the arrow function reads `sent` only when a message is
// sent, by which time the array exists. It records the input as it stands at that moment.
vi.mock('./chatActions', () => ({
  sendChatMessage: vi.fn(async () => void sent.push(chatStore.getState().input)),
}));
const sent: string[] = [];
const environment = { userId: 'me', settings: { selectedLLM: 'groq', defaultModel: 'llama' }, notify: vi.fn() };

beforeEach(() => {
  vi.useFakeTimers();
  FakeRecognizer.install();
  // Emptied in place, since the mock keeps pushing to this same array.
  sent.length = 0;
  signInAs('me');
  chatStore.setState({ input: '', drafts: {} });
  for (const id of ['a', 'b']) addConversation(id, id, []);
  openConversation('a');
});
afterEach(() => {
  vi.useRealTimers();
  FakeRecognizer.remove();
});

function dictate(words: string) {
  const onEnd = vi.fn();
  const stop = startDictation('me', { onPhrase() {}, onError() {}, onEnd });
  FakeRecognizer.all.at(-1)?.hear(words);
  return { onEnd, stop };
}

it('sends a dictated message with its last words, and listens no longer', async () => {
  chatStore.setState({ input: 'Please' });
  const { onEnd } = dictate('translate this');
  // Not awaited: timers are fake, so whatever it waits for on a timer comes only when the next
  // line runs them.
  void sendWithLastWords(environment);
  await vi.runAllTimersAsync();
  expect([sent, onEnd.mock.calls.length]).toEqual([['Please translate this'], 1]);
});

it('sends a short message that is recognized only after Enter', async () => {
  startDictation('me', { onPhrase() {}, onError() {}, onEnd() {} });
  void sendWithLastWords(environment);
  // The send has already begun and is waiting for the dictation to finish, so these words must
  // still reach the input before it is read.
  FakeRecognizer.all.at(-1)?.hear('yes please');
  await vi.runAllTimersAsync();
  expect(sent).toEqual(['yes please']);
});

it('leaves the last words in the chat in which they were said', async () => {
  const { stop } = dictate('translate this');
  // Notes chat 'a' before its first wait. With 'b' open afterwards the ids differ, so nothing is
  // sent, and the words go to the draft of 'a'.
  const sending = sendWithLastWords(environment);
  openConversation('b');
  stop();
  await vi.runAllTimersAsync();
  await sending;
  expect([sent, chatStore.getState().input]).toEqual([[], '']);
  openConversation('a');
  expect(chatStore.getState().input).toBe('translate this');
});

it("shows nobody else's last words", async () => {
  dictate('translate this').stop();
  // Words that settle from here on are dropped, because the dictation was started for 'me'.
  signInAs('other');
  await vi.runAllTimersAsync();
  expect(chatStore.getState()).toMatchObject({ input: '', drafts: {} });
});
