import { ApiError } from '../../core/backend/apiRequest';
import { PageService } from '../../data/pages/PageService';
import type { PageRecord } from '../../shared/records';

/** Deletes a page permanently. A page that was just deleted along with its parent counts as deleted. */
export async function deletePermanently({ id }: PageRecord): Promise<void> {
  try {
    await PageService.deletePermanently(id);
  } catch (error) {
    if (!(error instanceof ApiError && error.status === 404)) throw error;
  }
}

/** Restores a page; to the top level when its parent stays in the trash, where nobody would find it. */
export async function restorePageFromTrash(
  { id, type, parent_id, teamspace_id }: PageRecord,
  trashed: ReadonlySet<string>,
) {
  await PageService.restoreFromTrash(id);
  if (type !== 'database_row' && parent_id && trashed.has(parent_id)) {
    await PageService.moveBlock(id, null, teamspace_id);
  }
}
