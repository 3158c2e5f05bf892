import type { AutosaveTelemetry } from '../../data/autosave/autosaveQueue';
import { openAutosaveQueue } from '../../data/autosave/autosaveQueues';
import { getDatabaseSchema } from '../../data/databases/databaseSchemas';
import { moveToTrash, restoreFromTrash, updatePage } from '../../data/pages/pageWrites';
import { logger } from '../../shared/logger';
import type { DatabaseTrash } from './pageSaving';

/** The services that an open page depends on. */
export interface PageServices {
  openQueue: typeof openAutosaveQueue;
  databases: DatabaseTrash;
  getDatabaseSchema(databaseId: string): Promise<unknown>;
}

export const pageServices: PageServices = {
  openQueue: openAutosaveQueue,
  databases: { moveToTrash, restoreFromTrash, moveBelow: (id, pageId) => updatePage(id, { parent_id: pageId }) },
  getDatabaseSchema,
};

export const saveTelemetry: AutosaveTelemetry = {
  onSuccess: (commit) => logger.debug('[NotionPage] Saved:', commit),
  onRetry: (attempt) => logger.warn('[NotionPage] Retrying a save:', attempt),
};
