import { apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import type { QueryResult } from '../../core/backend/types';
import { subscribeToTable } from '../../data/live/tableChanges';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { runSerially } from '../../shared/runSerially';
import { storableJson, storableText } from '../../shared/storableJson';
import { type ChatMessage, type ChatSession, type Feedback, joinMessages, readChatSession } from './chatRecords';

export const CHAT_SESSIONS_UPDATED_EVENT = 'chat-sessions-updated';
export const CHAT_PAGE_SIZE = 50;
const SAVE_ATTEMPTS = 5;

interface ChatSessionRow {
  id: string;
  user_id: string;
  session_id: string;
  title: string;
  messages: unknown;
  updated_at: string;
}

/** All writes to one conversation wait for each other, so an older one never lands after a newer one. */
export const inSaveQueue = <Result>(id: string, write: () => Promise<Result>) => runSerially(`chat:${id}`, write);

const table = () => BackendClient.from<ChatSessionRow>('chat_sessions');

function notifyChatSessionsUpdated(): void {
  window.dispatchEvent(new Event(CHAT_SESSIONS_UPDATED_EVENT));
}

interface ListOptions {
  limit?: number;
  offset?: number;
  /** Messages can hold megabytes of images: false leaves them out, and "small" those of large chats. */
  messages?: false | 'small';
}

/** The user's chats, newest first. */
export async function listChatSessions(
  userId: string | undefined,
  { limit = CHAT_PAGE_SIZE, offset = 0, messages }: ListOptions = {},
): Promise<ChatSession[]> {
  if (!userId) return [];
  const reply = await apiRequest<unknown>('/v1/chat-sessions', {
    query: { limit, offset, messages },
    noSessionMessage: 'Sign in again to load your chats.',
    fallbackMessage: 'Could not load your chats. Try again.',
  });
  if (!Array.isArray(reply)) throw new Error('Your chat list could not be read. Try again.');
  return reply.map(readChatSession);
}

/** A failure carries its status, which tells a server that is starting from one that refuses. */
function dataOf<Data>({ data, error, status }: QueryResult<Data>): Data | null {
  if (error) throw Object.assign(error, { status });
  return data;
}

async function readStoredChat(sessionId: string, knownVersion?: string) {
  const query = table().select('session_id,messages,updated_at').eq('session_id', sessionId);
  return dataOf(await (knownVersion ? query.neq('updated_at', knownVersion) : query).maybeSingle());
}

export type StoredMessages = Pick<ChatSession, 'messages' | 'updated_at'>;

/** Null when the chat is still as it was at `knownVersion`, its `updated_at`, or is gone. */
export async function readChatMessages(sessionId: string, knownVersion?: string): Promise<StoredMessages | null> {
  const stored = await readStoredChat(sessionId, knownVersion);
  return stored && readChatSession(stored);
}

/** Null when another window has written between the read and the write. */
async function addToStoredChat(
  userId: string,
  sessionId: string,
  title: string,
  ownMessages: readonly ChatMessage[],
  mustExist: boolean,
): Promise<StoredMessages | 'deleted' | null> {
  const stored = await readStoredChat(sessionId);
  if (!stored && mustExist) return 'deleted';
  const messages = joinMessages(readChatSession(stored).messages, ownMessages);
  const row = {
    title: storableText(title),
    messages: storableJson(messages),
    // The time serves as the row's version, so it must move on even when this device's clock is behind.
    updated_at: new Date(Math.max(Date.now(), stored ? Date.parse(stored.updated_at) + 1 : 0)).toISOString(),
  };
  const write = stored
    ? table().update(row).eq('session_id', sessionId).eq('updated_at', stored.updated_at)
    : table().upsert(
        { ...row, user_id: userId, session_id: sessionId },
        { onConflict: 'user_id,session_id', ignoreDuplicates: true },
      );
  const data = dataOf(await write.select('updated_at'));
  return data?.length ? { messages, updated_at: row.updated_at } : null;
}

/**
 * Adds the messages that the stored chat lacks. Resolves to the whole chat, with what other windows wrote. A chat that
 * `isStored` is not made anew: null tells that another window has deleted it.
 */
export async function saveChatSession(
  userId: string,
  sessionId: string,
  title: string,
  messages: readonly ChatMessage[],
  { isStored = false } = {},
): Promise<StoredMessages | null> {
  try {
    for (let attempt = 1; attempt <= SAVE_ATTEMPTS; attempt++) {
      const saved = await addToStoredChat(userId, sessionId, title, messages, isStored);
      if (saved === 'deleted') return null;
      if (!saved) continue;
      notifyChatSessionsUpdated();
      return saved;
    }
    throw new Error('Another window keeps changing this chat. Try again.');
  } catch (error) {
    logger.error('Error saving chat session:', error);
    throw error;
  }
}

export async function renameChatSession(sessionId: string, title: string): Promise<void> {
  const { error } = await table()
    .update({ title: storableText(title) })
    .eq('session_id', sessionId);
  if (error) throw error;
  notifyChatSessionsUpdated();
}

export async function rateChatMessage(
  sessionId: string,
  messageId: string,
  feedback: Feedback | null,
): Promise<ChatSession> {
  const path = `/v1/chat-sessions/${encodeURIComponent(sessionId)}/messages/${encodeURIComponent(messageId)}/feedback`;
  const reply = await apiRequest<unknown>(path, {
    method: 'PATCH',
    body: { feedback },
    noSessionMessage: 'Sign in again before rating an answer.',
    fallbackMessage: 'Could not save the rating. Try again.',
  });
  if (!Array.isArray(asRecord(reply).messages)) throw new Error('The saved rating could not be read. Reload the chat.');
  return readChatSession(reply);
}

/**
 * Tells of each chat that any window adds, changes or deletes, without its messages. `read` is called after a lost
 * connection.
 */
export function followChatSessions(
  userId: string,
  onChange: (chat: ChatSession, isDeleted: boolean) => void,
  read: () => void,
): () => void {
  return subscribeToTable(
    { channel: `chats:${userId}`, table: 'chat_sessions', filter: `user_id=eq.${userId}` },
    ({ eventType, new: row, old }) => {
      const isDeleted = eventType === 'DELETE';
      onChange(readChatSession({ ...(isDeleted ? old : row), messages: null }), isDeleted);
    },
    (wasLost) => wasLost && read(),
  );
}

const deleteListeners = new Set<(sessionId: string) => void>();

/** The chat page must drop a deleted chat, or its next save would bring it back. Gives the function that ends it. */
export function onChatSessionDeleted(listener: (sessionId: string) => void): () => void {
  deleteListeners.add(listener);
  return () => deleteListeners.delete(listener);
}

export function tellOfDeletedChat(sessionId: string): void {
  for (const listener of deleteListeners) listener(sessionId);
}

/** The change feed may tell of a deletion before its own request is answered. */
const deletedHere = new Set<string>();
export const isDeletedHere = (sessionId: string): boolean => deletedHere.has(sessionId);

/** Waits for a save that is on its way, which would bring the chat back. */
export function deleteChatSession(sessionId: string): Promise<void> {
  deletedHere.add(sessionId);
  return inSaveQueue(sessionId, async () => {
    const { error } = await table().delete().eq('session_id', sessionId);
    if (error) {
      deletedHere.delete(sessionId);
      logger.error('Error deleting chat session:', error);
      throw error;
    }
    tellOfDeletedChat(sessionId);
  });
}
