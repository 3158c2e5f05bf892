import { registerAccountCache } from '../core/accountCaches';
import { BackendClient } from '../core/backend/BackendClient';
import { logger } from '../core/logger';
import type { JsonRecord } from './records';

/** For so long a block without copies is not asked about again: the question comes after every saved edit. */
const NO_COPIES_LIFETIME_MS = 60_000;
const IDS_PER_REQUEST = 100;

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
  return data ?? [];
}

async function hasSyncedInstances(blockId: string): Promise<boolean> {
  return (await getSyncedInstances(blockId)).length > 0;
}

/** Those of the blocks that have copies. The answer "none" holds for a while: the question follows every save. */
async function findSources(blockIds: readonly string[]): Promise<Set<string>> {
  const now = Date.now();
  const asked = blockIds.filter((id) => (withoutCopiesUntil.get(id) ?? 0) <= now);
  const sources = new Set<string>();
  for (let start = 0; start < asked.length; start += IDS_PER_REQUEST) {
    const { data, error } = await BackendClient.from<{ source_block_id: string }>('synced_blocks')
      .select('source_block_id')
      .in('source_block_id', asked.slice(start, start + IDS_PER_REQUEST))
      .eq('is_original', false);
    if (error) throw error;
    for (const { source_block_id } of data ?? []) sources.add(source_block_id);
  }
  for (const id of asked) if (!sources.has(id)) withoutCopiesUntil.set(id, now + NO_COPIES_LIFETIME_MS);
  return sources;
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
export const SyncedBlockService = { getSyncedInstances, hasSyncedInstances, findSources, propagateChanges };
