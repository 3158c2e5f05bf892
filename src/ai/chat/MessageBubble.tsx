/*
 * Renders one chat message as an article: an avatar, a bubble with the content and, below finished
 * answers, the action buttons. The sender decides the label, the styling and the avatar.
 * `isPending` moves an answer from a waiting mark through growing content to its final form with
 * actions.
 */
import { Sparkles } from 'lucide-react';
import { memo } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { cx } from '../../kit';
import type { ChatMessage } from './chatRecords';
import { MessageActions } from './MessageActions';
import { MessageContent } from './MessageContent';
import styles from './Messages.module.css';

export function AiAvatar() {
  return (
    <span className={cx(styles.avatar, styles.aiAvatar)} aria-hidden>
      <Sparkles />
    </span>
  );
}

function UserAvatar() {
  return (
    <span className={styles.avatar} aria-hidden>
      {useAuth().user?.email?.charAt(0).toUpperCase() || 'U'}
    </span>
  );
}

interface MessageBubbleProps {
  message: ChatMessage;
  index: number;
  /** The answer is still arriving. */
  isPending?: boolean;
}

/**
 * `memo` skips a bubble whose message object, index and pending flag are the same as before, so a
 * message has to be replaced, not changed in place, for the change to show.
 */
export const MessageBubble = memo(({ message, index, isPending = false }: MessageBubbleProps) => {
  const isUser = message.sender === 'user';
  // Ends with the first character of text or with `loadingImage`; from then on MessageContent
  // draws the answer, even while it is still pending.
  const isWaiting = isPending && !message.text && !message.loadingImage;
  return (
    <article
      className={cx(styles.message, isUser && styles.fromUser)}
      aria-label={isUser ? 'Your message' : 'AI answer'}
    >
      {isUser ? <UserAvatar /> : <AiAvatar />}
      <div className={styles.body}>
        <div className={styles.bubble}>
          {isWaiting ? (
            <span className={styles.waiting} role="status" aria-label="Waiting for the answer" />
          ) : (
            <MessageContent message={message} />
          )}
        </div>
        {!isUser && !isPending && <MessageActions message={message} index={index} />}
      </div>
    </article>
  );
});
