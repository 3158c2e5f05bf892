import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { AutosaveOptions, AutosaveQueue, AutosaveState } from './autosaveQueue';
import {
  askBeforeUnload,
  getUnsavedPages,
  holdAutosaveQueue,
  openAutosaveQueue,
  subscribeUnsavedPages,
  type UnsavedPage,
} from './autosaveQueues';

export { AUTOSAVE_DEFAULTS } from './autosaveRules';

export interface UseAutosaveQueueOptions extends AutosaveOptions {
  /** Empty while there is no page: nothing is saved then. */
  pageId: string;
  userId?: string;
}

export type AutosaveQueueHandle = AutosaveState &
  Pick<
    AutosaveQueue,
    'enqueueBlockCreation' | 'enqueueBlockUpdate' | 'enqueueBlockDeletion' | 'enqueuePageMetaUpdate' | 'flushQueue'
  >;

/**
 * Saves the edits of the open page. The operations never change while the page stays the same. An editor that is gone
 * leaves its unsaved edits behind: they go on being saved, and are there when the page is opened again.
 */
export function useAutosaveQueue({ pageId, userId = '', ...options }: UseAutosaveQueueOptions): AutosaveQueueHandle {
  const queue = useMemo(() => openAutosaveQueue(pageId, userId), [pageId, userId]);
  useEffect(() => queue.configure(options));
  useEffect(() => holdAutosaveQueue(queue, userId), [queue, userId]);
  const state = useSyncExternalStore(queue.subscribe, queue.getState, queue.getState);
  return useMemo(() => {
    const { enqueueBlockCreation, enqueueBlockUpdate, enqueueBlockDeletion, enqueuePageMetaUpdate, flushQueue } = queue;
    return {
      enqueueBlockCreation,
      enqueueBlockUpdate,
      enqueueBlockDeletion,
      enqueuePageMetaUpdate,
      flushQueue,
      ...state,
    };
  }, [queue, state]);
}

/** While the flag is set, the browser asks before the window closes. */
export function useBeforeUnloadGuard(hasUnsavedEdits: boolean): void {
  useEffect(() => {
    if (!hasUnsavedEdits) return;
    window.addEventListener('beforeunload', askBeforeUnload);
    return () => window.removeEventListener('beforeunload', askBeforeUnload);
  }, [hasUnsavedEdits]);
}

/** Pages that were left with edits that could not be saved; `retryUnsavedPages` tries again. */
export function useUnsavedPages(): readonly UnsavedPage[] {
  return useSyncExternalStore(subscribeUnsavedPages, getUnsavedPages, getUnsavedPages);
}

export { retryUnsavedPages } from './autosaveQueues';
