import { logger } from '../core/logger';
import { diffBlockCreatePayload } from './autosaveRules';
import { type BlockInput, BlockService, preserveIconAndCover } from './BlockService';
import { isBlockCreateConflict, isMissingRowError } from './blockErrors';
import type { BlockRecord, JsonRecord } from './records';
import { SyncedBlockService } from './SyncedBlockService';

export type StoredBlockInput = BlockInput & { id: string };

/** How the autosave queue writes blocks. Each write may be sent twice: a lost reply says nothing about the row. */
export interface BlockWriter {
  /** Stores blocks as given; one that is stored already is brought to that state. */
  create(inputs: readonly StoredBlockInput[], mayExist: boolean): Promise<void>;
  update(blockId: string, patch: JsonRecord, pageId: string): Promise<void>;
  /** Blocks that are gone already count as deleted. */
  remove(blockIds: readonly string[]): Promise<void>;
}

async function bringToState(stored: BlockRecord, input: StoredBlockInput): Promise<void> {
  const patch = diffBlockCreatePayload(
    { type: stored.type, properties: stored.properties, parentId: stored.parent_id, databaseId: stored.database_id },
    { ...input, properties: preserveIconAndCover(input.properties ?? {}, stored.properties) },
  );
  if (Object.keys(patch).length > 0) await BlockService.updateBlock(input.id, patch);
}

async function create(inputs: readonly StoredBlockInput[], mayExist: boolean): Promise<void> {
  if (!mayExist) {
    try {
      return await BlockService.createBlocks(inputs);
    } catch (error) {
      if (!isBlockCreateConflict(error)) throw error;
    }
  }
  const stored = new Map((await BlockService.findBlocks(inputs.map(({ id }) => id))).map((block) => [block.id, block]));
  const missing = inputs.filter(({ id }) => !stored.has(id));
  if (missing.length > 0) await BlockService.createBlocks(missing);
  for (const input of inputs) {
    const block = stored.get(input.id);
    if (block) await bringToState(block, input);
  }
}

async function followCopies(blockId: string, { content, properties }: JsonRecord): Promise<void> {
  try {
    if (await SyncedBlockService.hasSyncedInstances(blockId)) {
      await SyncedBlockService.propagateChanges(blockId, content, properties);
    }
  } catch (error) {
    logger.warn('[useAutosaveQueue] Failed to propagate synced block changes:', error);
  }
}

async function update(blockId: string, patch: JsonRecord, pageId: string): Promise<void> {
  try {
    await BlockService.updateBlock(blockId, patch);
  } catch (error) {
    if (!isMissingRowError(error) || blockId === pageId) throw error;
    // Another window deleted the block that this one still shows. One bad row must not keep the page from being saved.
    const { type, properties } = patch;
    if (typeof type !== 'string' || type === 'database') {
      logger.warn('[useAutosaveQueue] The block is gone; only the page keeps its text:', blockId);
      return;
    }
    await create([{ id: blockId, type, properties: Object(properties), parentId: pageId }], true);
    return;
  }
  await followCopies(blockId, patch);
}

export const blockWriter: BlockWriter = { create, update, remove: BlockService.deleteBlocks };
