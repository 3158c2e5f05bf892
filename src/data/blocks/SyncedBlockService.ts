import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import { normalizeBlockContent } from '../../shared/blockContent';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, JsonRecord } from '../../shared/records';
import { storableJson } from '../../shared/storableJson';
import { requireUserId } from '../currentUser';
import { subscribeToTable } from '../live/tableChanges';
import { logged } from '../logged';
import { getPageViaApi } from '../pages/pageApi';
import { isPageLocked, isPageTrashed } from '../pages/pageFlags';
import { isUpdateConflict, updatePage } from '../pages/pageWrites';

/** Which source a block is an instance of; the source has such a record of its own. */
export interface SyncedBlockLink {
  id: string;
  source_block_id: string;
  instance_block_id: string;
  instance_page_id: string | null;
  is_original: boolean;
  created_by: string;
}

/** How long "this block has no copies" is cached: it is checked after every saved edit. */
const NO_COPIES_LIFETIME_MS = 60_000;

const ANNOUNCE_ATTEMPTS = 3;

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

/** The blocks among these that have copies. Negative results are cached, as this runs after every save. */
async function findSources(blockIds: readonly string[]): Promise<Set<string>> {
  const now = Date.now();
  const asked = blockIds.filter((id) => (withoutCopiesUntil.get(id) ?? 0) <= now);
  const sources = new Set<string>();
  for (const ids of chunksOf(asked, IDS_PER_REQUEST)) {
    const { data, error } = await BackendClient.from<{ source_block_id: string }>('synced_blocks')
      .select('source_block_id')
      .in('source_block_id', ids)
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

const blocks = () => BackendClient.from<BlockRecord>('blocks');
const links = () => BackendClient.from<SyncedBlockLink>('synced_blocks');

/** Null for a block without a link. A failed read is raised: it must not pass for a block that follows nothing. */
async function getSyncInfo(blockId: string): Promise<SyncedBlockLink | null> {
  const { data, error } = await links().select('*').eq('instance_block_id', blockId).maybeSingle();
  if (!error) return data;
  logger.error('[SyncedBlockService] Error getting sync info:', error);
  throw error;
}

async function addLink(link: Omit<SyncedBlockLink, 'id'>): Promise<SyncedBlockLink> {
  const { data, error } = await links().upsert(link, { onConflict: 'instance_block_id' }).select('*').single();
  if (error || !data) throw error ?? new Error('The new link was not returned');
  return data;
}

/** Original and copies share the ids of their lines, so a page can hold only one of them. */
async function checkTargetPage(source: BlockRecord, pageId: string): Promise<void> {
  const page = await getPageViaApi(pageId);
  if (isPageTrashed(page)) throw new Error('Restore that page before copying a block to it.');
  if (isPageLocked(page)) throw new Error('Unlock that page before copying a block to it.');
  const lines = normalizeBlockContent(asRecord(source.properties).children);
  const hasLine = lines.some(({ id }) => page.content?.includes(JSON.stringify(id)));
  if (hasLine || source.parent_id === pageId) throw new Error('That page already shows this block.');
}

/** Saves a page's text with its newest rows, so that the editors in which it is open show them. */
async function announceNewBlock(pageId: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      const { content, updated_at } = await getPageViaApi(pageId);
      await updatePage(pageId, { content, expected_updated_at: updated_at });
      return;
    } catch (error) {
      if (isUpdateConflict(error) && attempt < ANNOUNCE_ATTEMPTS) continue;
      logger.warn('[SyncedBlockService] The new copy shows when its page is next loaded:', error);
      return;
    }
  }
}

/** Puts a block at the end of another page that shows the same lines as the source from now on. */
function createSyncedCopy(
  sourceBlockId: string,
  targetPageId: string,
  position?: number | null,
): Promise<SyncedBlockLink> {
  return logged('[SyncedBlockService] Error creating synced copy:', async () => {
    const userId = await requireUserId();
    const { data: source, error } = await blocks().select('*').eq('id', sourceBlockId).maybeSingle();
    if (error) throw error;
    if (!source) throw new Error('Source block not found');
    await checkTargetPage(source, targetPageId);

    const copyId = generateUuid();
    const copied = await blocks()
      .upsert({
        id: copyId,
        type: 'synced_block',
        parent_id: targetPageId,
        properties: { ...asRecord(source.properties), synced_from: sourceBlockId },
        content: source.content ?? null,
        children: source.children ?? null,
        position: position ?? 0,
        created_by: userId,
        last_edited_by: userId,
      })
      .select('id')
      .single();
    if (copied.error) throw copied.error;

    const original = await links().select('id').eq('source_block_id', sourceBlockId).eq('is_original', true).limit(1);
    if (original.error) throw original.error;
    const common = { source_block_id: sourceBlockId, created_by: userId };
    if ((original.data ?? []).length === 0) {
      await addLink({
        ...common,
        instance_block_id: sourceBlockId,
        instance_page_id: source.parent_id,
        is_original: true,
      });
    }
    const link = await addLink({
      ...common,
      instance_block_id: copyId,
      instance_page_id: targetPageId,
      is_original: false,
    });
    withoutCopiesUntil.delete(sourceBlockId);
    await announceNewBlock(targetPageId);
    logger.debug('[SyncedBlockService] Created synced copy:', copyId, 'from:', sourceBlockId);
    return link;
  });
}

/** Makes a copy an ordinary block. The block changes first: without its link it could never be unlinked again. */
function unlinkInstance(blockId: string): Promise<true> {
  return logged('[SyncedBlockService] Error unlinking instance:', async () => {
    const info = await getSyncInfo(blockId);
    if (!info) throw new Error('Block is not a synced instance');
    if (info.is_original) throw new Error('Cannot unlink the original block');

    const stored = await blocks().select('properties').eq('id', blockId).single();
    if (stored.error) throw stored.error;
    const { synced_from: _source, ...properties } = asRecord(stored.data?.properties);
    const changed = await blocks()
      .update({ type: 'paragraph', properties: storableJson(properties), updated_at: new Date().toISOString() })
      .eq('id', blockId);
    if (changed.error) throw changed.error;

    const { error } = await links().delete().eq('instance_block_id', blockId);
    if (error) throw error;
    logger.debug('[SyncedBlockService] Unlinked instance:', blockId);
    return true as const;
  });
}

/** Tells whenever a link of a source comes, changes or goes, and when one may have while there was no connection. */
function subscribeToSyncChanges(sourceBlockId: string, onChange: (changed: true) => void): () => void {
  const wanted = { table: 'synced_blocks', filter: `source_block_id=eq.${sourceBlockId}` };
  const tell = () => onChange(true);
  return subscribeToTable({ channel: `sync-${sourceBlockId}`, ...wanted }, tell, tell);
}

/** Blocks that show the content of a source block elsewhere. */
export const SyncedBlockService = {
  createSyncedCopy,
  getSyncedInstances,
  findSources,
  getSyncInfo,
  propagateChanges,
  unlinkInstance,
  subscribeToSyncChanges,
};
