import { asRecord, isPlainRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { BlockService, preserveIconAndCover, type StoredBlock } from '../blocks/BlockService';
import { isBlockCreateConflict } from '../blocks/blockErrors';
import { SyncedBlockService } from '../blocks/SyncedBlockService';
import { diffBlockCreatePayload } from './autosaveRules';

/** A block as an edit left it: all of a new block, the changed columns of a stored one. */
export interface BlockChange {
  blockId: string;
  operation: 'create' | 'update';
  payload: JsonRecord;
  /** A new block that may be stored already: its create was tried before, or it takes back a deletion. */
  mayExist?: boolean;
}

export interface BlockChanges {
  written: readonly BlockChange[];
  removed: readonly string[];
}

/** Block types that are also edited on their own screen: only their changed columns are written. */
const OWN_SCREEN = new Set(['page', 'database', 'database_row']);

function toInput({ blockId, payload }: BlockChange, pageId: string) {
  return {
    id: blockId,
    type: nonEmptyText(payload.type) ?? 'paragraph',
    parentId: nonEmptyText(payload.parentId) ?? pageId,
    databaseId: nonEmptyText(payload.databaseId),
    properties: asRecord(payload.properties),
  };
}

async function create(changes: readonly BlockChange[], pageId: string): Promise<void> {
  if (changes.length > 0) await BlockService.createBlocks(changes.map((change) => toInput(change, pageId)));
}

/** The stored block with the change applied; null when nothing differs. */
function changedBlock(stored: StoredBlock, { payload }: BlockChange): StoredBlock | null {
  const { type, properties, parent_id: parentId, database_id: databaseId } = stored;
  const patch = diffBlockCreatePayload(
    { type, properties, parentId, databaseId },
    {
      type: nonEmptyText(payload.type) ?? type,
      properties: isPlainRecord(payload.properties) ? preserveIconAndCover(payload.properties, properties) : properties,
      parentId: nonEmptyText(payload.parentId) ?? parentId,
      databaseId: nonEmptyText(payload.databaseId) ?? databaseId,
    },
  );
  return Object.keys(patch).length > 0 ? { ...stored, ...patch } : null;
}

/** Another window deleted the block that this one still shows. It is created again where possible; the page's content keeps its text either way. */
function canRecreate({ blockId, payload }: BlockChange): boolean {
  if (typeof payload.type === 'string' && payload.type !== 'database') return true;
  logger.warn('[useAutosaveQueue] The block is gone; only the page keeps its text:', blockId);
  return false;
}

async function upsertBlocks(changes: readonly BlockChange[], pageId: string): Promise<void> {
  const found = await BlockService.findBlocks(changes.map(({ blockId }) => blockId));
  const stored = new Map(found.map((block) => [block.id, block]));
  const missing: BlockChange[] = [];
  const changed: StoredBlock[] = [];
  for (const change of changes) {
    const { blockId, operation, payload } = change;
    const block = stored.get(blockId);
    if (blockId === pageId || (block && OWN_SCREEN.has(block.type))) {
      const properties = { ...block?.properties, ...asRecord(payload.properties) };
      await BlockService.updateBlock(blockId, operation === 'create' ? { properties } : payload);
    } else if (!block) {
      if (operation === 'create' || canRecreate(change)) missing.push(change);
    } else {
      const next = changedBlock(block, change);
      if (next) changed.push(next);
    }
  }
  await create(missing, pageId);
  if (changed.length > 0) await BlockService.replaceBlocks(changed);
}

async function propagateToSyncedCopies(changes: readonly BlockChange[]): Promise<void> {
  try {
    const sources = await SyncedBlockService.findSources(changes.map(({ blockId }) => blockId));
    for (const { blockId, payload } of changes) {
      if (sources.has(blockId)) await SyncedBlockService.propagateChanges(blockId, payload.content, payload.properties);
    }
  } catch (error) {
    logger.warn('[useAutosaveQueue] Failed to propagate synced block changes:', error);
  }
}

/** May be sent twice: a lost reply says nothing about the rows. */
async function write(changes: readonly BlockChange[], pageId: string): Promise<void> {
  const isNew = ({ operation, mayExist }: BlockChange) => operation === 'create' && !mayExist;
  let rest = changes.filter((change) => !isNew(change));
  try {
    await create(changes.filter(isNew), pageId);
  } catch (error) {
    if (!isBlockCreateConflict(error)) throw error;
    rest = [...changes];
  }
  if (rest.length === 0) return;
  await upsertBlocks(rest, pageId);
  await propagateToSyncedCopies(rest.filter(({ operation }) => operation === 'update'));
}

/** A database is edited on its own screen as well, so an update of its row is never sent as a whole row. */
const isWholeRow = ({ operation, payload: { type } }: BlockChange) =>
  typeof type === 'string' && (operation === 'create' || !OWN_SCREEN.has(type));

/** The block changes as a field of the page's update request, which stores them in the same transaction. */
export function toPagePatch({ written, removed }: BlockChanges): JsonRecord {
  const upsert = written
    .filter(isWholeRow)
    .map(({ blockId, payload }) => ({ id: blockId, type: payload.type, properties: asRecord(payload.properties) }));
  return upsert.length + removed.length > 0 ? { block_changes: { upsert, remove: removed } } : {};
}

/**
 * Writes what the page's update request did not, if there was one. A server that does not know `block_changes` has stored
 * none of them; one that does has also brought them to the synced copies.
 */
export async function finishBlockChanges(
  { written, removed }: BlockChanges,
  pageId: string,
  reply: unknown,
): Promise<void> {
  const areSaved = asRecord(reply).block_changes_saved === true;
  const rest = areSaved ? written.filter((change) => !isWholeRow(change)) : written;
  if (rest.length > 0) await write(rest, pageId);
  if (!areSaved && removed.length > 0) await BlockService.deleteBlocks(removed);
}
