import { registerAccountCache } from '../core/accountCaches';
import { BackendClient } from '../core/backend/BackendClient';
import { logger } from '../core/logger';
import type { JsonRecord } from './records';

/** For so long a block without copies is not asked about again: the question comes after every saved edit. */
const NO_COPIES_LIFETIME_MS = 60_000;

const withoutCopiesUntil = new Map<string, number>();
registerAccountCache(() => withoutCopiesUntil.clear());

/** The copies of a source block; none when they cannot be listed. */
async function getSyncedInstances(sourceBlockId: string): Promise<JsonRecord[]> {
  const { data, error } = await BackendClient.rpc<JsonRecord[]>('get_synced_instances', {
    p_source_block_id: sourceBlockId,
  });
  if (error) {
    logger.error('[SyncedBlockService] Error getting synced instances:', error);
    return [];
  }
  const instances = data ?? [];
  if (instances.length > 0) withoutCopiesUntil.delete(sourceBlockId);
  else withoutCopiesUntil.set(sourceBlockId, Date.now() + NO_COPIES_LIFETIME_MS);
  return instances;
}

async function hasSyncedInstances(blockId: string): Promise<boolean> {
  if ((withoutCopiesUntil.get(blockId) ?? 0) > Date.now()) return false;
  return (await getSyncedInstances(blockId)).length > 0;
}

/** Writes a source's new state into its copies; gives how many there were. */
async function propagateChanges(sourceBlockId: string, content?: unknown, properties?: unknown): Promise<number> {
  const { data, error } = await BackendClient.rpc<number>('sync_block_content', {
    p_source_block_id: sourceBlockId,
    p_content: content === undefined || content === null ? null : JSON.stringify({ content }),
    p_properties: properties ?? null,
  });
  if (error) {
    logger.error('[SyncedBlockService] Error propagating changes:', error);
    throw error;
  }
  logger.debug('[SyncedBlockService] Propagated changes to instances:', data);
  return data ?? 0;
}

/** Blocks that show the content of a source block elsewhere. */
export const SyncedBlockService = { getSyncedInstances, hasSyncedInstances, propagateChanges };
