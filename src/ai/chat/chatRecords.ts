import { asRecord, nonEmptyText } from '../../shared/json';
import { replaceInlineImages } from './inlineImages';

export type Feedback = 'like' | 'dislike';

export interface ChatMessage {
  id: string;
  /** "user" or "ai". Other writers' values are kept, and left out of the history. */
  sender: string;
  /** Markdown. */
  text: string;
  selectedMindraIds?: string[];
  feedback?: Feedback | null;
  loadingImage?: boolean;
  loadingVideo?: boolean;
}

export interface ChatSession {
  session_id: string;
  title: string;
  messages: ChatMessage[];
  /** The list that it came from left its messages out. */
  lacksMessages?: boolean;
  created_at?: string;
  updated_at?: string;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function readMessage(stored: unknown, fallbackId: string): ChatMessage {
  const { selectedMindraIds, ...message } = asRecord(stored);
  const sender = String(message.sender ?? message.role ?? '')
    .trim()
    .toLowerCase();
  return {
    ...message,
    id: String(message.id || fallbackId),
    sender: sender === 'assistant' ? 'ai' : sender,
    text: textOf(message.text) ?? textOf(message.content) ?? '',
    ...(Array.isArray(selectedMindraIds) && { selectedMindraIds: selectedMindraIds.map(String) }),
  };
}

/** A stored session, whose messages may use older key names and lack ids. */
export function readChatSession(stored: unknown): ChatSession {
  const row = asRecord(stored);
  const id = nonEmptyText(row.session_id) ?? 'session';
  const messages = Array.isArray(row.messages) ? row.messages : [];
  return {
    session_id: id,
    title: textOf(row.title) ?? '',
    messages: messages.map((message, index) => readMessage(message, `${id}-${index}`)),
    lacksMessages: !row.messages,
    created_at: textOf(row.created_at),
    updated_at: textOf(row.updated_at),
  };
}

/** The messages with one of them moved to the end. */
export const withLast = (messages: readonly ChatMessage[], last: ChatMessage): ChatMessage[] => [
  ...messages.filter(({ id }) => id !== last.id),
  last,
];

/** A chat only grows: the stored messages, then those that only this window has. */
export function joinMessages(stored: readonly ChatMessage[], own: readonly ChatMessage[]): ChatMessage[] {
  const storedIds = new Set(stored.map(({ id }) => id));
  const firstNew = own.findIndex(({ id }) => !storedIds.has(id));
  const question = own[firstNew]?.sender === 'ai' ? own[firstNew - 1] : undefined;
  // What other windows said since the question was stored must not part it from its answer.
  const before = question?.sender === 'user' ? withLast(stored, question) : stored;
  return [...before, ...own.filter(({ id }) => !storedIds.has(id))];
}

/** The saved main session when it is listed, else the most recent one. */
export function pickMainSessionId(sessions: readonly ChatSession[], savedId: string | null): string | null {
  if (sessions.some(({ session_id }) => session_id === savedId)) return savedId;
  const timeOf = ({ updated_at, created_at }: ChatSession) => Date.parse(updated_at ?? created_at ?? '') || 0;
  return sessions.toSorted((a, b) => timeOf(b) - timeOf(a))[0]?.session_id ?? null;
}

export interface ChatHistoryEntry {
  role: 'user' | 'assistant';
  content: string;
}

const HISTORY_MESSAGES = 20;
const HISTORY_MESSAGE_LENGTH = 4000;

/** How an answer that failed ends. The model must not take it for its own words. */
const FAILURE = /(?:^|\n\n)Error: .*$/;

/** What somebody said in a message, without the failure that ended it. */
export const spokenText = ({ sender, text }: Pick<ChatMessage, 'sender' | 'text'>): string =>
  sender === 'ai' ? text.replace(FAILURE, '') : text;

/** The recent conversation that travels with a prompt. */
export function buildChatHistory(messages: readonly ChatMessage[]): ChatHistoryEntry[] {
  return messages.slice(-HISTORY_MESSAGES).flatMap(({ sender, text, loadingImage, loadingVideo }) => {
    const content = replaceInlineImages(spokenText({ sender, text })).slice(0, HISTORY_MESSAGE_LENGTH);
    if (!content || loadingImage || loadingVideo || (sender !== 'user' && sender !== 'ai')) return [];
    return [{ role: sender === 'user' ? 'user' : 'assistant', content }];
  });
}
