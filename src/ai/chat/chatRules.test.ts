/*
 * Checks the pure rules of the chat: which messages go to a model, how two copies of a chat are
 * joined, which session and model are picked, how a text is cut into parts, and what fits in a
 * saved chat. The functions are called directly on small hand-written records, without the store
 * or a server. Most cases are tables in which a row holds the input and the expected result.
 */
import { expect, it } from 'vitest';
import { modelOption } from '../models/modelEntries';
import { pickFallbackModel } from '../models/savedModel';
import { buildChatHistory, joinMessages, pickMainSessionId, readChatSession } from './chatRecords';
import { titlePrompt } from './chatRequests';
import { findRoomProblem, fitAnswer } from './chatRoom';
import { toMessageParts } from './messageParts';
import { browsePrompts, type HistoryPosition } from './promptHistory';

const IMAGE = '![a](data:image/png;base64,AAAA)';

it('sends the last 20 messages as history, in any stored form, without images, strangers or failures', () => {
  const { messages } = readChatSession({
    messages: [
      ...Array.from({ length: 22 }, () => ({ sender: 'user', text: 'filler' })),
      { sender: 'user', text: `Look ${IMAGE}` },
      { role: 'system', content: 'Other' },
      { role: ' Assistant', content: 'x'.repeat(5000) },
      { sender: 'ai', text: 'Error: No key' },
      { sender: 'ai', text: 'Half\n\nError: No connection' },
    ],
  });
  const history = buildChatHistory(messages);
  // Of the 27 entries the last 20 are 15 fillers and the five others. The system entry and the
  // pure failure count towards the 20 before they are dropped, which leaves 15 + 3 = 18.
  expect(history).toHaveLength(18);
  expect(history.slice(-3)).toEqual([
    { role: 'user', content: 'Look [image attachment]' },
    { role: 'assistant', content: 'x'.repeat(4000) },
    { role: 'assistant', content: 'Half' },
  ]);
});

// The third row is the subtle one: the stored chat has question B without an answer, followed by
// Cc from elsewhere. When the own copy brings b, B moves down with it, so that the pair stays
// together.
it.each([
  // Capital letters are questions, small ones answers.
  ['Aa', 'AaB', 'AaB'],
  ['AaCc', 'AaB', 'AaCcB'],
  ['AaBCc', 'AaBb', 'AaCcBb'],
  ['AaBb', 'AaB', 'AaBb'],
  ['', 'Aa', 'Aa'],
])('joins the stored messages %s and the own %s to %s', (stored, own, expected) => {
  const chat = (letters: string) =>
    [...letters].map((id) => ({ id, text: id, sender: id === id.toUpperCase() ? 'user' : 'ai' }));
  expect(joinMessages(chat(stored), chat(own))).toEqual(chat(expected));
});

// Session b is second in the list but the only one with a date, so an answer of b cannot come from
// list order.
it('takes the saved main session, else the most recent one', () => {
  const sessions = [{ session_id: 'a' }, { session_id: 'b', created_at: '2026-01-02' }].map(readChatSession);
  expect([pickMainSessionId(sessions, 'a'), pickMainSessionId(sessions, 'gone'), pickMainSessionId([], 'a')]).toEqual([
    'a',
    'b',
    null,
  ]);
});

// A model that is still listed needs no replacement. A missing one gives way to a model of its own
// provider, or to the first of the list if that provider has none. When the provider's list failed
// to load, nothing is replaced, as the model may still exist.
it.each([
  ['groq', 'g2', [], undefined],
  ['groq', 'gone', [], 'g1'],
  ['openrouter', 'gone', [], 'openrouter/auto'],
  ['mistral', 'gone', [], 'o1'],
  ['mistral', 'gone', ['mistral'], undefined],
])('replaces %s "%s" (failed lists: %j) by %s', (selectedLLM, defaultModel, failed, replacement) => {
  const models = [
    ...['o1', 'openrouter/auto'].map((id) => modelOption('openrouter', id, id)),
    ...['g1', 'g2'].map((id) => modelOption('groq', id, id)),
  ];
  const failures = failed.map((provider) => ({ provider, message: 'Down' }));
  expect(pickFallbackModel({ selectedLLM, defaultModel }, { models, failures, live: [] })?.value).toBe(replacement);
});

const LONG = 'word '.repeat(100).trim();
// A long text may be split only where each section still renders alone: not before an indented
// line, inside an open code fence, or away from a link definition.
it.each([
  ['images first', `Hi ${IMAGE} ${IMAGE}`, ['image', 'image', 'Hi']],
  ['a video between its texts', 'A [video:https://a.example/v] B', ['A', 'video', 'B']],
  ['the text of an older record', '{"text": "Hi"}', ['Hi']],
  ['examples in code as code', '`[video:x]`\n```\n![a](b)\n```', ['`[video:x]`\n```\n![a](b)\n```']],
  ['a long text in sections', `${LONG}\n\n  indented\n\nNext`, [`${LONG}\n\n  indented`, 'Next']],
  ['unfinished code whole', `\`\`\`\n${LONG}\n\nmore`, [`\`\`\`\n${LONG}\n\nmore`]],
  ['a text with link definitions whole', `${LONG} [a]\n\n[a]: b`, [`${LONG} [a]\n\n[a]: b`]],
])('shows %s', (_name, text, parts) => {
  expect(toMessageParts(text).map((part) => (part.kind === 'markdown' ? part.text : part.kind))).toEqual(parts);
});

it('browses earlier prompts and returns to the unsent text, but not from inside a text of several lines', () => {
  const field = (value: string) => ({ value, selectionStart: value.length, selectionEnd: value.length });
  let state: { text: string; position: HistoryPosition | null } = { text: 'draft', position: null };
  const seen = (['up', 'up', 'up', 'down', 'down', 'down'] as const).map((key) => {
    // A null result leaves the state as it was, like a key press that the field handles itself.
    state = browsePrompts(key, ['old', 'new'], state.position, field(state.text)) ?? state;
    return state.text;
  });
  expect(seen).toEqual(['new', 'old', 'old', 'new', 'draft', 'draft']);
  // The caret is at the end of the second line, where "up" has to move it within the text.
  expect(browsePrompts('up', ['old'], null, field('two\nlines'))).toBeNull();
});

it('makes titles from what was said, not from failures or long texts', () => {
  const message = (sender: 'user' | 'ai', text: string) => ({ id: text, sender, text, timestamp: '' });
  const failed = [
    message('user', 'Half an idea'),
    message('ai', 'Half an\n\nError: Quota'),
    message('ai', 'Error: Quota'),
  ];
  // The closing $ proves that the pure failure adds no line of its own.
  expect(titlePrompt(failed)).toMatch(/:\n\nuser: Half an idea\nai: Half an$/);
  expect(titlePrompt([message('user', 'long '.repeat(300))])).toBeNull();
});

// By row: 11 MB fits a message, 13 MB exceeds its 12; 1 + 30 = 31 MB fits a chat, 3 + 30 = 33 MB
// exceeds its 32.
it.each([
  [[3, 8], [], null],
  [[3, 10], [], 'One message holds 12 MB'],
  [[1], [12, 12, 6], null],
  [[3], [12, 12, 6], 'This chat is full'],
])(
  'lets nobody add images of %o MB to messages of %o MB unless the chat can still be saved',
  (images, said, problem) => {
    const megabytes = (count: number) => 'x'.repeat(count * 2 ** 20);
    const attachments = images.map((size) => ({ dataUrl: megabytes(size) }));
    const messages = said.map((size) => ({ text: megabytes(size) }));
    const found = findRoomProblem({ input: '', attachments }, messages);
    // Only the start of the message is compared. For a null problem the slice has no end, so an
    // unexpected message fails in full.
    expect(found?.slice(0, problem?.length) ?? null).toBe(problem);
  },
);

it('keeps the words of an answer whose images no chat could hold', () => {
  const image = `![a](data:image/png;base64,${'A'.repeat(13 * 2 ** 20)})`;
  expect(fitAnswer(`Here:\n\n${image}`)).toBe('Here:\n\n[image too large to keep]');
  expect(fitAnswer(`Here: ${IMAGE}`)).toBe(`Here: ${IMAGE}`);
});
