import type { Notifications, TextNotice } from '../../core/notices/NotificationProvider';

let show: Notifications['showNotification'] | null = null;

/** Lets actions show notifications while the workspace is mounted; returns the function that disconnects. */
export function connectNotices(showNotification: Notifications['showNotification']): () => void {
  show = showNotification;
  return () => {
    if (show === showNotification) show = null;
  };
}

export function notify(message: string, type: TextNotice['type'] = 'error'): void {
  show?.({ message, type });
}
