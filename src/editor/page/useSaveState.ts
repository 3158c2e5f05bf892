import { use, useSyncExternalStore } from 'react';
import type { AutosaveQueue, AutosaveState } from '../../data/autosave/autosaveQueue';
import { EditorContext } from './EditorContext';

export type SaveStateSource = Pick<AutosaveQueue, 'subscribe' | 'getState'>;

const IDLE: AutosaveState = { pendingCount: 0, isSaving: false, lastError: null };
const noQueue: SaveStateSource = { subscribe: () => () => {}, getState: () => IDLE };

/** How the saving of the open page stands; for the line that says so, and nothing that holds the page's text. */
export function useSaveState(source?: SaveStateSource): AutosaveState {
  const { subscribe, getState } = source ?? use(EditorContext)?.editor.document.queue ?? noQueue;
  return useSyncExternalStore(subscribe, getState, getState);
}
