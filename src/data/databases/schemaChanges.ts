const listeners = new Set<(databaseId: string) => void>();

/** Tells caches that depend on a database's properties, such as those of relations, that these changed. */
export function onDatabaseSchemaChanged(listener: (databaseId: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Invalidates what is cached of a database's properties, including requests in flight. */
export function invalidateSchemaCaches(databaseId: string): void {
  for (const listener of listeners) listener(databaseId);
}
