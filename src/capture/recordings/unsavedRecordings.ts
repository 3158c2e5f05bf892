import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import type { RecordingSave } from './RecordingSave';
import { KEPT_WHILE_SIGNED_OUT } from './recordingTexts';

/** Recordings whose recorder has been closed before they had a page; the frame shows them until they have one. */
export const unsavedRecordings = createStore<readonly RecordingSave[]>(() => []);

/** Makes the browser ask before the window closes, until the returned function is called. */
export function guardAgainstUnload(): () => void {
  const owner = {};
  setLeaveGuard(owner, true);
  return () => setLeaveGuard(owner, false);
}

export const nextAccountChange = () =>
  new Promise<void>((resolve) => {
    const unregister = registerAccountCache(() => {
      unregister();
      resolve();
    });
  });

/** The frame with its list goes when nobody is signed in any more: a notice then says that recordings are kept. */
export function tellWhenSignedOut(showNotification: Notifications['showNotification']): () => void {
  return registerAccountCache((userId) => {
    if (userId) return;
    // What is registered during an account change would still hear of that one.
    queueMicrotask(() => {
      const until = nextAccountChange();
      const tell = () => {
        if (unsavedRecordings.getState().length === 0) return;
        showNotification({ type: 'info', message: KEPT_WHILE_SIGNED_OUT, until });
      };
      tell();
      // A recorder that was open hands its recording over a moment later.
      const stop = unsavedRecordings.subscribe(tell);
      void until.then(stop);
    });
  });
}
