import type { UnsavedEdits } from './unsavedEdits';

/** The saving of one page's edits, while its editor is open and after that until everything is saved. */
export interface PageSave {
  getState(): { pendingCount: number };
  flushQueue(): Promise<boolean>;
  unsavedEdits(): UnsavedEdits | null;
  holdsField(key: string): boolean;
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

const hasSyncedEdits = (save: PageSave) =>
  save.unsavedEdits()?.blocks.some(({ payload }) => payload.type === 'synced_block') ?? false;

/**
 * Saves what was edited in a page a moment ago, so that loading it does not bring back the older text. A synced block
 * that was edited on another page may stand on this one too.
 */
export async function finishPageSave(pageId: string): Promise<void> {
  const awaited = [...saves].filter(
    ([id, save]) => save.getState().pendingCount > 0 && (id === pageId || hasSyncedEdits(save)),
  );
  if (awaited.length === 0) return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS);
  });
  await Promise.race([Promise.all(awaited.map(([, save]) => save.flushQueue())), timeout]);
  clearTimeout(timer);
}

export const findUnsavedEdits = (pageId: string): UnsavedEdits | null => saves.get(pageId)?.unsavedEdits() ?? null;

/** Whether the server may not have a value of the page yet, such as its title. */
export const isFieldUnsaved = (pageId: string, key: string): boolean => saves.get(pageId)?.holdsField(key) ?? false;
