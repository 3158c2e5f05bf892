import { memo, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cx, StatePanel } from '../../kit';
import type { ChatMessage } from './chatRecords';
import { loadMessages, selectCurrent, useChat } from './chatStore';
import { MessageBubble } from './MessageBubble';
import styles from './Messages.module.css';

const NO_MESSAGES: ChatMessage[] = [];

/** Keeps the end in view while content grows, unless the user has scrolled up to read. A new `topic` jumps there. */
function useStickToBottom(topic: unknown) {
  const scroller = useRef<HTMLDivElement>(null);
  const isStuck = useRef(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the topic only says when
  useLayoutEffect(() => {
    isStuck.current = true;
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }, [topic]);

  useEffect(() => {
    const element = scroller.current;
    if (!element?.firstElementChild) return;
    let lastTop = element.scrollTop;
    const onScroll = () => {
      const { scrollTop, scrollHeight, clientHeight } = element;
      if (scrollHeight - scrollTop - clientHeight < 8) isStuck.current = true;
      else if (scrollTop < lastTop) isStuck.current = false;
      lastTop = scrollTop;
    };
    const observer = new ResizeObserver(() => {
      if (isStuck.current) element.scrollTop = element.scrollHeight;
    });
    observer.observe(element);
    observer.observe(element.firstElementChild);
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', onScroll);
    };
  }, []);

  return scroller;
}

/** The most that notices have covered since `topic` began. It does not shrink, or buttons would move under a finger. */
function useNoticesHeight(topic: unknown): number {
  const [height, setHeight] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the topic only says when
  useEffect(() => {
    const notices = document.querySelector('.notifications-container');
    if (!notices) return;
    setHeight(notices.clientHeight);
    const observer = new ResizeObserver(() => setHeight((before) => Math.max(before, notices.clientHeight)));
    observer.observe(notices);
    return () => observer.disconnect();
  }, [topic]);
  return height;
}

const EarlierMessages = memo(({ messages, count }: { messages: readonly ChatMessage[]; count: number }) =>
  messages.slice(0, count).map((message, index) => <MessageBubble key={message.id} message={message} index={index} />),
);

function MessageLoader({ sessionId }: { sessionId: string }) {
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!hasFailed) void loadMessages(sessionId).then((isLoaded) => setFailed(!isLoaded));
  }, [sessionId, hasFailed]);

  return hasFailed ? (
    <StatePanel state="failed" text="Unable to load this chat." retryText="Retry" onRetry={() => setFailed(false)} />
  ) : (
    <StatePanel state="loading" text="Loading messages..." />
  );
}

export function MessageList() {
  const messages = useChat((state) => selectCurrent(state)?.messages ?? NO_MESSAGES);
  const pending = useChat(({ pendingAnswer, currentId }) =>
    pendingAnswer?.sessionId === currentId ? pendingAnswer.message : null,
  );
  const currentId = useChat((state) => state.currentId);
  const lacksMessages = useChat((state) => selectCurrent(state)?.lacksMessages);
  const topic = useChat(({ questionId }) => `${currentId} ${questionId}`);
  const scroller = useStickToBottom(topic);
  const noticesHeight = useNoticesHeight(topic);

  // The last bubble is the same element while it grows and once it is complete, so it is not parsed again at the end.
  const last = pending ?? messages.at(-1);
  const earlierCount = last && messages.at(-1)?.id === last.id ? messages.length - 1 : messages.length;

  return (
    <div
      ref={scroller}
      className={styles.scroller}
      role="log"
      aria-label="Messages"
      aria-busy={pending !== null}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
      tabIndex={0}
    >
      <div className={cx(styles.list, !last && styles.empty)}>
        <EarlierMessages messages={messages} count={earlierCount} />
        {last ? (
          <MessageBubble key={last.id} message={last} index={earlierCount} isPending={last === pending} />
        ) : lacksMessages && currentId ? (
          <MessageLoader key={currentId} sessionId={currentId} />
        ) : (
          <div className={styles.intro}>
            <h2>
              Welcome to <span>TalvoMindra</span> AI
            </h2>
            <p>Your personal AI assistant for learning and discovery</p>
          </div>
        )}
        {last && <div className={styles.noticeRoom} style={{ height: noticesHeight }} />}
      </div>
    </div>
  );
}
