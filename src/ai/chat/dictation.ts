import { isSignedIn } from '../../core/accountCaches';
import { listenToSpeech } from '../../platform/speech';
import { type ChatEnvironment, sendChatMessage } from './chatActions';
import { addToMessage, chatStore } from './chatStore';

interface DictationListener {
  /** A phrase has been added to the message. */
  onPhrase(): void;
  onError(error: string): void;
  /** Nothing more is heard. */
  onEnd(): void;
}

/** Ends the running dictation, and resolves when its last words are in the message. */
let finishDictation: (() => Promise<void>) | null = null;

/**
 * Writes what is heard into the message, until the returned function is called. The last words may come a moment later:
 * they belong to the person and the chat in which they were said.
 */
export function startDictation(userId: string, listener: DictationListener): () => void {
  let chatId: string | null = null;
  let isEnding = false;
  const noteChat = () => {
    const { currentId, isNewChat } = chatStore.getState();
    // The page of the chat may have been left.
    if (!isEnding && (currentId || isNewChat)) chatId = currentId;
  };
  noteChat();
  const stopListening = listenToSpeech({
    onWords(settled, unsettled) {
      if (!isSignedIn(userId)) return;
      noteChat();
      if (!isEnding) chatStore.setState({ heard: unsettled.trim() });
      if (!settled.trim()) return;
      addToMessage(chatId, settled.trim());
      if (!isEnding) listener.onPhrase();
    },
    onError: listener.onError,
    onEnd: listener.onEnd,
  });
  const end = () => {
    noteChat();
    isEnding = true;
    return stopListening();
  };
  const finish = async () => {
    await end();
    if (finishDictation === finish) listener.onEnd();
  };
  finishDictation = finish;
  chatStore.setState({ heard: '' });
  return () => {
    void end();
    if (finishDictation === finish) finishDictation = null;
    chatStore.setState({ heard: null });
  };
}

/** Sends the message once the last words of its dictation are in it. */
export async function sendWithLastWords(environment: ChatEnvironment) {
  const { currentId } = chatStore.getState();
  if (finishDictation) await finishDictation();
  // Another chat that was opened meanwhile has a message of its own.
  return chatStore.getState().currentId === currentId ? sendChatMessage(environment) : null;
}
