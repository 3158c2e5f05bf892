const listeners = new Set<() => void>();

/** Calls back when the live feed may have missed changes, as after a lost connection, until the returned function is called. */
export function onMissedChanges(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function reportMissedChanges(): void {
  for (const listener of listeners) listener();
}
