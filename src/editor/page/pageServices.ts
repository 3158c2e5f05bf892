import type { AutosaveState } from '../../data/autosave/autosaveQueue';
import { holdAutosaveQueue, openAutosaveQueue, pageTextOf } from '../../data/autosave/autosaveQueues';
import { getDatabaseSchema } from '../../data/databases/databaseSchemas';
import type { OpenText } from '../../data/pages/pageText';
import { moveToTrash, restoreFromTrash } from '../../data/pages/pageWrites';
import type { DatabaseTrash } from './pageSaving';
import type { SaveQueue } from './saveQueue';

/** The queue of an open page. */
export interface PageQueue extends SaveQueue {
  getState(): AutosaveState;
  subscribe(listener: () => void): () => void;
  /** Called while the page is open; the returned function releases the queue and saves what is left in it. */
  hold(text?: OpenText): () => void;
  /** The editor shows a text that was just loaded. */
  markTextSynced(): void;
}

/** The services that an open page depends on. */
export interface PageServices {
  openQueue(pageId: string, userId: string): PageQueue;
  databases: DatabaseTrash;
  getDatabaseSchema(databaseId: string): Promise<unknown>;
}

export const pageServices: PageServices = {
  openQueue: (pageId, userId) => {
    const queue = openAutosaveQueue(pageId, userId);
    const { enqueueBlockCreation, enqueueBlockUpdate, enqueueBlockDeletion, enqueuePageMetaUpdate, flushQueue } = queue;
    return {
      enqueueBlockCreation,
      enqueueBlockUpdate,
      enqueueBlockDeletion,
      enqueuePageMetaUpdate,
      flushQueue,
      getState: queue.getState,
      subscribe: queue.subscribe,
      hold: (text) => holdAutosaveQueue(queue, userId, text),
      markTextSynced: () => pageTextOf(queue)?.markSynced(),
    };
  },
  databases: { moveToTrash, restoreFromTrash },
  getDatabaseSchema,
};
