import { createContext, use, useSyncExternalStore } from 'react';
import type { AutosaveState } from '../../data/autosave/autosaveQueue';
import type { PageQueue } from './pageServices';

export const PageQueueContext = createContext<PageQueue | null>(null);

const IDLE: AutosaveState = { pendingCount: 0, isSaving: false, lastError: null };
const noQueue = { subscribe: () => () => {}, getState: () => IDLE };

/** How the saving of the open page stands; for the line that says so, and nothing that holds the page's text. */
export function useSaveState(): AutosaveState {
  const queue = use(PageQueueContext) ?? noQueue;
  return useSyncExternalStore(queue.subscribe, queue.getState);
}
