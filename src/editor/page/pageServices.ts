import type { AutosaveTelemetry } from '../../data/autosave/autosaveQueue';
import { openAutosaveQueue } from '../../data/autosave/autosaveQueues';
import { moveToTrashFrom, restoreFromTrash, updatePage } from '../../data/pages/pageWrites';
import { logger } from '../../shared/logger';
import { lastSeenRowSchema } from '../properties/useRowSchema';
import type { DatabaseTrash } from './pageSaving';

/** The services that an open page depends on. */
export interface PageServices {
  openQueue: typeof openAutosaveQueue;
  databases: DatabaseTrash;
  /** Never rejects, and does not wait for the server once they were seen: what is typed meanwhile would be unguarded. */
  getDatabaseSchema(databaseId: string): Promise<unknown>;
}

export const pageServices: PageServices = {
  openQueue: openAutosaveQueue,
  databases: {
    moveToTrash: (id, pageId) => moveToTrashFrom(pageId, id),
    restoreFromTrash,
    moveBelow: (id, pageId) => updatePage(id, { parent_id: pageId }),
  },
  getDatabaseSchema: lastSeenRowSchema,
};

export const saveTelemetry: AutosaveTelemetry = {
  onSuccess: (commit) => logger.debug('[NotionPage] Saved:', commit),
  onRetry: (attempt) => logger.warn('[NotionPage] Retrying a save:', attempt),
};
