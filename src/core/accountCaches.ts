const resets = new Set<() => void>();

/** Registers what must be forgotten when another user, or nobody, is signed in. Returns its remover. */
export function registerAccountCache(reset: () => void): () => void {
  resets.add(reset);
  return () => resets.delete(reset);
}

/** Run by the session layer whenever the id of the signed-in user changes. */
export function resetAccountCaches(): void {
  for (const reset of resets) reset();
}
