// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { apiFetch } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { signInAs } from '../../core/testing/signInAs';
import { isUnreachable } from '../../data/autosave/reconnect';
import { logger } from '../../shared/logger';
import { type ChatEnvironment, rateAnswer, regenerateAnswer, sendChatMessage } from './chatActions';
import { followDeletion } from './chatSaving';
import * as service from './chatSessionService';
import {
  addConversation,
  chatStore,
  findConversation,
  loadConversations,
  openConversation,
  startNewChat,
} from './chatStore';
import { streamAiResponse } from './streamAiResponse';

// Replaced entirely: `apiFetch` returns undefined until a test or `beforeEach` gives it an answer.
vi.mock('../../core/backend/apiRequest');
// With `spy` the real functions run until a test replaces them. `deleteChatSession` runs its own
// code below, while reading, renaming and saving are replaced in `beforeEach`.
vi.mock('./chatSessionService', { spy: true });
vi.mock('../../shared/logger');

/**
 * One server-sent event: a `data:` line closed by a blank line.
 */
const frame = (payload: unknown) => `data: ${JSON.stringify(payload)}\n\n`;

describe('the answer stream', () => {
  // Sends one byte per chunk, so that characters and frame ends are split between chunks. The
  // globe emoji takes four bytes, and a reader that decoded each chunk by itself would garble it.
  const byteByByte = (text: string) =>
    new Response(
      new ReadableStream({
        start(controller) {
          for (const byte of new TextEncoder().encode(text)) controller.enqueue(Uint8Array.of(byte));
          controller.close();
        },
      }),
    );

  // Each row holds a name, the reply and the exact sequence of callbacks. `done` appears once even
  // though `[DONE]` is followed by the end of the stream, and it is absent after an error. The
  // frame `{"text":"cut"}` has no blank line after it and is dropped.
  it.each([
    [
      'both text keys and one end',
      byteByByte(`${frame({ text: 'Hé🌍' })}${frame({ content: 'lo' })}data: [DONE]\n\n`),
      ['Hé🌍', 'lo', 'done'],
    ],
    [
      'plain text, and no unfinished frame',
      byteByByte('event: a\n  data: plain words\n\ndata: {"text":"cut"}'),
      ['plain words', 'done'],
    ],
    ['nothing from other frames', byteByByte(`${frame({ message: 'note' })}data: a\r\n\r\n`), ['done']],
    [
      'an error frame, and nothing after it',
      byteByByte(frame({ error: 'quota', status: 429 }) + frame({ text: 'x' })),
      ['StreamError: quota'],
    ],
    ['a refusal', new Response('{"error":{"message":"No"}}', { status: 500 }), ['StreamError: No']],
    ['an empty refusal', new Response('', { status: 502 }), ['StreamError: HTTP error 502']],
  ])('reports %s', async (_name, reply, expected) => {
    vi.mocked(apiFetch).mockResolvedValue(reply);
    const seen: string[] = [];
    streamAiResponse('openai', 'Hi', 'gpt-4o', {
      onMessage: (piece) => seen.push(piece),
      onError: (error) => seen.push(String(error)),
      onComplete: () => seen.push('done'),
    });
    // The call above is not awaited, so the comparison is repeated until it holds. It covers the
    // whole list, so a surplus piece that comes before the match fails it too.
    await vi.waitFor(() => expect(seen).toEqual(expected));
  });

  // Ten minutes of comment lines must not end the wait, but silence must. After the text, 60
  // seconds without a word are still accepted and 120 are reported as a lost connection, so the
  // limit lies between the two.
  it('waits for a model that thinks for long, but not for a connection that died without a word', async () => {
    vi.useFakeTimers();
    const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
    const writer = writable.getWriter();
    const write = (text: string) => void writer.write(new TextEncoder().encode(text));
    vi.mocked(apiFetch).mockImplementation(async (_path, { signal } = {}) => {
      // A real `fetch` breaks off the body when its signal aborts. The mocked one has to pass that
      // on by hand, or the pending read would not end.
      signal?.addEventListener('abort', () => void writer.abort(signal.reason));
      return new Response(readable);
    });
    const seen: string[] = [];
    streamAiResponse('openai', 'Hi', 'gpt-4o', {
      onMessage: (piece) => seen.push(piece),
      onError: (error) => seen.push(String(error)),
    });
    // Steps of 0.25 up to 10 make 40 rounds of 15 seconds, 600 seconds in all. A line that begins
    // with a colon is a comment in server-sent events: it shows life and carries no text.
    for (let minute = 0; minute < 10; minute += 0.25) {
      await vi.advanceTimersByTimeAsync(15_000);
      write(': waiting\n\n');
    }
    write(frame({ text: 'Well' }));
    await vi.advanceTimersByTimeAsync(60_000);
    expect(seen).toEqual(['Well']);
    await vi.advanceTimersByTimeAsync(60_000);
    // Comes before the last check, so that a failure there does not leave fake timers to the tests
    // that follow.
    vi.useRealTimers();
    expect(seen).toEqual(['Well', expect.stringContaining('The connection was lost')]);
  });

  // Both codes must reach `onError`; they differ only in whether the failure is also logged.
  it.each([
    ['missing_credential', 0],
    ['connection', 1],
  ])('logs a failure with the code %s %i times', async (code, times) => {
    vi.mocked(logger.error).mockClear();
    vi.mocked(apiFetch).mockResolvedValue(new Response(frame({ error: 'No answer', status: 400, code })));
    // `resolve` itself serves as `onError`, so the promise settles with the reported error. If
    // none came, the test would time out.
    await new Promise((onError) => streamAiResponse('openai', 'Hi', 'gpt-4o', { onError }));
    expect(logger.error).toHaveBeenCalledTimes(times);
  });
});

describe('a conversation', () => {
  const notify = vi.fn();
  const environment: ChatEnvironment = {
    userId: 'me',
    settings: { selectedLLM: 'groq', defaultModel: 'llama' },
    notify,
  };
  /** The frame that answers a prompt; titles fail unless a test says otherwise. */
  let answerTo: (prompt: string) => object | Promise<object>;
  /** What the server holds: the texts of each chat. */
  let stored: Map<string, string[]>;
  /** Deleted by another window. */
  let deletedIds: Set<string>;
  // Runs at the start of each mocked save. Tests replace it to hold a save back or to make it
  // fail.
  let beforeSave: () => Promise<void>;

  // Undefined when the store has no such chat, which tells a removed chat from an empty one.
  const texts = (id: string | null) => findConversation(id)?.messages.map(({ text }) => text);
  // The text travels through the store, as it does from the composer. The promise is returned, so
  // a test can act while the answer is still under way.
  const send = (input: string, settings = environment.settings) => {
    chatStore.setState({ input });
    return sendChatMessage({ ...environment, settings });
  };
  // Looks through the arguments of all calls so far. Calling `action.onClick` on the result is
  // like pressing the button of that notice.
  const notice = (message: string) => notify.mock.calls.flat().find((shown) => shown.message === message);
  // A promise that the test settles by hand, to hold a save or an answer at a chosen point. The
  // executor runs at once, so `open` already has its real function when it is returned.
  function gate() {
    let open = () => {};
    const opened = new Promise<void>((resolve) => {
      open = resolve;
    });
    return { open, opened };
  }

  beforeEach(() => {
    signInAs();
    notify.mockClear();
    stored = new Map();
    deletedIds = new Set();
    beforeSave = async () => {};
    answerTo = (prompt) => ({ text: `re ${prompt}` });
    // A prompt with the words `concise title` is a request for a name and gets an error; any other
    // goes to `answerTo`. The answer is awaited, so a test can delay it with a gate.
    vi.mocked(apiFetch).mockImplementation(async (_path, options) => {
      const prompt: string = Object(options?.body).prompt;
      return new Response(frame(prompt.includes('concise title') ? { error: 'No title' } : await answerTo(prompt)));
    });
    vi.mocked(service.readChatMessages).mockResolvedValue(null);
    vi.mocked(service.renameChatSession).mockResolvedValue();
    vi.mocked(service.saveChatSession).mockImplementation(async (_user, id, _title, messages, chat) => {
      await beforeSave();
      // Null reports that the chat is gone. Only a save that takes the chat for stored can learn
      // this; a first save creates its entry.
      if (chat?.isStored && deletedIds.has(id)) return null;
      stored.set(
        id,
        messages.map(({ text }) => text),
      );
      return { messages: [...messages] };
    });
    // This chat is only in the store and not in `stored`, so a size of 0 in a test means that
    // nothing has been saved.
    addConversation(
      'old',
      'Ideas',
      [
        { id: 'q', sender: 'user', text: 'q' },
        { id: 'a', sender: 'ai', text: 'a' },
      ],
      '2026-01-01T00:00:00.000Z',
    );
  });

  // The first save hangs while the second message is sent and answered. One entry with all four
  // texts shows that the second message joined the chat and did not create another.
  it('stores two quick messages of a new chat as one chat, though the first save is slow', async () => {
    const slowSave = gate();
    // Only the first save waits at the gate; later ones use the empty function.
    beforeSave = vi.fn(async () => {}).mockReturnValueOnce(slowSave.opened);
    const first = send('one');
    await vi.waitFor(() => expect(beforeSave).toHaveBeenCalled());
    const second = send('two');
    // Four texts mean that both exchanges are complete in the store before the first save is let
    // go.
    await vi.waitFor(() => expect(texts(chatStore.getState().currentId)).toHaveLength(4));
    slowSave.open();
    await Promise.all([first, second]);
    expect([...stored.values()]).toEqual([['one', 're one', 'two', 're two']]);
  });

  it('stores a failed exchange, and keeps the title when naming fails', async () => {
    openConversation('old');
    answerTo = () => ({ error: 'Quota' });
    await send('one');
    expect(notify.mock.calls).toEqual([[{ message: 'Quota' }]]);
    expect(stored.get('old')).toEqual(['q', 'a', 'one', 'Error: Quota']);

    const rated = {
      session_id: 'old',
      title: 'Ideas',
      messages: [{ id: 'a', sender: 'ai', text: 'a', feedback: 'like' as const }],
    };
    // Uses each text as the id, so the answer `a` keeps the id `a` that the ratings below refer
    // to.
    const listed = stored.get('old')?.map((text) => ({ id: text, sender: text === 'a' ? 'ai' : 'user', text })) ?? [];
    vi.mocked(service.listChatSessions).mockResolvedValue([{ ...rated, messages: listed }]);
    vi.mocked(service.rateChatMessage).mockResolvedValue(rated);
    await loadConversations('me');
    await rateAnswer(environment, 'a', 'like');
    await rateAnswer(environment, 'a', 'like');
    // The second `like` on an answer that is already liked takes the rating back, which is sent as
    // null.
    expect(vi.mocked(service.rateChatMessage).mock.calls.map(([, , feedback]) => feedback)).toEqual(['like', null]);

    // A frame without text or error ends the answer with nothing in it, and a fixed sentence is
    // stored in its place.
    answerTo = () => ({});
    await send('two');
    expect(stored.get('old')).toEqual(['q', 'a', 'one', 'Error: Quota', 'two', '[No response received from model]']);
    // Naming can go on after `send` has resolved. The pause lets its failure arrive before the
    // title is checked.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(findConversation('old')?.title).toBe('Ideas');
  });

  it('sends into a large chat only once its messages have loaded', async () => {
    const large = { session_id: 'large', title: 'Pictures', messages: [], lacksMessages: true };
    vi.mocked(service.listChatSessions).mockResolvedValue([large]);
    vi.mocked(service.readChatMessages)
      .mockRejectedValueOnce(new Error('Offline'))
      .mockResolvedValue({ messages: [{ id: 'q', sender: 'user', text: 'q', selectedMindraIds: ['m'] }] });
    await loadConversations('me');
    openConversation('large');
    await send('one');
    // The failed load leaves the text in the composer, saves nothing and shows a single notice.
    expect([chatStore.getState().input, stored.size, notify.mock.calls.length]).toEqual(['one', 0, 1]);

    // Two sends at once must give one exchange: the stored list holds `one` a single time.
    await Promise.all([send('one'), sendChatMessage(environment)]);
    expect(stored.get('large')).toEqual(['q', 'one', 're one']);
    // Found by its exact prompt, because the request for a title goes through the same function.
    // The loaded question must be in the history that is sent, and the Mindras named in it are
    // used again.
    const asked = vi.mocked(apiFetch).mock.calls.findLast(([, options]) => Object(options?.body).prompt === 'one');
    expect(asked?.[1]?.body).toMatchObject({ messages: [{ content: 'q' }], selectedMindraIds: ['m'] });
  });

  it('has the browser ask before the window closes, until the question is stored', async () => {
    // `dispatchEvent` returns false once a listener calls `preventDefault`, which is how a page
    // asks the browser to confirm closing. That works only for a cancelable event, and the `!`
    // turns the result into a plain yes.
    const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
    expect(asks()).toBe(false);
    const sending = send('one');
    // Nothing has been awaited yet, so the protection has to be in place as soon as `send` is
    // called.
    expect(asks()).toBe(true);
    await sending;
    expect(asks()).toBe(false);
  });

  it.each([
    ['when asked to', () => notice('Failed to save chat session').action.onClick()],
    ['when the connection returns', () => window.dispatchEvent(new Event('online'))],
  ])('repeats a failed save %s', async (_name, trigger) => {
    beforeSave = () => Promise.reject(new Error('Offline'));
    await send('one');
    // Saving works again from here, but no new message is sent, so only the trigger can bring the
    // chat to the server.
    beforeSave = async () => {};
    trigger();
    await vi.waitFor(() => expect([...stored.values()]).toEqual([['one', 're one']]));
  });

  it('knows a server that is still starting from one that refuses a save', async () => {
    // `beforeEach` has replaced the save, and this test needs the real one to see which error it
    // makes of a status.
    const { saveChatSession } = await vi.importActual<typeof service>('./chatSessionService');
    const failWith = async (status: number) => {
      const maybeSingle = async () => ({ data: null, error: { message: 'No' }, status });
      // Imitates the query chain down to `maybeSingle` for a single call, so the first database
      // request is the one that fails.
      vi.spyOn(BackendClient, 'from').mockReturnValueOnce(Object({ select: () => ({ eq: () => ({ maybeSingle }) }) }));
      // The `catch` turns the rejection into a value that `isUnreachable` can judge. 503 counts as
      // unreachable, 403 does not.
      return isUnreachable(await saveChatSession('me', 'new', 'Ideas', []).catch((error: unknown) => error));
    };
    expect([await failWith(503), await failWith(403)]).toEqual([true, false]);
  });

  it('stores a question before its answer comes', async () => {
    const answer = gate();
    answerTo = () => answer.opened.then(() => ({ text: 'yes' }));
    const sending = send('one');
    // The gate still holds the answer back, so the question alone must already be stored. Later
    // the same entry holds both texts, which shows that the second save replaced the first.
    await vi.waitFor(() => expect([...stored.values()]).toEqual([['one']]));
    answer.open();
    await sending;
    expect([...stored.values()]).toEqual([['one', 'yes']]);
  });

  it('deletes a new chat for good while its first question is being stored', async () => {
    const slowSave = gate();
    beforeSave = () => slowSave.opened;
    const sending = send('one');
    // Read right after the call, so the new chat has to get its id before `send` first waits.
    const id = chatStore.getState().currentId ?? '';
    const eq = async () => {
      stored.delete(id);
      return { error: null };
    };
    vi.spyOn(BackendClient, 'from').mockReturnValueOnce(Object({ delete: () => ({ eq }) }));
    const deletion = service.deleteChatSession(id);
    // Gives the deletion time to go ahead while the save still hangs. If it did not wait for that
    // save, it would find nothing to delete, and the save would then bring the chat back.
    await new Promise((resolve) => setTimeout(resolve));
    slowSave.open();
    await Promise.all([deletion, sending]);
    expect([stored.size, texts(id)]).toEqual([0, undefined]);
  });

  it('names a new chat after its question until a model does', async () => {
    answerTo = () => ({ error: 'No key' });
    await send('When is the best time to visit Rome?');
    // The third argument of a save is the title. With naming refused, it is still the one made
    // from the question, here its first four words.
    expect(vi.mocked(service.saveChatSession).mock.lastCall?.[2]).toBe('When is the best');
  });

  // In the first row the deletion is announced at once. In the second nothing is announced, and
  // the chat learns of it when the next save returns null.
  it.each([
    ['at once', (id: string) => followDeletion(environment, id)],
    ['only with the next save', () => {}],
  ])('leaves a chat deleted that another window deletes during an answer, heard of %s', async (_name, hear) => {
    const answer = gate();
    answerTo = () => answer.opened.then(() => ({ text: 'yes' }));
    const sending = send('one');
    // The question has to be stored first, or there would be no chat on the server for the other
    // window to delete.
    await vi.waitFor(() => expect(stored.size).toBe(1));
    const [id = ''] = stored.keys();
    chatStore.setState({ input: 'and then' });
    stored.delete(id);
    // Emptying `stored` alone would let the next save create the entry again; the remembered id
    // makes that save return null.
    deletedIds.add(id);
    hear(id);
    answer.open();
    await sending;
    // The late answer neither stores the chat again nor brings it back into the list, and the
    // begun text stays in the composer.
    expect([stored.size, texts(id), chatStore.getState().input]).toEqual([0, undefined, 'and then']);

    notice('This chat was deleted in another window.').action.onClick();
    // The notice's action stores the chat under another id, as the check below confirms. `{ 0:
    // 'one' }` compares the first text and leaves the rest open.
    await vi.waitFor(() => expect([...stored.values()]).toMatchObject([{ 0: 'one' }]));
    expect(stored.has(id)).toBe(false);
  });

  it.each([
    ['a video model', { selectedLLM: 'openai', defaultModel: 'sora-2' }],
    ['an unknown provider', { selectedLLM: '', defaultModel: 'my-model' }],
  ])('keeps the text and says why it was not sent to %s', async (_name, settings) => {
    await send('keep me', settings);
    // Nothing is lost from the composer, and the reason is given in exactly one notice.
    expect([chatStore.getState().input, notify.mock.calls.length]).toEqual(['keep me', 1]);
  });

  it('keeps the text and says why it waits while another chat is answered', async () => {
    const answer = gate();
    answerTo = () => answer.opened.then(() => ({ text: 'yes' }));
    const sending = send('one');
    // Only the view moves to the other chat; the answer to `one` is still held at the gate and
    // blocks the next message.
    openConversation('old');
    await send('keep me');
    expect([chatStore.getState().input, notify.mock.calls.length]).toEqual(['keep me', 1]);
    answer.open();
    // Lets the first exchange finish, so that none of it runs on into the next test.
    await sending;
  });

  it('keeps a begun message in its chat, also over a change of the account', async () => {
    vi.mocked(service.listChatSessions).mockResolvedValue([]);
    const input = () => chatStore.getState().input;
    // Adds the chat again at each call, because it is opened once before and once after the change
    // of account.
    const openOld = () => {
      addConversation('old', 'Old', [], '2025-01-01');
      openConversation('old');
    };
    signInAs('ann');
    startNewChat();
    chatStore.setState({ input: 'for a new chat' });
    openOld();
    expect(input()).toBe('');
    chatStore.setState({ input: 'for the old one' });
    // Leaves the account and comes back to it, after which both begun texts must still be found in
    // their chats.
    signInAs();
    signInAs('ann');
    expect(input()).toBe('for a new chat');
    openOld();
    expect(input()).toBe('for the old one');
    // A text that was sent must not return as the draft of the next new chat.
    startNewChat();
    await send('sent');
    startNewChat();
    expect(input()).toBe('');
  });

  it('saves nothing for the next account when the account changes during an answer', async () => {
    // This gate is never opened, so `sending` can settle only because the change of account ends
    // the wait.
    answerTo = () => gate().opened.then(() => ({}));
    const sending = send('one');
    signInAs();
    await sending;
    expect([stored.size, chatStore.getState().conversations]).toEqual([0, []]);
  });

  it('keeps a question and a begun message for their writer when the session ends, and shows them to nobody else', async () => {
    vi.mocked(service.listChatSessions).mockResolvedValue([]);
    const shown = () => {
      const { input, currentId } = chatStore.getState();
      return [input, texts(currentId)];
    };
    const interrupted = 'Error: The answer was interrupted. Please ask again.';
    signInAs('ann');
    // The session ends during the request and the error arrives afterwards, when the question's
    // writer is no longer signed in.
    answerTo = () => {
      signInAs();
      return { error: 'Please sign in again.' };
    };
    const sending = send('one');
    // Typed while the question is under way; `send` has already taken `one` out of the composer.
    chatStore.setState({ input: 'and then' });
    await sending;
    expect(shown()).toEqual(['', undefined]);
    signInAs('bob');
    await loadConversations('bob');
    expect(shown()).toEqual(['', undefined]);
    signInAs('ann');
    await loadConversations('ann');
    // For `ann` the question returns with a fixed error in place of its answer, together with the
    // text begun after it.
    expect(shown()).toEqual(['and then', ['one', interrupted]]);

    answerTo = () => ({ text: 'yes' });
    await send('two');
    // One entry with all four texts shows that the restored chat is continued and that the
    // interrupted question reaches the server with the next save.
    expect([...stored.values()]).toEqual([['one', interrupted, 'two', 'yes']]);
  });

  it('leaves everything as it was when a regenerated answer is blank', async () => {
    openConversation('old');
    // An answer of nothing but white space counts as blank.
    answerTo = () => ({ text: ' ' });
    // Index 1 is the answer `a`. Null reports that there is no new answer, and the old one stays
    // in place with nothing saved and no activity left behind.
    expect(await regenerateAnswer(environment, 1)).toBeNull();
    expect([stored.size, texts('old'), chatStore.getState().activity]).toEqual([0, ['q', 'a'], null]);
  });
});
