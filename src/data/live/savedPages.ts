import type { PageRecord } from '../../shared/records';

/** Gets the page without its text. */
type Listener = (page: PageRecord) => void;

const listeners = new Set<Listener>();

/** Calls back for each page that was saved, in this window or elsewhere, until the returned function is called. */
export function onPageSaved(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function reportSavedPage(page: PageRecord): void {
  for (const listener of listeners) listener(page);
}
