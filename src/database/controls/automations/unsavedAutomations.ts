import { createStore } from 'zustand/vanilla';
import { registerAccountDraft } from '../../../data/autosave/accountDrafts';
import type { DatabaseAutomation } from '../../../shared/automationRecords';

export interface UnsavedAutomation {
  /** As it was when somebody began to change it. */
  opened: DatabaseAutomation;
  edits: Partial<DatabaseAutomation>;
}

/** What was changed and not saved yet, by database. It outlives the menu, which the Back button closes unasked. */
export const unsavedAutomations = createStore<ReadonlyMap<string, UnsavedAutomation>>(() => new Map());

const noteChange = registerAccountDraft<ReadonlyMap<string, UnsavedAutomation>, [string, UnsavedAutomation]>(
  'automations',
  {
    read: unsavedAutomations.getState,
    show: (drafts = new Map()) => unsavedAutomations.setState(drafts, true),
    pack: (drafts) => [...drafts],
    unpack: (entries) => new Map(entries),
  },
);
unsavedAutomations.subscribe(noteChange);

export function keepUnsavedAutomation(databaseId: string, draft: UnsavedAutomation): void {
  unsavedAutomations.setState((drafts) => new Map(drafts).set(databaseId, draft), true);
}

export function dropUnsavedAutomation(databaseId: string): void {
  unsavedAutomations.setState((drafts) => new Map([...drafts].filter(([id]) => id !== databaseId)), true);
}
