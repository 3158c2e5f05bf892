import { BackendClient } from '../../core/backend/BackendClient';
import { onMissedChanges, readAfterGaps } from '../../core/backend/missedChanges';
import { createSharedRequest } from '../../core/sharedRequest';
import { logger } from '../../shared/logger';
import { requireUserId } from '../currentUser';
import { subscribeToTable } from '../live/tableChanges';

/** A page that points at another one. */
export interface Backlink {
  source_page_id: string;
  source_block_id: string;
  source_page_title: string;
  /** An emoji or a picture's address. */
  source_page_icon: string;
  /** "mention", "relation" or another kind of link. */
  link_type: string;
}

const BACKLINK_CACHE_TTL_MS = 60_000;

const backlinks = createSharedRequest({
  lifetime: BACKLINK_CACHE_TTL_MS,
  keyOf: (pageId: string) => pageId,
  load: async (pageId: string): Promise<Backlink[]> => {
    const { data, error } = await BackendClient.rpc<Backlink[]>('get_backlinks', { target_page_id: pageId });
    if (error) {
      logger.error('[BacklinkService] Error fetching backlinks:', error);
      throw error;
    }
    const found = data ?? [];
    logger.debug('[BacklinkService] Fetched backlinks for:', pageId, 'count:', found.length);
    return found;
  },
});

async function getBacklinks(pageId: string, { skipCache = false }: { skipCache?: boolean } = {}): Promise<Backlink[]> {
  try {
    await requireUserId();
    return await (skipCache ? backlinks.refresh(pageId) : backlinks.get(pageId));
  } catch (error) {
    logger.error('[BacklinkService] Error in getBacklinks:', error);
    throw error;
  }
}

onMissedChanges(backlinks.clear);

const invalidationListeners = new Set<(pageId: string) => void>();

function invalidateCache(pageId: string): void {
  backlinks.forget(pageId);
  logger.debug('[BacklinkService] Cache invalidated for:', pageId);
  for (const listener of invalidationListeners) listener(pageId);
}

/**
 * Gives the new list when this window has added or removed a link to the page, as after leaving another page, and after a
 * gap in which others may have.
 */
function followOwnLinks(pageId: string, onChange: (backlinks: Backlink[]) => void): () => void {
  const listener = (changedId: string) => {
    if (changedId === pageId) getBacklinks(pageId).then(onChange, () => {});
  };
  invalidationListeners.add(listener);
  const stopReading = readAfterGaps(() => listener(pageId));
  return () => {
    invalidationListeners.delete(listener);
    stopReading();
  };
}

/** Gives the new list whenever a mention of the page comes or goes; a list that cannot be loaded is not given. */
function subscribeToBacklinks(pageId: string, onChange: (backlinks: Backlink[]) => void): () => void {
  const wanted = { channel: `backlinks-mentions-${pageId}`, table: 'mentions', filter: `target_id=eq.${pageId}` };
  const read = () => {
    backlinks.forget(pageId);
    getBacklinks(pageId, { skipCache: true }).then(onChange, () => {});
  };
  return subscribeToTable(wanted, read, (wasLost) => wasLost && read());
}

/** Which pages point at a page. */
export const BacklinkService = { getBacklinks, invalidateCache, followOwnLinks, subscribeToBacklinks };
