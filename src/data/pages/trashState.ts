import { ApiError } from '../../core/backend/apiRequest';
import { logger } from '../../shared/logger';
import { findDocument, shownPageIds } from './openPages';
import { getPageViaApi } from './pageApi';

/** Asks the server whether the open pages are in the trash: one goes there with any of its ancestors. */
export async function refreshTrashState(): Promise<void> {
  const refresh = async (pageId: string) => {
    try {
      const { in_trash = false, trashed_with = null } = await getPageViaApi(pageId, { includeChildren: false }).catch(
        (error: unknown) => {
          if (error instanceof ApiError && error.status === 404) return { in_trash: true, trashed_with: null };
          throw error;
        },
      );
      findDocument(pageId)?.show((page) => ({ ...page, in_trash, trashed_with }));
    } catch (error) {
      logger.warn('[openPages] Could not check whether a page is in the trash:', pageId, error);
    }
  };
  await Promise.all(shownPageIds().map(refresh));
}
