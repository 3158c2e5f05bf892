import type { AutosaveState } from '../../data/autosaveQueue';
import { holdAutosaveQueue, openAutosaveQueue } from '../../data/autosaveQueues';
import { getDatabaseSchema } from '../../data/databaseSchemas';
import { moveToTrash, restoreFromTrash } from '../../data/pageWrites';
import type { DatabaseKeeper } from './pageSaving';
import type { SaveQueue } from './saveQueue';

/** The queue of an open page. */
export interface PageQueue extends SaveQueue {
  getState(): AutosaveState;
  subscribe(listener: () => void): () => void;
  /** Called while the page is open; the result gives the queue back, and what is left in it is saved. */
  hold(): () => void;
}

/** What an open page needs of the world outside this screen. */
export interface PageServices {
  openQueue(pageId: string, userId: string): PageQueue;
  databases: DatabaseKeeper;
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
      hold: () => holdAutosaveQueue(queue, userId),
    };
  },
  databases: { moveToTrash, restoreFromTrash },
  getDatabaseSchema,
};
