import { watchAccount } from '../../core/accountCaches';
import type { Notifications, TextNotice } from '../../core/notices/NotificationProvider';

let show: Notifications['showNotification'] | null = null;

/** Lets actions show notifications while the workspace is mounted; returns the function that disconnects. */
export function connectNotices(showNotification: Notifications['showNotification']): () => void {
  show = showNotification;
  return () => {
    if (show === showNotification) show = null;
  };
}

export function notify(message: string, type: TextNotice['type'] = 'error', until?: Promise<unknown>): void {
  show?.({ message, type, until });
}

/** On a slow network, a press that nothing follows looks lost and is repeated. */
const PATIENCE_MS = 600;

/** Tells of work that takes long, for as long as it does. */
export function notifyWhileSlow<Result>(message: string, work: Promise<Result>): Promise<Result> {
  const hasLeftAccount = watchAccount();
  const timer = setTimeout(() => !hasLeftAccount() && notify(message, 'info', work), PATIENCE_MS);
  return work.finally(() => clearTimeout(timer));
}
