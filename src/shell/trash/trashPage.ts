import { getPageReaders } from '../../data/pages/pageReaders';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { mayTrashPage, movePageToTrash, notify } from '../pages';
import { openDialog } from '../sidebar/sidebarStore';

export async function trashWithNotice(page: PageRecord): Promise<void> {
  if (await movePageToTrash(page.id)) notify(`Moved "${page.title || 'Untitled'}" to trash.`, 'success');
}

/** For a menu: moves a page to the trash at once, and asks first only where columns of other databases would lack something. */
export async function trashPage(page: PageRecord): Promise<void> {
  if (!mayTrashPage(page)) return;
  const readers = await getPageReaders(page.id).catch((error: unknown) => {
    logger.warn('Could not look for what reads a page:', error);
    return [];
  });
  if (readers.length > 0) openDialog({ kind: 'trash', page, readers });
  else await trashWithNotice(page);
}
