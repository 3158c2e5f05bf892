import { registerAccountCache } from '../../core/accountCaches';

interface RemovedDatabase {
  /** The page that held it. */
  pageId: string;
  hideNotice: () => void;
}

/** Inline databases whose block was cut or deleted in this window. */
export const removedDatabases = new Map<string, RemovedDatabase>();

registerAccountCache(() => removedDatabases.clear());

export const isRemovedDatabase = (databaseId: string): boolean => removedDatabases.has(databaseId);
