import { ApiError } from '../../core/backend/apiRequest';
import { PageService } from '../../data/pages/PageService';
import type { PageRecord } from '../../shared/records';

/** Deletes a page for ever. One that went with its parent a moment ago is deleted as well. */
export async function deleteForGood({ id }: PageRecord): Promise<void> {
  try {
    await PageService.deletePermanently(id);
  } catch (error) {
    if (!(error instanceof ApiError && error.status === 404)) throw error;
  }
}

/** Brings a page back; to the top level when its parent stays in the trash, where nobody would find it. */
export async function restore({ id, type, parent_id, teamspace_id }: PageRecord, trashed: ReadonlySet<string>) {
  await PageService.restoreFromTrash(id);
  if (type !== 'database_row' && parent_id && trashed.has(parent_id)) {
    await PageService.moveBlock(id, null, teamspace_id);
  }
}
