import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountDraft } from '../../data/autosave/accountDrafts';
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
chatStore.subscribe(({ conversations, pendingAnswer }) => {
  const hasUnsaved = conversations.some(({ hasUnsavedMessages }) => hasUnsavedMessages);
  setLeaveGuard(chatStore, hasUnsaved || pendingAnswer !== null);
});

export const isDraftEmpty = ({ input, attachments }: Draft): boolean => !input.trim() && attachments.length === 0;

const NEW_CHAT = 'new';

/** What was begun in every chat. */
const draftsOf = ({ currentId, input, attachments, drafts }: ChatState): ChatState['drafts'] =>
  isDraftEmpty({ input, attachments }) ? drafts : { ...drafts, [currentId ?? NEW_CHAT]: { input, attachments } };

/** Shows another chat, or a new one. What was being written stays with its chat. */
function showChat(id: string | null, change: Partial<ChatState>): void {
  chatStore.setState((state) => {
    if (id === state.currentId) return change;
    const { [id ?? NEW_CHAT]: draft, ...drafts } = draftsOf(state);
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

let latestLoad = 0;

export async function loadConversations(userId: string): Promise<void> {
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

const INTERRUPTED = 'Error: The answer was interrupted. Please ask again.';

/** What somebody has not sent, and what the server does not have yet. An answer that is arriving ends here. */
function findUnsentWork(): Partial<ChatState> {
  const state = chatStore.getState();
  const { pendingAnswer, input, attachments, drafts, selectedMindraIds, currentId } = state;
  const conversations = state.conversations.flatMap((conversation) => {
    if (conversation.session_id !== pendingAnswer?.sessionId)
      return conversation.hasUnsavedMessages ? conversation : [];
    const { id, sender, text } = pendingAnswer.message;
    const answer = { id, sender, text: `${text}\n\n${INTERRUPTED}`.trim() };
    return { ...conversation, messages: [...conversation.messages, answer], hasUnsavedMessages: true };
  });
  const kept = { conversations, selectedMindraIds };
  if (conversations.some(({ session_id }) => session_id === currentId))
    return { ...kept, input, attachments, drafts, currentId };
  const { [NEW_CHAT]: begun, ...others } = draftsOf(state);
  return { ...kept, drafts: others, ...begun };
}

/** The storage of a tab holds 5 MB. With more images than that, the words are kept alone. */
const MAX_IMAGES_LENGTH = 3_000_000;

function packDrafts(drafts: ChatState['drafts']): [string, Draft][] {
  const entries = Object.entries(drafts);
  const images = entries.flatMap(([, { attachments }]) => attachments);
  if (images.reduce((length, { dataUrl }) => length + dataUrl.length, 0) <= MAX_IMAGES_LENGTH) return entries;
  return entries.map(([id, { input }]) => [id, { input, attachments: [] }]);
}

const noteDrafts = registerAccountDraft<Partial<ChatState>, [string, Draft]>('messages', {
  read: findUnsentWork,
  show(unsent) {
    latestLoad += 1;
    stopAnswer();
    chatStore.setState({ ...EMPTY, ...unsent }, true);
  },
  pack: (unsent) => packDrafts(draftsOf({ ...EMPTY, ...unsent })),
  unpack(entries) {
    const { [NEW_CHAT]: begun, ...drafts } = Object.fromEntries(entries);
    return { drafts, ...begun };
  },
});

chatStore.subscribe(({ input, attachments, drafts }, before) => {
  if (input !== before.input || attachments !== before.attachments || drafts !== before.drafts) noteDrafts();
});
