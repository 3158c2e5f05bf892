import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { logger } from '../../shared/logger';
import type { ChatAttachment } from './attachments';
import { type ChatMessage, type ChatSession, joinMessages, withLast } from './chatRecords';
import {
  CHAT_PAGE_SIZE,
  followChatSessions,
  inSaveQueue,
  isDeletedHere,
  listChatSessions,
  onChatSessionDeleted,
  readChatMessages,
} from './chatSessionService';

export interface Conversation extends ChatSession {
  /** The server has a row for it. A new chat gets one with its first question. */
  isStored: boolean;
  /** It holds messages that the server lacks. */
  hasUnsavedMessages: boolean;
}

/** The answer that is arriving. It joins its conversation when it ends, so that no save stores half of it. */
export interface PendingAnswer {
  sessionId: string;
  message: ChatMessage;
}

export type Activity = { kind: 'sending' | 'regenerating'; stop: () => void } | { kind: 'rating' };

/** A message that is being written. */
type Draft = Pick<ChatState, 'input' | 'attachments'>;

interface ChatState {
  conversations: readonly Conversation[];
  list: 'loading' | 'failed' | 'partial' | 'complete';
  currentId: string | null;
  /** The user asked for a new chat, so the main session does not open by itself. */
  isNewChat: boolean;
  input: string;
  /** While the microphone is on: the words that are being recognized. */
  heard: string | null;
  attachments: readonly ChatAttachment[];
  /** What was begun in chats that are not shown, by their ids. */
  drafts: Record<string, Draft>;
  selectedMindraIds: string[];
  /** Sending, regenerating and rating exclude each other. */
  activity: Activity | null;
  pendingAnswer: PendingAnswer | null;
  /** The last question asked in this window. The screen scrolls to it, but not to what another window adds. */
  questionId: string | null;
}

const EMPTY: ChatState = {
  conversations: [],
  list: 'loading',
  currentId: null,
  isNewChat: false,
  input: '',
  heard: null,
  attachments: [],
  drafts: {},
  selectedMindraIds: [],
  activity: null,
  pendingAnswer: null,
  questionId: null,
};

/** It outlives the chat page: an answer goes on and is saved while the user looks at something else. */
export const chatStore = createStore<ChatState>(() => EMPTY);

// An answer is stored when it is complete: until then only this window has it.
chatStore.subscribe(({ conversations, pendingAnswer, drafts }) => {
  const hasUnsaved = conversations.some(({ hasUnsavedMessages }) => hasUnsavedMessages);
  setLeaveGuard(chatStore, hasUnsaved || pendingAnswer !== null || Object.keys(drafts).length > 0);
});

export const isDraftEmpty = ({ input, attachments }: Draft): boolean => !input.trim() && attachments.length === 0;

const NEW_CHAT = 'new';

/** Shows another chat, or a new one. What was being written stays with its chat. */
function showChat(id: string | null, change: Partial<ChatState>): void {
  chatStore.setState((state) => {
    const { currentId, input, attachments } = state;
    if (id === currentId) return change;
    const { [id ?? NEW_CHAT]: draft, ...drafts } = state.drafts;
    if (!isDraftEmpty(state)) drafts[currentId ?? NEW_CHAT] = { input, attachments };
    return { ...change, currentId: id, drafts, input: '', attachments: [], ...draft };
  });
}

/** Adds words to the message that is being written in a chat, whether that is shown or not. */
export function addToMessage(id: string | null, words: string): void {
  const addTo = (text = '') => `${text.trimEnd()} ${words}`.trimStart();
  chatStore.setState(({ currentId, input, drafts }) => {
    if (id === currentId) return { input: addTo(input) };
    const key = id ?? NEW_CHAT;
    return { drafts: { ...drafts, [key]: { attachments: [], ...drafts[key], input: addTo(drafts[key]?.input) } } };
  });
}

export const useChat = <Value>(select: (state: ChatState) => Value): Value => useStore(chatStore, select);

export const selectCurrent = ({ conversations, currentId }: ChatState): Conversation | undefined =>
  conversations.find(({ session_id }) => session_id === currentId);

/** Whether the answer that is arriving belongs to a chat that is not shown. */
export const isOtherChatAnswered = ({ pendingAnswer, currentId }: ChatState): boolean =>
  pendingAnswer !== null && pendingAnswer.sessionId !== currentId;

export const findConversation = (id: string | null): Conversation | undefined =>
  chatStore.getState().conversations.find(({ session_id }) => session_id === id);

/** Does nothing for a conversation that is gone, so late replies need no check of their own. */
export function updateConversation(id: string, change: (conversation: Conversation) => Partial<Conversation>): void {
  chatStore.setState(({ conversations }) => ({
    conversations: conversations.map((entry) => (entry.session_id === id ? { ...entry, ...change(entry) } : entry)),
  }));
}

/** `storedAt` is the `updated_at` of a chat that the server has already. */
export function addConversation(id: string, title: string, messages: ChatMessage[], storedAt?: string): void {
  const isStored = storedAt !== undefined;
  const times = { created_at: new Date().toISOString(), updated_at: storedAt };
  const added = { session_id: id, title, messages, ...times, isStored, hasUnsavedMessages: !isStored };
  chatStore.setState(({ conversations }) => ({
    // The server may have told of it already.
    conversations: [added, ...conversations.filter(({ session_id }) => session_id !== id)],
  }));
}

const isSameVersion = (one: ChatSession, other: ChatSession) =>
  Date.parse(one.updated_at ?? '') === Date.parse(other.updated_at ?? '');

/** Whose chats the store holds. */
let ownerId: string | null = null;
/** What users had not sent or stored when their session ended. Each finds only their own again. */
const unsentWork = new Map<string, Partial<ChatState>>();

const INTERRUPTED = 'Error: The answer was interrupted. Please ask again.';

function keepUnsentWork(): void {
  const { pendingAnswer } = chatStore.getState();
  if (pendingAnswer) {
    const { id, sender, text } = pendingAnswer.message;
    const answer = { id, sender, text: `${text}\n\n${INTERRUPTED}`.trim() };
    updateConversation(pendingAnswer.sessionId, ({ messages }) => ({
      messages: [...messages, answer],
      hasUnsavedMessages: true,
    }));
  }
  const state = chatStore.getState();
  const conversations = state.conversations.filter(({ hasUnsavedMessages }) => hasUnsavedMessages);
  if (!conversations.some(({ session_id }) => session_id === state.currentId)) showChat(null, {});
  const { input, attachments, drafts, selectedMindraIds, currentId } = chatStore.getState();
  if (ownerId && (!isDraftEmpty({ input, attachments }) || Object.keys(drafts).length > 0 || conversations.length > 0))
    unsentWork.set(ownerId, { input, attachments, drafts, selectedMindraIds, conversations, currentId });
  ownerId = null;
}

function restoreUnsentWork(userId: string): void {
  if (ownerId === userId) return;
  ownerId = userId;
  const unsent = unsentWork.get(userId);
  unsentWork.delete(userId);
  if (!unsent) return;
  chatStore.setState(unsent);
  if (chatStore.getState().isNewChat) showChat(null, {});
}

let latestLoad = 0;

export async function loadConversations(userId: string): Promise<void> {
  restoreUnsentWork(userId);
  const thisLoad = ++latestLoad;
  const before = new Map(chatStore.getState().conversations.map((entry) => [entry.session_id, entry]));
  try {
    const sessions = await listChatSessions(userId, { messages: 'small' });
    if (thisLoad !== latestLoad) return;
    // The reply may be older than what changed here while it was on its way.
    const newer = chatStore
      .getState()
      .conversations.filter((entry) => entry.hasUnsavedMessages || before.get(entry.session_id) !== entry);
    const loaded = sessions
      .filter(({ session_id }) => !newer.some((entry) => entry.session_id === session_id))
      .map((session) => {
        const held = before.get(session.session_id);
        // A large chat that is open need not load its messages again.
        const { messages, lacksMessages } = held && isSameVersion(held, session) ? held : session;
        return { ...session, messages, lacksMessages, isStored: true, hasUnsavedMessages: false };
      });
    const list = sessions.length < CHAT_PAGE_SIZE ? 'complete' : 'partial';
    chatStore.setState({ conversations: [...newer, ...loaded], list });
  } catch (error) {
    logger.error('[AIChat] Error loading chat sessions:', error);
    if (thisLoad === latestLoad) chatStore.setState({ list: 'failed' });
  }
}

export function openConversation(id: string): void {
  const conversation = findConversation(id);
  if (!conversation) return;
  const selectedMindraIds = conversation.messages.findLast(({ sender }) => sender === 'user')?.selectedMindraIds ?? [];
  showChat(id, { isNewChat: false, selectedMindraIds });
}

/** Other windows may go on talking, but the question that is being answered stays above its answer. */
function joinStoredMessages(id: string, stored: ChatMessage[], own: readonly ChatMessage[]): ChatMessage[] {
  const { pendingAnswer, questionId } = chatStore.getState();
  const messages = joinMessages(stored, own);
  const question = pendingAnswer?.sessionId === id && messages.find((message) => message.id === questionId);
  return question ? withLast(messages, question) : messages;
}

/**
 * Loads the messages of a stored chat when the list came without them or another window has changed them since. Resolves
 * to whether the chat has them now.
 */
export function loadMessages(id: string): Promise<boolean> {
  return inSaveQueue(id, async () => {
    const held = findConversation(id);
    if (!held?.isStored) return true;
    try {
      const stored = await readChatMessages(id, held.lacksMessages ? undefined : held.updated_at);
      updateConversation(id, ({ messages }) => ({
        ...(stored && { messages: joinStoredMessages(id, stored.messages, messages), updated_at: stored.updated_at }),
        lacksMessages: false,
      }));
      // Its Mindras are known only now.
      if (held.lacksMessages && chatStore.getState().currentId === id) openConversation(id);
      return true;
    } catch (error) {
      logger.error('[AIChat] Error loading chat messages:', error);
      return false;
    }
  });
}

function takeChange(chat: ChatSession): void {
  const { session_id: id, title } = chat;
  const held = findConversation(id);
  if (!held) {
    const added = { ...chat, isStored: true, hasUnsavedMessages: false };
    chatStore.setState(({ conversations, isNewChat }) => ({
      conversations: [added, ...conversations],
      // The first chat of all must not open over a message that is being typed here.
      isNewChat: isNewChat || conversations.length === 0,
    }));
  } else if (held.isStored) {
    if (held.title !== title) updateConversation(id, () => ({ title }));
    if (isSameVersion(held, chat)) return;
    if (chatStore.getState().currentId === id) void loadMessages(id);
    else if (!held.hasUnsavedMessages) updateConversation(id, () => ({ messages: [], lacksMessages: true }));
  }
}

/** Follows what other windows do with the chats, and tells of those that they delete. Gives the function that ends it. */
export const followOtherWindows = (userId: string, onDeleted: (id: string) => void): (() => void) =>
  followChatSessions(
    userId,
    (chat, isDeleted) => {
      if (!isDeleted) takeChange(chat);
      else if (!isDeletedHere(chat.session_id)) onDeleted(chat.session_id);
    },
    () => void loadConversations(userId),
  );

export const startNewChat = (): void => showChat(null, { isNewChat: true, selectedMindraIds: [] });

/** The next visit waits for fresh copies. A chat stays on screen that has no row yet, or that is being answered. */
export function leaveChatPage(): void {
  latestLoad += 1;
  const state = chatStore.getState();
  const isAnswered = state.pendingAnswer?.sessionId === state.currentId;
  const currentId = isAnswered || !selectCurrent(state)?.isStored ? state.currentId : null;
  showChat(currentId, { list: 'loading', isNewChat: false });
}

function stopAnswer(): void {
  const { activity } = chatStore.getState();
  if (activity && 'stop' in activity) activity.stop();
}

onChatSessionDeleted((id) => {
  const { conversations, currentId, pendingAnswer } = chatStore.getState();
  chatStore.setState({ conversations: conversations.filter(({ session_id }) => session_id !== id) });
  if (currentId === id) {
    // What is being written to it can go on in the new chat.
    chatStore.setState({ currentId: null });
    startNewChat();
  }
  if (pendingAnswer?.sessionId === id) stopAnswer();
});

registerAccountCache(() => {
  latestLoad += 1;
  keepUnsentWork();
  stopAnswer();
  chatStore.setState(EMPTY, true);
});
