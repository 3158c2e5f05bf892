import { logger } from '../../../shared/logger';

type RefreshReason = 'missed-changes' | 'online' | 'window-focus' | 'visibility-visible' | 'periodic';

/**
 * Refreshes the rows of an open database now and then while its page is visible, and at once when changes may have been
 * missed or someone comes back to the window.
 */
export function keepRowsCurrent({
  refreshRows,
  intervalMs,
}: {
  refreshRows: (reason: RefreshReason) => Promise<void>;
  /** Asked before each pause. */
  intervalMs: () => number;
}): { readAgain: () => void; stop: () => void } {
  let running: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout>;
  let isStopped = false;

  function refresh(reason: RefreshReason): void {
    // A refresh that began before may have read too early, or may wait for a dead connection.
    if ((running && reason !== 'missed-changes') || isStopped) return;
    const own = (async () => refreshRows(reason))()
      .catch((error: unknown) => logger.error('[NotionDatabase] Desktop row sync fallback failed:', error))
      .finally(() => {
        if (running === own) running = null;
      });
    running = own;
  }

  const isVisible = () => document.visibilityState === 'visible';
  const wait = () => {
    timer = setTimeout(() => {
      if (isVisible()) refresh('periodic');
      wait();
    }, intervalMs());
  };
  const onFocus = () => refresh('window-focus');
  const onVisibility = () => {
    if (isVisible()) refresh('visibility-visible');
  };

  wait();
  const onOnline = () => refresh('online');
  window.addEventListener('online', onOnline);
  window.addEventListener('focus', onFocus);
  document.addEventListener('visibilitychange', onVisibility);
  return {
    readAgain: () => refresh('missed-changes'),
    stop() {
      isStopped = true;
      clearTimeout(timer);
      window.removeEventListener('online', onOnline);
      window.removeEventListener('focus', onFocus);
      document.removeEventListener('visibilitychange', onVisibility);
    },
  };
}
