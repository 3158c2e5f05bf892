import { blocksToJson } from '../../shared/blocks/blockIdentity';
import { copyBlocks } from '../../shared/copyBlocks';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import { makeOnce } from '../autosave/reconnect';
import type { PageDocument } from './pageDocument';
import { createPage } from './pageWrites';

/**
 * Saves what this window shows of a page that the server no longer has as a new page, at the top: its parent may be gone
 * too.
 */
export async function createReplacementPage(gone: PageDocument): Promise<PageRecord> {
  const { edits } = gone;
  const created = await makeOnce(({ name: request_id }) =>
    createPage({
      request_id,
      type: 'page',
      title: extractTitle(gone.page),
      icon: gone.page.icon,
      content: blocksToJson(copyBlocks(gone.blocks)),
    }),
  );
  await gone.queue.flushQueue();
  // More may have been typed meanwhile.
  if (gone.edits === edits) gone.queue.discard();
  return created;
}
