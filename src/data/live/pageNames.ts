type Listener = (pageId: string, title: string) => void;

const listeners = new Set<Listener>();

/** Calls back for each page that was saved, in this window or elsewhere, until the returned function is called. */
export function onPageSaved(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function reportSavedPage(pageId: string, title: string): void {
  for (const listener of listeners) listener(pageId, title);
}
