import { readAfterGaps } from '../../core/backend/missedChanges';
import type { PageRecord } from '../../shared/records';

/** Gets the page without its text. */
type Listener = (page: PageRecord) => void;

const listeners = new Set<Listener>();

/**
 * Calls back for each page that was saved, in this window or elsewhere, until the returned function is called. After a gap
 * in which nobody told of them, `read` has to find out.
 */
export function onPageSaved(listener: Listener, read: () => void): () => void {
  listeners.add(listener);
  const stopReading = readAfterGaps(read);
  return () => {
    listeners.delete(listener);
    stopReading();
  };
}

export function reportSavedPage(page: PageRecord): void {
  for (const listener of listeners) listener(page);
}
