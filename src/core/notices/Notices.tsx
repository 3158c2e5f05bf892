/*
 * Draws the notices as one live region in the body and ends each when its time is up, its promise
 * settles or somebody closes it. The list belongs to the parent: nothing is removed here, each
 * ending only reports the notice's id through `onClose`. A notice may draw itself with `render`;
 * the others get the standard text box, which runs their timers.
 */
import { useEffect, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { cx } from '../../kit/cx';
import styles from './Notices.module.css';
import type { Notice, NoticeType, ShownText } from './NotificationProvider';
import { endOnceSeen } from './noticeTime';
import { standAsNotice } from './shownNotices';

/**
 * Null draws no icon element at all.
 */
const ICONS: Record<NoticeType, string | null> = { error: '⚠️', info: 'ℹ️', success: '✅', warning: null };

function TextBox({ notice, onClose }: { notice: ShownText; onClose: () => void }) {
  const { type, title, message, action, until, duration } = notice;
  const box = useRef<HTMLDivElement>(null);
  // Keeps the first `onClose`, because the parent makes a new one on each render, and as a
  // dependency of the effect it would start the time over.
  const close = useRef(onClose);
  const messageId = useId();
  const isOffer = action !== undefined;
  useEffect(() => {
    const end = () => close.current();
    // Success and failure both end the notice. This cannot be cancelled, so it may report a notice
    // that is already gone.
    if (until) until.then(end, end);
    // Without a duration the notice stays until its promise or a press ends it.
    if (!duration) return;
    // A notice with an action is timed by `endOnceSeen` instead of a plain timer, and what that
    // returns serves as the cleanup.
    if (isOffer && box.current) return endOnceSeen(box.current, duration, end);
    const timer = setTimeout(end, duration);
    return () => clearTimeout(timer);
  }, [until, duration, isOffer]);
  return (
    <div
      ref={box}
      role={type === 'error' ? 'alert' : undefined}
      className={cx('notification', `notification-${type}`, styles.notice, styles[type])}
    >
      {ICONS[type] && (
        <span className={styles.icon} aria-hidden>
          {ICONS[type]}
        </span>
      )}
      <div className={styles.body}>
        <span id={messageId} className={styles.message}>
          {title && <strong className={styles.title}>{title}</strong>}
          {message}
        </span>
        {action && (
          <button
            type="button"
            className={cx('notification-action', styles.action)}
            aria-describedby={messageId}
            onClick={() => {
              // Runs first, so an action that throws leaves the notice standing.
              action.onClick();
              onClose();
            }}
          >
            {action.label}
          </button>
        )}
      </div>
      <button
        type="button"
        className={styles.close}
        aria-label="Close notification"
        aria-describedby={messageId}
        onClick={onClose}
      >
        ×
      </button>
    </div>
  );
}

interface NoticesProps {
  /** Oldest first. */
  notices: readonly Notice[];
  onClose: (id: number) => void;
}

/** Drawn in the body, above any dialog: one that is open could not tell otherwise what became of a press in it. */
export function Notices({ notices, onClose }: NoticesProps) {
  // The region is there even with no notices, since screen readers announce changes reliably only
  // in a live region that already exists.
  return createPortal(
    <section
      className={cx('notifications-container', styles.container)}
      aria-label="Notifications"
      aria-live="polite"
      aria-keyshortcuts="F8"
      // A press on a button takes no focus, so that somebody who writes goes on without a click.
      onMouseDown={(event) => {
        // `closest` also catches a press on something inside a button. The click still follows,
        // and text outside the buttons can still be selected.
        if (event.target instanceof Element && event.target.closest('button')) event.preventDefault();
      }}
    >
      {notices.map((notice) => {
        const close = () => onClose(notice.id);
        // Keyed by id, so that closing an older notice does not restart the time of the others.
        return (
          <div key={notice.id} ref={standAsNotice}>
            {'render' in notice ? notice.render(close) : <TextBox notice={notice} onClose={close} />}
          </div>
        );
      })}
    </section>,
    document.body,
  );
}
