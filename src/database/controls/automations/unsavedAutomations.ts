import { createStore } from 'zustand/vanilla';
import { registerAccountDraft } from '../../../core/accountCaches';
import { setLeaveGuard } from '../../../data/autosave/leaveGuard';
import type { DatabaseAutomation } from '../../../shared/automationRecords';

export interface UnsavedAutomation {
  /** As it was when somebody began to change it. */
  opened: DatabaseAutomation;
  edits: Partial<DatabaseAutomation>;
}

/** What was changed and not saved yet, by database. It outlives the menu, which the Back button closes unasked. */
export const unsavedAutomations = createStore<ReadonlyMap<string, UnsavedAutomation>>(() => new Map());

unsavedAutomations.subscribe((drafts) => setLeaveGuard(unsavedAutomations, drafts.size > 0));

registerAccountDraft(unsavedAutomations.getState, (drafts = new Map()) => unsavedAutomations.setState(drafts, true));

export function keepUnsavedAutomation(databaseId: string, draft: UnsavedAutomation): void {
  unsavedAutomations.setState((drafts) => new Map(drafts).set(databaseId, draft), true);
}

export function dropUnsavedAutomation(databaseId: string): void {
  unsavedAutomations.setState((drafts) => new Map([...drafts].filter(([id]) => id !== databaseId)), true);
}
