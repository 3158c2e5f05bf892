import type { UnsavedEdits } from './unsavedEdits';

/** The saving of one page's edits, while its editor is open and after that until everything is saved. */
export interface PageSave {
  getState(): { pendingCount: number };
  flushQueue(): Promise<boolean>;
  unsavedEdits(): UnsavedEdits | null;
}

/** Loading a page waits no longer than this for its edits; those that are unsaved then are applied to the loaded page. */
const LONGEST_WAIT_MS = 5000;

const saves = new Map<string, PageSave>();

export function registerPageSave(pageId: string, save: PageSave): void {
  saves.set(pageId, save);
}

export function removePageSave(pageId: string, save: PageSave): void {
  if (saves.get(pageId) === save) saves.delete(pageId);
}

/** Saves what was edited in a page a moment ago, so that loading it does not bring back the older text. */
export async function finishPageSave(pageId: string): Promise<void> {
  const save = saves.get(pageId);
  if (!save || save.getState().pendingCount === 0) return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS);
  });
  await Promise.race([save.flushQueue(), timeout]);
  clearTimeout(timer);
}

export const findUnsavedEdits = (pageId: string): UnsavedEdits | null => saves.get(pageId)?.unsavedEdits() ?? null;
