import { registerAccountCache } from '../../core/accountCaches';

/** Inline databases whose block was cut or deleted in this window, with the page that held each and what hides the notice of it. */
export const removedDatabases = new Map<string, { pageId: string; hideNotice: () => void }>();

registerAccountCache(() => removedDatabases.clear());

export const isRemovedDatabase = (databaseId: string): boolean => removedDatabases.has(databaseId);
