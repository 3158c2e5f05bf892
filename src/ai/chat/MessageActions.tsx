/*
 * Draws the buttons for one message and carries out what they ask. Copying and sharing need only
 * the text and report back through notices, so they work whatever the chat is doing. Rating and
 * regenerating go through the chat actions with the shared environment, and they depend on whether
 * the conversation is stored and the chat is idle.
 */
import { Copy, Flag, Pause, Play, RefreshCw, Share2, ThumbsDown, ThumbsUp } from 'lucide-react';
import { watchWaiting } from '../../core/app/historyNavigation';
import { isSupportChatConfigured } from '../../core/config';
import { navigateInApp } from '../../core/links/openLink';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { openReportAiContent } from '../../core/support/supportChat';
import { copyTextToClipboard } from '../../platform/clipboard';
import { logger } from '../../shared/logger';
import { useIsSpeaking, useTextToSpeech } from '../speech/useTextToSpeech';
import { rateAnswer, regenerateAnswer } from './chatActions';
import { chatPathFrom } from './chatPaths';
import type { ChatMessage } from './chatRecords';
import { selectCurrent, useChat } from './chatStore';
import { IconButton } from './IconButton';
import styles from './Messages.module.css';
import { useChatEnvironment } from './useChatEnvironment';

type Notify = Notifications['showNotification'];

/**
 * Errors end here, so the click handler that drops the promise leaves no unhandled rejection. The
 * notice names a way that needs no clipboard access from the app.
 */
async function copyMessage(text: string, notify: Notify): Promise<void> {
  try {
    await copyTextToClipboard(text);
    notify({ type: 'success', message: 'Message copied' });
  } catch (error) {
    logger.warn('[MainChat] Copy failed:', error);
    notify({ title: 'Could not copy message', message: 'Select the message text and use your device’s Copy command.' });
  }
}

/**
 * Uses the share sheet of the device where there is one and the clipboard otherwise. Only the
 * clipboard way ends in a success notice, since the user could not see that anything happened.
 */
async function shareMessage(text: string, notify: Notify): Promise<void> {
  try {
    // The `await` matters: with a bare `return` a rejected share would get past the `catch` below,
    // and a cancelled share would become an unhandled rejection.
    if (navigator.share) return await navigator.share({ title: 'TalvoMindra message', text });
    await copyTextToClipboard(text);
    notify({ type: 'success', title: 'Message copied', message: 'Paste it into the app where you want to share it.' });
  } catch (error) {
    // Closing the share sheet rejects with this name. That is the user's decision and not a
    // failure, so nothing is logged or shown.
    if (error instanceof Error && error.name === 'AbortError') return;
    logger.warn('[MainChat] Share failed:', error);
    notify({ title: 'Could not share message', message: 'Try Copy message or select and copy the text.' });
  }
}

/** The buttons that change the conversation. Apart from the others, since only they follow whether the chat is busy. */
function ConversationActions({ message, index }: { message: ChatMessage; index: number }) {
  const environment = useChatEnvironment();
  // Also true when there is no current conversation at all, because the optional read then gives
  // undefined.
  const disabled = useChat((state) => !selectCurrent(state)?.isStored);
  // Any activity in the store counts, not just one that concerns this message.
  const busy = useChat((state) => state.activity !== null);

  const regenerate = async () => {
    // Taken before the wait and asked after it, so that a finished answer opens its conversation
    // only if the check still holds by then.
    const isWaiting = watchWaiting();
    // Regenerating goes by the message's position in the conversation, while rating goes by its
    // id.
    const id = await regenerateAnswer(environment, index);
    // Without an id the page stays where it is. The query string is read only now, so the new path
    // is built from the address as it is after the wait.
    if (id && isWaiting()) navigateInApp(chatPathFrom(window.location.search, id));
  };

  return (
    <>
      <IconButton
        label="Like message"
        Icon={ThumbsUp}
        aria-pressed={message.feedback === 'like'}
        disabled={disabled}
        busy={busy}
        onClick={() => rateAnswer(environment, message.id, 'like')}
      />
      <IconButton
        label="Dislike message"
        Icon={ThumbsDown}
        aria-pressed={message.feedback === 'dislike'}
        disabled={disabled}
        busy={busy}
        onClick={() => rateAnswer(environment, message.id, 'dislike')}
      />
      <IconButton label="Regenerate response" Icon={RefreshCw} disabled={disabled} busy={busy} onClick={regenerate} />
    </>
  );
}

/**
 * One button starts and pauses the speech. Its label stays the same and the pressed state tells
 * the two apart; both presses make the same call with the message.
 */
export function MessageActions({ message, index }: { message: ChatMessage; index: number }) {
  const { notify } = useChatEnvironment();
  const playTTSAudio = useTextToSpeech();
  const isSpeaking = useIsSpeaking(message.id);
  return (
    <div className={styles.actions}>
      <IconButton
        label="Play audio"
        Icon={isSpeaking ? Pause : Play}
        aria-pressed={isSpeaking}
        onClick={() => playTTSAudio(message)}
      />
      <IconButton label="Copy message" Icon={Copy} onClick={() => copyMessage(message.text, notify)} />
      <IconButton label="Share message" Icon={Share2} onClick={() => shareMessage(message.text, notify)} />
      <ConversationActions message={message} index={index} />
      {isSupportChatConfigured() && (
        <IconButton label="Report AI content" Icon={Flag} onClick={() => openReportAiContent(notify)} />
      )}
    </div>
  );
}
