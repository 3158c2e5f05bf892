import type { UnsavedEdits } from './unsavedEdits';

/** A page whose editor is gone while edits are still being saved. */
export interface OpenSave {
  /** Tries again at once when the last attempt failed. */
  retry(): void;
  /** Resolves when no save is running any more. */
  settled(): Promise<void>;
  unsavedEdits(): UnsavedEdits | null;
}

/** Loading a page waits no longer than this for its last save; what is unsaved then is laid over the loaded page. */
const LONGEST_WAIT_MS = 5000;

const openSaves = new Map<string, OpenSave>();

export function registerOpenSave(pageId: string, save: OpenSave): void {
  openSaves.set(pageId, save);
}

export function removeOpenSave(pageId: string): void {
  openSaves.delete(pageId);
}

/** Waits for the last save of a page that was left a moment ago. */
export async function waitForOpenSave(pageId: string): Promise<void> {
  const save = openSaves.get(pageId);
  if (!save) return;
  save.retry();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const enough = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS);
  });
  await Promise.race([save.settled(), enough]);
  clearTimeout(timer);
}

export const findUnsavedEdits = (pageId: string): UnsavedEdits | null => openSaves.get(pageId)?.unsavedEdits() ?? null;
