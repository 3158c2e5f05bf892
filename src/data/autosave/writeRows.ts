import { dequal } from 'dequal';
import type { RowChanges } from '../../shared/blocks/rowChanges';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { BlockService, preserveIconAndCover } from '../blocks/BlockService';
import { SyncedBlockService } from '../blocks/SyncedBlockService';

/** Block types with a screen of their own, where all changes of a stored one are made. */
const OWN_SCREEN = new Set(['page', 'database', 'database_row']);

async function propagateToSyncedCopies(rows: RowChanges['upsert']): Promise<void> {
  try {
    const sources = await SyncedBlockService.findSources(rows.map(({ id }) => id));
    for (const { id, properties } of rows) {
      if (sources.has(id)) await SyncedBlockService.propagateChanges(id, undefined, properties);
    }
  } catch (error) {
    logger.warn('[useAutosaveQueue] Failed to propagate synced block changes:', error);
  }
}

/**
 * Writes the rows of a page's blocks by themselves, for a server that does not take them along with the text. May be sent
 * twice: a lost reply says nothing about them.
 */
export async function writeRows({ upsert, remove }: RowChanges, pageId: string): Promise<void> {
  const ids = [...upsert.map(({ id }) => id), ...remove];
  if (ids.length === 0) return;
  const stored = new Map((await BlockService.findBlocks(ids)).map((block) => [block.id, block]));
  const missing = upsert.filter(({ id }) => !stored.has(id));
  if (missing.length > 0) await BlockService.createBlocks(missing.map((row) => ({ ...row, parentId: pageId })));
  const changed = upsert.flatMap(({ id, type, properties }) => {
    const block = stored.get(id);
    if (!block || OWN_SCREEN.has(block.type)) return [];
    const next = { ...block, type, properties: asRecord(preserveIconAndCover(properties, block.properties)) };
    return dequal(next, block) ? [] : [next];
  });
  if (changed.length > 0) await BlockService.replaceBlocks(changed);
  await propagateToSyncedCopies(changed);
  const removed = remove.filter((id) => !OWN_SCREEN.has(stored.get(id)?.type ?? ''));
  if (removed.length > 0) await BlockService.deleteBlocks(removed);
}
