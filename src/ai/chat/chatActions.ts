/*
 * Sends the composer's message, regenerates an answer into a new conversation, and rates answers,
 * with the shared chat store as the common state. A sent question moves from the composer into its
 * conversation, the answer streams into `pendingAnswer`, and when the stream ends it becomes an
 * ordinary message that is saved. The store's `activity` field acts as a lock: the exported
 * actions give up while it is set, and they test and set it with no await in between, so two
 * cannot run at once. Whoever sets it must also clear it.
 */
import { errorText } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import type { ModelChoice } from '../models/savedModel';
import { OPEN_AI_SETTINGS } from '../settings/openAiSettings';
import { buildChatHistory, type ChatMessage, type Feedback, joinMessages } from './chatRecords';
import {
  buildPrompt,
  type ChatModel,
  cleanTitle,
  readsImages,
  regeneratedTitle,
  resolveChatModel,
  titleModels,
  titlePrompt,
} from './chatRequests';
import { findRoomProblem, fitAnswer } from './chatRoom';
import { type SavingEnvironment, saveConversation, writeNewestMessages } from './chatSaving';
import {
  inSaveQueue,
  rateChatMessage,
  readChatMessages,
  renameChatSession,
  saveChatSession,
} from './chatSessionService';
import {
  addConversation,
  type Conversation,
  chatStore,
  findConversation,
  isDraftEmpty,
  isOtherChatAnswered,
  loadMessages,
  selectCurrent,
  updateConversation,
} from './chatStore';
import { findInlineImages, imageMarkdown, replaceInlineImages } from './inlineImages';
import { isMissingKey, type Prompt, type StreamOptions, streamAiResponse } from './streamAiResponse';

export interface ChatEnvironment extends SavingEnvironment {
  settings: ModelChoice;
}

/** How often a growing answer is rendered. */
const RENDER_INTERVAL_MS = 50;
const NOT_SENT = 'Failed to send message. Please try again.';
const UNCHANGED = 'Your original conversation is unchanged.';

/**
 * The text is present in every outcome, so a stopped or failed answer keeps what had arrived.
 */
type AnswerResult = { text: string } & ({ end: 'complete' | 'stopped' } | { end: 'failed'; error: unknown });

/**
 * Turns the stream's callbacks into one promise. A failure that the stream reports resolves it
 * with `end: 'failed'` instead of rejecting, so callers must look at `end`.
 */
function requestAnswer(
  { provider, model }: Pick<ChatModel, 'provider' | 'model'>,
  prompt: Prompt,
  options?: StreamOptions,
  onProgress?: (text: string) => void,
): { result: Promise<AnswerResult>; stop: () => void } {
  let text = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let renderedAt = 0;
  // The promise's executor runs at once and replaces this, so the caller gets the function that
  // aborts the stream.
  let stop = () => {};
  const render = () => {
    // Without this reset the `??=` below would never schedule a second render.
    timer = undefined;
    renderedAt = Date.now();
    onProgress?.(text);
  };
  // Trimmed and fitted only when the answer ends; `onProgress` gets the raw text.
  const spoken = () => fitAnswer(text.trim());
  const result = new Promise<AnswerResult>((resolve) => {
    const callbacks = {
      onMessage: (piece: string) => {
        text += piece;
        // The first piece renders without delay, as `renderedAt` is 0. A piece that comes 20 ms
        // after a render waits the other 30 ms, and pieces arriving meanwhile share that timer and
        // its render.
        timer ??= setTimeout(render, Math.max(0, renderedAt + RENDER_INTERVAL_MS - Date.now()));
      },
      onError: (error: unknown) => resolve({ end: 'failed', text: spoken(), error }),
      onComplete: () => resolve({ end: 'complete', text: spoken() }),
    };
    const stream = streamAiResponse(provider, prompt, model, callbacks, options);
    stop = () => {
      stream.abort();
      // Resolved here rather than left to the stream's callbacks. A promise settles once, so a
      // callback that comes later changes nothing.
      resolve({ end: 'stopped', text: spoken() });
    };
  });
  // A render still waiting would otherwise run after the end and put back a `pendingAnswer` that
  // the caller has cleared.
  return { result: result.finally(() => clearTimeout(timer)), stop };
}

function appendMessage(id: string, message: ChatMessage): void {
  updateConversation(id, ({ messages }) => ({ messages: [...messages, message], hasUnsavedMessages: true }));
}

/** Empty when no model gave a title. */
async function generateChatTitle(messages: readonly ChatMessage[], target: ChatModel): Promise<string> {
  const prompt = titlePrompt(messages);
  if (!prompt) return '';
  // The models are tried in order, and the next one is asked only when the one before failed.
  for (const model of titleModels(target)) {
    const answer = await requestAnswer({ ...target, model }, prompt).result;
    if (answer.end !== 'failed') return cleanTitle(answer.text);
    logger.error('[AIChat] Error generating title:', answer.error);
  }
  return '';
}

async function nameConversation(id: string, target: ChatModel): Promise<void> {
  const messages = findConversation(id)?.messages;
  const title = messages && (await generateChatTitle(messages, target));
  // The conversation is looked up again because its title may have changed during the wait. An
  // empty title leaves the present name alone.
  if (!title || findConversation(id)?.title === title) return;
  updateConversation(id, () => ({ title }));
  // Queued with the chat's other saves. A failure is only logged, and the new title stays in the
  // store.
  await inSaveQueue(id, () => renameChatSession(id, title)).catch((error: unknown) =>
    logger.error('[AIChat] Error saving chat title:', error),
  );
}

/** What helps against a failure, in its notice. */
const offerFor = (error: unknown) => (isMissingKey(error) ? OPEN_AI_SETTINGS : undefined);

/**
 * A failure is written into the message itself: "Paris is" with the error "Timeout" becomes "Paris
 * is", a blank line, then "Error: Timeout". `spokenText` relies on this form to keep the failure
 * out of the history, so the two must change together.
 */
function answerText(result: AnswerResult): string {
  if (result.end !== 'failed') return result.text || '[No response received from model]';
  // What arrived before the failure may be long and worth keeping.
  return `${result.text}\n\nError: ${errorText(result.error, 'Unknown error')}`.trim();
}

/** The model must know what was said in other windows, even if this one has not heard of it yet. */
async function readHistory({ session_id, isStored, messages, updated_at }: Conversation, questionId: string) {
  try {
    const stored = isStored ? await readChatMessages(session_id, updated_at) : null;
    // The question may be stored by now, and it travels as the prompt.
    const earlier = stored?.messages.filter(({ id }) => id !== questionId);
    // Stored messages and this window's own are joined by id, so none is sent twice.
    if (earlier) return buildChatHistory(joinMessages(earlier, messages));
  } catch (error) {
    logger.warn('[AIChat] The messages of other windows could not be read:', error);
  }
  // Reached when the chat is not stored, nothing came back or reading failed: this window's
  // messages alone must do.
  return buildChatHistory(messages);
}

/** Moves the composer's message into the conversation, and asks for its answer. */
function startAnswer(target: ChatModel, images: readonly string[]) {
  const state = chatStore.getState();
  const { input, attachments } = state;
  const current = selectCurrent(state);
  const id = current?.session_id ?? generateUuid();
  const isImageGeneration = target.kind === 'image';
  const selectedMindraIds = isImageGeneration ? [] : [...state.selectedMindraIds];
  const imageLines = attachments.map(({ name, dataUrl }) => imageMarkdown(name, dataUrl)).join('\n');
  // The images become part of the message's Markdown. An empty part is dropped, so images without
  // text start with no blank lines.
  const text = [input, imageLines].filter(Boolean).join('\n\n');
  const question = { id: generateUuid(), text, sender: 'user', selectedMindraIds };

  // The streaming answer and the final message share this id.
  const answerId = generateUuid();
  const pending = (text: string) => {
    const loadingImage = isImageGeneration && !text.includes('](data:image');
    return { sessionId: id, message: { id: answerId, sender: 'ai', text, loadingImage } };
  };
  // The history is passed as a promise and not awaited, which keeps this function synchronous
  // between the caller's check of `activity` and the moment it is set. `current` was read before
  // the question is appended, so its messages do not contain it.
  const options = { isImageGeneration, selectedMindraIds, messages: current && readHistory(current, question.id) };
  const request = requestAnswer(target, buildPrompt(input, images), options, (text) =>
    chatStore.setState({ pendingAnswer: pending(text) }),
  );

  // Changed last, so that a failure above leaves the message in the composer.
  // Until a model names it, the question's first words tell it from other chats.
  if (!current) addConversation(id, cleanTitle(input) || 'New Chat', []);
  appendMessage(id, question);
  const activity = { kind: 'sending', stop: request.stop } as const;
  const composer = { input: '', attachments: [] };
  // One update empties the composer, takes the lock and shows an empty answer. Renders run from
  // timers, so none can come before it.
  chatStore.setState({ ...composer, currentId: id, questionId: question.id, activity, pendingAnswer: pending('') });
  return { id, answerId, request };
}

/** Sends what the composer holds. A refused message stays in the composer. Resolves to the answer, if one came. */
export async function sendChatMessage(environment: ChatEnvironment): Promise<ChatMessage | null> {
  const { notify, settings } = environment;
  const shown = selectCurrent(chatStore.getState());
  if (shown?.lacksMessages) {
    // The model needs the conversation so far.
    const isLoaded = await loadMessages(shown.session_id);
    if (!isLoaded) notify({ message: NOT_SENT });
    // The user may have opened another chat during the load, and the composer's text must not be
    // sent there.
    if (!isLoaded || chatStore.getState().currentId !== shown.session_id) return null;
  }
  // Read afresh, since the load above may have taken time.
  const state = chatStore.getState();
  const { attachments, activity } = state;
  if (isDraftEmpty(state)) return null;
  if (isOtherChatAnswered(state)) notify({ type: 'info', message: 'Another chat is still being answered.' });
  if (activity) return null;
  const problem = findRoomProblem(state, selectCurrent(state)?.messages);
  if (problem) {
    notify({ title: 'Message not sent', message: problem });
    return null;
  }
  const target = resolveChatModel(settings);
  if (!target) {
    logger.error(`[AIChat] No provider found for model: ${settings.defaultModel}`);
    const message = 'Check the selected model, provider credentials, and attachments, then try again.';
    notify({ title: 'Message not sent', message });
    return null;
  }
  if (target.kind === 'video') {
    notify({ message: 'Video generation is currently unavailable. Choose a text or image model.' });
    return null;
  }
  // The model gets all the images or none. With two attachments and a model that cannot read them,
  // 0 is less than 2 and the warning appears.
  const images = readsImages(target.model) ? attachments.map(({ dataUrl }) => dataUrl) : [];
  if (images.length < attachments.length) {
    notify({ type: 'warning', message: 'Attached images are kept in the chat, but not sent to this model.' });
  }

  let started: ReturnType<typeof startAnswer>;
  try {
    started = startAnswer(target, images);
  } catch (error) {
    logger.error('[AIChat] Error starting message stream:', error);
    notify({ message: NOT_SENT });
    return null;
  }
  const { id, answerId, request } = started;
  // The answer may take minutes, or never come.
  void saveConversation(environment, id);
  const result = await request.result;
  const answer = { id: answerId, sender: 'ai', text: answerText(result) };
  appendMessage(id, answer);
  // Cleared after the answer is appended, so it is never missing from the store. The lock ends
  // before the save below, so the next message need not wait for storage.
  chatStore.setState({ activity: null, pendingAnswer: null });
  if (result.end === 'failed') {
    notify({ message: errorText(result.error, 'Unknown error'), action: offerFor(result.error) });
  }
  // Saved before it is named: a slow title must not put the conversation at risk.
  const isAnswered = result.end !== 'failed';
  await saveConversation(environment, id, () => isAnswered && void nameConversation(id, target));
  // A stopped answer stays in the chat, but the caller gets null for it, as for a failed one.
  return result.end === 'complete' ? answer : null;
}

/** Answers a prompt again into a new conversation. Resolves to that conversation's id when the user should see it. */
export async function regenerateAnswer(
  { userId, settings, notify }: ChatEnvironment,
  index: number,
): Promise<string | null> {
  const original = selectCurrent(chatStore.getState());
  if (chatStore.getState().activity || !original?.isStored || original.messages[index]?.sender !== 'ai') return null;
  const fail = (message: string, action?: typeof OPEN_AI_SETTINGS) => {
    notify({ message, action });
    return null;
  };
  // For user, ai, user, ai and index 3 this gives 2, so the first two messages become the history.
  // Without an earlier user message it is -1, and the lookup below finds nothing.
  const promptIndex = original.messages.slice(0, index).findLastIndex(({ sender }) => sender === 'user');
  const asked = original.messages[promptIndex];
  if (!asked) return fail('The original prompt could not be found.');
  const target = resolveChatModel(settings);
  if (!target || target.kind === 'video') return fail('Choose a text or image model before regenerating an answer.');

  const earlier = original.messages.slice(0, promptIndex);
  const images = findInlineImages(asked.text);
  // Inline images leave the text and travel separately, so they are not sent twice.
  const prompt = buildPrompt(images.length > 0 ? replaceInlineImages(asked.text, '') : asked.text, images);
  const request = requestAnswer(target, prompt, {
    isImageGeneration: target.kind === 'image',
    messages: buildChatHistory(earlier),
    selectedMindraIds: asked.selectedMindraIds ?? [],
  });
  chatStore.setState({ activity: { kind: 'regenerating', stop: request.stop } });
  try {
    const result = await request.result;
    if (result.end === 'failed') {
      return fail(errorText(result.error, `Could not regenerate the answer. ${UNCHANGED}`), offerFor(result.error));
    }
    if (result.end === 'stopped') return null;
    if (!result.text) return fail(`No replacement answer was returned. ${UNCHANGED}`);
    const id = generateUuid();
    const title = regeneratedTitle(original.title);
    const messages = [...earlier, asked, { id: generateUuid(), sender: 'ai', text: result.text }];
    // Saved before it is added to the store, so a failed save leaves no new conversation there.
    const saved = await saveChatSession(userId, id, title, messages);
    addConversation(id, title, messages, saved?.updated_at);
    notify({ type: 'success', message: 'Regenerated answer saved in a separate conversation.' });
    // Null when the user has moved to another chat meanwhile, so the new one does not pull them
    // away.
    return chatStore.getState().currentId === original.session_id ? id : null;
  } catch (error) {
    return fail(errorText(error, `Could not save the regenerated answer. ${UNCHANGED}`));
  } finally {
    // Runs on each return above too, so the lock is released however the attempt ends.
    chatStore.setState({ activity: null });
  }
}

/** Choosing the rating that an answer already has clears it. */
export async function rateAnswer(environment: ChatEnvironment, messageId: string, rating: Feedback) {
  const conversation = selectCurrent(chatStore.getState());
  const rated = conversation?.messages.find(({ id }) => id === messageId);
  if (chatStore.getState().activity || !conversation?.isStored || rated?.sender !== 'ai') return;
  const id = conversation.session_id;
  chatStore.setState({ activity: { kind: 'rating' } });
  try {
    await inSaveQueue(id, async () => {
      // The rating is applied to the stored chat, so messages not yet written go first, within the
      // same turn of the queue.
      await writeNewestMessages(environment, id);
      // Choosing "like" on a liked answer sends null; on a disliked one it sends "like".
      const stored = await rateChatMessage(id, messageId, rated.feedback === rating ? null : rating);
      const feedback = stored.messages.find((message) => message.id === messageId)?.feedback ?? null;
      // Only this message's feedback is taken from storage. The other messages stay as the store
      // has them, including any added during the wait.
      updateConversation(id, ({ messages }) => ({
        messages: messages.map((message) => (message.id === messageId ? { ...message, feedback } : message)),
        updated_at: stored.updated_at,
      }));
    });
  } catch (error) {
    environment.notify({ message: errorText(error, 'Could not save the rating. Try again.') });
  } finally {
    chatStore.setState({ activity: null });
  }
}
