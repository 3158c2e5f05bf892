import { createContext, use } from 'react';
import type { AutosaveQueue, AutosaveState } from '../../data/autosave/autosaveQueue';
import { useAutosaveState } from '../../data/autosave/useAutosaveQueue';

export const PageQueueContext = createContext<AutosaveQueue | null>(null);

export interface SaveStateSource {
  subscribe: (listener: () => void) => () => void;
  getState: () => AutosaveState;
}

const IDLE: AutosaveState = { pendingCount: 0, isSaving: false, lastError: null };
const noQueue = { subscribe: () => () => {}, getState: () => IDLE };

/** How the saving of the open page stands; for the line that says so, and nothing that holds the page's text. */
export function useSaveState(source?: SaveStateSource): AutosaveState {
  return useAutosaveState(source ?? use(PageQueueContext) ?? noQueue);
}
