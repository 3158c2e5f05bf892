import { registerAccountCache } from '../../core/accountCaches';
import { watchWaiting } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { endFailure, noteFailure } from '../../core/notices/savedAgain';
import { isUnreachable, RECONNECT_INTERVAL_MS } from '../../data/autosave/reconnect';
import { generateUuid } from '../../shared/ids';
import { chatSessionPath } from './chatPaths';
import { joinMessages } from './chatRecords';
import { inSaveQueue, saveChatSession, tellOfDeletedChat } from './chatSessionService';
import { addConversation, chatStore, findConversation, updateConversation } from './chatStore';

export interface SavingEnvironment {
  userId: string;
  notify: Notifications['showNotification'];
}

const NOTICE_MS = 30_000;

/** Stores what the server lacks of a conversation. Must run in its save queue. */
export async function writeNewestMessages(environment: SavingEnvironment, id: string): Promise<void> {
  const conversation = findConversation(id);
  if (!conversation?.hasUnsavedMessages) return;
  const { title, isStored } = conversation;
  const saved = await saveChatSession(environment.userId, id, title, conversation.messages, { isStored });
  if (!saved) return followDeletion(environment, id);
  updateConversation(id, ({ messages }) => ({
    isStored: true,
    // Left alone unless another window has added some, so that a long chat is not drawn again.
    messages: saved.messages.length > conversation.messages.length ? joinMessages(saved.messages, messages) : messages,
    hasUnsavedMessages: messages !== conversation.messages,
    updated_at: saved.updated_at,
  }));
}

interface FailedSave {
  environment: SavingEnvironment;
  onSaved: (() => void) | undefined;
  /** Null once "Try again" has closed the notice. */
  endNotice: (() => void) | null;
}

/** By conversation. */
const failedSaves = new Map<string, FailedSave>();
let timer: ReturnType<typeof setTimeout> | undefined;

function retryAll(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const [id, { environment, onSaved }] of [...failedSaves]) void saveConversation(environment, id, onSaved);
}

registerAccountCache(() => {
  clearTimeout(timer);
  timer = undefined;
  failedSaves.clear();
});

/** Says that a conversation is not saved, until the returned function is called. */
function tellOfFailure({ notify }: SavingEnvironment, id: string): () => void {
  let end = () => {};
  const until = new Promise<void>((resolve) => {
    end = resolve;
  });
  const retry = () => {
    const failure = failedSaves.get(id);
    if (!failure) return;
    failure.endNotice = null;
    void saveConversation(failure.environment, id, failure.onSaved);
  };
  notify({ message: 'Failed to save chat session', until, action: { label: 'Try again', onClick: retry } });
  return end;
}

/** Saves a conversation, again and again while the server is away. `onSaved` follows the first success. */
export async function saveConversation(
  environment: SavingEnvironment,
  id: string,
  onSaved?: () => void,
): Promise<void> {
  try {
    await inSaveQueue(id, () => writeNewestMessages(environment, id));
  } catch (error) {
    // The session has ended, and the conversation waits for its writer.
    if (!findConversation(id)) return;
    if (isUnreachable(error)) timer ??= setTimeout(retryAll, RECONNECT_INTERVAL_MS);
    window.addEventListener('online', retryAll);
    noteFailure(id);
    const endNotice = failedSaves.get(id)?.endNotice ?? tellOfFailure(environment, id);
    failedSaves.set(id, { environment, onSaved, endNotice });
    return;
  }
  const failure = failedSaves.get(id);
  failedSaves.delete(id);
  failure?.endNotice?.();
  endFailure(id, findConversation(id) !== undefined);
  (onSaved ?? failure?.onSaved)?.();
}

/** Saves what was left unsaved when the last session ended. */
export function saveUnsavedConversations(environment: SavingEnvironment): void {
  for (const { session_id, hasUnsavedMessages } of chatStore.getState().conversations) {
    if (hasUnsavedMessages) void saveConversation(environment, session_id);
  }
}

/** Drops a chat that another window has deleted. What was being said in it here can go on in a new one. */
export function followDeletion(environment: SavingEnvironment, id: string): void {
  const { pendingAnswer, currentId } = chatStore.getState();
  const deleted = findConversation(id);
  if (!deleted) return;
  const answer = pendingAnswer?.sessionId === id ? pendingAnswer.message : null;
  tellOfDeletedChat(id);
  const message = 'This chat was deleted in another window.';
  if (!answer && !deleted.hasUnsavedMessages) {
    if (currentId === id) environment.notify({ type: 'info', message });
    return;
  }
  const keepCopy = async () => {
    const isWaiting = watchWaiting();
    const copyId = generateUuid();
    const partialAnswer = answer?.text ? [{ id: answer.id, sender: answer.sender, text: answer.text }] : [];
    addConversation(copyId, deleted.title, [...deleted.messages, ...partialAnswer]);
    await saveConversation(environment, copyId);
    if (isWaiting()) navigateInApp(chatSessionPath(copyId));
  };
  const action = { label: 'Keep a copy', onClick: () => void keepCopy() };
  environment.notify({ type: 'info', message, duration: NOTICE_MS, action });
}
