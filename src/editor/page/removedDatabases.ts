import { registerAccountCache } from '../../core/accountCaches';

/** Inline databases whose block was cut or deleted in this window, with the page that held each. */
export const removedDatabases = new Map<string, { pageId: string }>();

registerAccountCache(() => removedDatabases.clear());

export const isRemovedDatabase = (databaseId: string): boolean => removedDatabases.has(databaseId);
