import { ApiError } from '../../core/backend/apiRequest';
import { PageService } from '../../data/pages/PageService';
import type { PageRecord } from '../../shared/records';
import { titleOf } from './trashTexts';

/** Why the trash keeps a page, or leaves it alone, in a sentence for the user. */
export class TrashRefusal extends Error {}

/** Fails only when everything has ended, so that the trash can be read again then. */
async function finishAll(work: ReadonlyArray<Promise<unknown>>): Promise<void> {
  await Promise.allSettled(work);
  await Promise.all(work);
}

async function deletePagePermanently(page: PageRecord): Promise<void> {
  try {
    await PageService.deletePermanently(page.id, { onlyFromTrash: true });
  } catch (error) {
    const { status = 0, code = null } = error instanceof ApiError ? error : {};
    if (code === 'not_in_trash') {
      throw new TrashRefusal(`"${titleOf(page)}" was not deleted: it is no longer in the trash`);
    }
    if (code === 'changed_meanwhile') {
      throw new TrashRefusal(`"${titleOf(page)}" was deleted, except for what was changed meanwhile`);
    }
    // A page that was just deleted along with its parent counts as deleted.
    if (status !== 404) throw error;
  }
}

/** Deletes pages permanently, unless they were restored meanwhile. */
export const deletePages = (pages: readonly PageRecord[]): Promise<void> => finishAll(pages.map(deletePagePermanently));

/** The outermost page in the trash that holds this one, however far up. */
async function findTrashedAncestor({ id, parent_id }: PageRecord): Promise<string | null> {
  const { trashed_with } = parent_id ? await PageService.getPageViaApi(id, { includeChildren: false }) : {};
  return trashed_with && trashed_with !== id ? trashed_with : null;
}

async function restorePage(page: PageRecord, ancestorId: string | null): Promise<void> {
  if (ancestorId && page.type === 'database_row') {
    const holder = titleOf(await PageService.getPageViaApi(ancestorId, { includeChildren: false }));
    throw new TrashRefusal(`"${titleOf(page)}" can only return together with "${holder}". Restore "${holder}" first`);
  }
  // First, so that a failure between the two leaves the page in the trash, where it can be found.
  if (ancestorId) await PageService.moveBlock(page.id, null, page.teamspace_id);
  await PageService.restoreFromTrash(page.id);
}

/**
 * Restores pages; to the top level when a page above stays in the trash, where nobody would find them. Those that hold
 * others go first, so that the others keep their place.
 */
export async function restorePages(pages: readonly PageRecord[]): Promise<void> {
  let waiting = pages;
  while (waiting.length > 0) {
    const ids = new Set(waiting.map(({ id }) => id));
    const found = await Promise.all(
      waiting.map(async (page) => ({ page, ancestorId: await findTrashedAncestor(page) })),
    );
    const mustWait = ({ ancestorId }: { ancestorId: string | null }) => ancestorId !== null && ids.has(ancestorId);
    await finishAll(found.filter((one) => !mustWait(one)).map(({ page, ancestorId }) => restorePage(page, ancestorId)));
    waiting = found.filter(mustWait).map(({ page }) => page);
  }
}
