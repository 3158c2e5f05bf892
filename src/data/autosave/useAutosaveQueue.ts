import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import type { OpenText } from '../pages/pageText';
import type { AutosaveOptions, AutosaveQueue, AutosaveState } from './autosaveQueue';
import {
  getUnsavedPages,
  holdAutosaveQueue,
  openAutosaveQueue,
  subscribeUnsavedPages,
  type UnsavedPage,
} from './autosaveQueues';
import { setLeaveGuard } from './leaveGuard';

export interface UseAutosaveQueueOptions extends AutosaveOptions {
  /** Empty while there is no page: nothing is saved then. */
  pageId: string;
  userId?: string;
  /** The text being edited, so that saves merge with what other windows write. Called once the screen is mounted. */
  text?: () => OpenText | undefined;
  openQueue?: typeof openAutosaveQueue;
}

/**
 * The queue that saves the open page. It stays the same object for the page, so the editor is not rendered again for
 * each save; `useAutosaveState` follows its progress. Edits that are unsaved when the screen closes go on being saved.
 */
export function useAutosaveQueue({
  pageId,
  userId = '',
  text,
  openQueue = openAutosaveQueue,
  ...options
}: UseAutosaveQueueOptions): AutosaveQueue {
  const queue = useMemo(() => openQueue(pageId, userId), [openQueue, pageId, userId]);
  const getText = useEffectEvent(() => text?.());
  useEffect(() => queue.configure(options));
  useEffect(() => holdAutosaveQueue(queue, userId, getText()), [queue, userId]);
  return queue;
}

export const useAutosaveState = (queue: Pick<AutosaveQueue, 'subscribe' | 'getState'>): AutosaveState =>
  useSyncExternalStore(queue.subscribe, queue.getState, queue.getState);

/** While the flag is set, the browser asks before the window closes, and `save` is called then. */
export function useBeforeUnloadGuard(hasUnsavedEdits: boolean, save?: () => void): void {
  const saveNow = useEffectEvent(() => save?.());
  useEffect(() => {
    if (!hasUnsavedEdits) return;
    const owner = Symbol('unsaved edits');
    setLeaveGuard(owner, true, () => saveNow());
    return () => setLeaveGuard(owner, false);
  }, [hasUnsavedEdits]);
}

/** Pages that were left with edits that could not be saved; `retryUnsavedPages` tries again. */
export function useUnsavedPages(): readonly UnsavedPage[] {
  return useSyncExternalStore(subscribeUnsavedPages, getUnsavedPages, getUnsavedPages);
}

export { retryUnsavedPages } from './autosaveQueues';
