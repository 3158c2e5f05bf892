import { currentPath } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import { isTouchFirst } from '../../kit/hand/keys';
import { catchTyping } from '../../kit/hand/typedAhead';

export const CHAT_PATH = '/ai-chat';

/** The chat's address without its request for a new chat. Keys that are not the chat's own stay. */
export function chatPathFrom(search: string, sessionId: string | null): string {
  const query = new URLSearchParams(search);
  for (const key of ['newChat', 'ts', 'session']) query.delete(key);
  if (sessionId) query.set('session', sessionId);
  return [CHAT_PATH, query.toString()].filter(Boolean).join('?');
}

export const chatSessionPath = (sessionId: string): string => chatPathFrom('', sessionId);

/** The time makes each such address a new one, so that it also works from the chat page itself. */
export const newChatPath = (): string => `${CHAT_PATH}?newChat=true&ts=${Date.now()}`;

/** Opens the chat. What is typed from here on goes into its message. */
export function openChat(path: string): void {
  if (!isTouchFirst() && path !== currentPath()) {
    const onLeft = async (text: string) => (await import('./chatStore')).addToMessage(null, text);
    catchTyping(CHAT_PATH, { label: 'Text for the chat', longestWaitMs: Number.POSITIVE_INFINITY, onLeft });
  }
  navigateInApp(path);
}

export const openNewChat = (): void => openChat(newChatPath());
