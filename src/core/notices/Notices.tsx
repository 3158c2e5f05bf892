import { useRef } from 'react';
import { createPortal } from 'react-dom';
import { cx } from '../../kit/cx';
import styles from './Notices.module.css';
import type { Notice, NoticeType } from './NotificationProvider';

const ICONS: Record<NoticeType, string | null> = { error: '⚠️', info: 'ℹ️', success: '✅', warning: null };

interface NoticesProps {
  /** Oldest first. */
  notices: readonly Notice[];
  onClose: (id: number) => void;
}

/** Drawn in the body, above any dialog: one that is open could not tell otherwise what became of a press in it. */
export function Notices({ notices, onClose }: NoticesProps) {
  const region = useRef<HTMLElement>(null);
  const cameFrom = useRef<HTMLElement | null>(null);
  return createPortal(
    <section
      ref={region}
      className={cx('notifications-container', styles.container)}
      aria-label="Notifications"
      aria-live="polite"
      // A press on a button takes no focus, so that somebody who writes goes on without a click.
      onMouseDown={(event) => {
        if (event.target instanceof Element && event.target.closest('button')) event.preventDefault();
      }}
      onFocus={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget))
          cameFrom.current = relatedTarget instanceof HTMLElement ? relatedTarget : null;
      }}
    >
      {notices.map((notice) => {
        const close = () => {
          // The keyboard's focus would disappear with the notice.
          if (region.current?.querySelector(':focus-visible')) cameFrom.current?.focus({ preventScroll: true });
          onClose(notice.id);
        };
        if ('render' in notice) return <div key={notice.id}>{notice.render(close)}</div>;
        const { type, title, message, action } = notice;
        return (
          <div
            key={notice.id}
            role={type === 'error' ? 'alert' : undefined}
            className={cx('notification', `notification-${type}`, styles.notice, styles[type])}
          >
            {ICONS[type] && (
              <span className={styles.icon} aria-hidden>
                {ICONS[type]}
              </span>
            )}
            <div className={styles.body}>
              <span className={styles.message}>
                {title && <strong className={styles.title}>{title}</strong>}
                {message}
              </span>
              {action && (
                <button
                  type="button"
                  className={cx('notification-action', styles.action)}
                  onClick={() => {
                    action.onClick();
                    close();
                  }}
                >
                  {action.label}
                </button>
              )}
            </div>
            <button type="button" className={styles.close} aria-label="Close notification" onClick={close}>
              ×
            </button>
          </div>
        );
      })}
    </section>,
    document.body,
  );
}
