import type { Notifications, TextNotice } from '../../core/notices/NotificationProvider';

let show: Notifications['showNotification'] | null = null;

/** Lets actions tell the user how they went while the workspace is on screen; gives the function that ends it. */
export function connectNotices(showNotification: Notifications['showNotification']): () => void {
  show = showNotification;
  return () => {
    if (show === showNotification) show = null;
  };
}

export function notify(message: string, type: TextNotice['type'] = 'error'): void {
  show?.({ message, type });
}
