import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import type { QueryResult } from '../../core/backend/types';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, JsonRecord } from '../../shared/records';
import { storableJson } from '../../shared/storableJson';
import { requireUserId } from '../currentUser';
import { quoteValue } from '../textSearch';
import { getUnknownColumnFromError, isMissingHasChildrenColumnError, RETRYABLE_UNKNOWN_COLUMNS } from './blockErrors';

export interface BlockInput {
  /** Without one the backend assigns it. */
  id?: string;
  type: string;
  properties?: JsonRecord;
  parentId?: string | null;
  databaseId?: string | null;
}

/** What identifies a block and what an edit changes. */
export type StoredBlock = Pick<BlockRecord, 'id' | 'type' | 'parent_id' | 'database_id' | 'properties' | 'created_by'>;

const ROWS_PER_REQUEST = 200;

let hasChildrenSchemaUnsupported = false;

/** Parents whose flag is known to be set: most new blocks need no second request. */
const flaggedParents = new Set<string>();
registerAccountCache(() => flaggedParents.clear());

const blocks = () => BackendClient.from<BlockRecord>('blocks');

function newRow({ id, type, properties, parentId, databaseId }: BlockInput, userId: string) {
  return {
    ...(id && { id }),
    type,
    properties: storableJson(properties ?? {}),
    parent_id: parentId ?? null,
    database_id: databaseId ?? null,
    created_by: userId,
    last_edited_by: userId,
  };
}

/** New properties with the stored icon and cover where the new ones do not mention them. */
export function preserveIconAndCover(next: unknown, stored: unknown): unknown {
  if (!isPlainRecord(next) || !isPlainRecord(stored)) return next;
  const carryOver = (target: JsonRecord, source: JsonRecord) => {
    const result = { ...target };
    for (const key of ['icon', 'cover']) {
      if (!Object.hasOwn(target, key) && source[key] !== undefined && source[key] !== null) result[key] = source[key];
    }
    return result;
  };
  const result = carryOver(next, stored);
  if (isPlainRecord(stored.metadata)) {
    const metadata = carryOver(isPlainRecord(next.metadata) ? next.metadata : {}, stored.metadata);
    if (isPlainRecord(next.metadata) || Object.keys(metadata).length > 0) result.metadata = metadata;
  }
  return result;
}

/** Skips the write when the flag already has this value: every write to a page row makes all windows reload it. */
async function setHasChildren(parentId: string, value: boolean): Promise<void> {
  if (hasChildrenSchemaUnsupported || (value && flaggedParents.has(parentId))) return;
  flaggedParents.delete(parentId);
  const { error } = await blocks()
    .update({ has_children: value })
    .eq('id', parentId)
    .or(value ? 'has_children.is.null,has_children.is.false' : 'has_children.is.true')
    .select('id');
  if (!error) {
    if (value) flaggedParents.add(parentId);
    return;
  }
  if (!isMissingHasChildrenColumnError(error)) {
    logger.error('Error updating parent has_children:', error);
    throw error;
  }
  hasChildrenSchemaUnsupported = true;
  logger.warn('Skipping parent has_children update because the blocks schema does not support it:', error);
}

async function updateParentHasChildren(parentId: string): Promise<void> {
  if (hasChildrenSchemaUnsupported) return;
  const { data, error } = await blocks().select('id').eq('parent_id', parentId).limit(1);
  if (error) {
    logger.error('Error updating parent has_children:', error);
    throw error;
  }
  await setHasChildren(parentId, (data ?? []).length > 0);
}

/** Stores new blocks, many in one request. All or none of a request's rows are stored; a taken id is an error. */
async function createBlocks(inputs: readonly BlockInput[]): Promise<void> {
  const userId = await requireUserId();
  for (const chunk of chunksOf(inputs, ROWS_PER_REQUEST)) {
    const { error } = await blocks()
      .insert(chunk.map((input) => newRow(input, userId)))
      .select('id');
    if (error) throw error;
  }
  const parents = new Set(inputs.flatMap(({ parentId }) => parentId || []));
  for (const parentId of parents) await setHasChildren(parentId, true);
}

/** Writes changed blocks, as `findBlocks` read them, many in one request. */
async function replaceBlocks(changed: readonly StoredBlock[]): Promise<void> {
  for (const chunk of chunksOf(changed, ROWS_PER_REQUEST)) {
    const rows = chunk.map((block) => ({ ...block, properties: storableJson(block.properties) }));
    const { error } = await sendStamped((stamps) =>
      blocks()
        .upsert(rows.map((row) => ({ ...row, ...stamps })))
        .select('id'),
    );
    if (error) throw error;
  }
}

/** Those of the blocks that are stored. */
async function findBlocks(ids: readonly string[]): Promise<StoredBlock[]> {
  const found: StoredBlock[] = [];
  for (const chunk of chunksOf(ids, IDS_PER_REQUEST)) {
    const { data, error } = await blocks()
      .select('id,type,parent_id,database_id,properties,created_by')
      .in('id', chunk);
    if (error) throw error;
    found.push(...(data ?? []));
  }
  return found;
}

/** Sends a write with editor and time stamps, and retries without any column that the table lacks. */
async function sendStamped<Data>(
  send: (stamps: JsonRecord) => PromiseLike<QueryResult<Data>>,
): Promise<QueryResult<Data>> {
  const stamps: JsonRecord = { last_edited_by: await requireUserId(), updated_at: new Date().toISOString() };
  for (;;) {
    const result = await send(stamps);
    const column = result.error && getUnknownColumnFromError(result.error);
    if (!column || !RETRYABLE_UNKNOWN_COLUMNS.has(column) || !Object.hasOwn(stamps, column)) return result;
    logger.warn(`Retrying block update without unsupported attribute: ${column}`);
    delete stamps[column];
  }
}

async function updateBlock(blockId: string, patch: JsonRecord): Promise<BlockRecord> {
  try {
    const { last_edited_time: _unsupported, ...values } = patch;
    if (isPlainRecord(patch.properties)) {
      const { data, error } = await blocks().select('properties').eq('id', blockId).single();
      if (error) throw error;
      values.properties = storableJson(preserveIconAndCover(patch.properties, data?.properties));
    }
    const { data, error } = await sendStamped((stamps) =>
      blocks()
        .update({ ...values, ...stamps })
        .eq('id', blockId)
        .select('*')
        .single(),
    );
    if (error || !data) throw error ?? new Error(`Block ${blockId} not found`);
    return data;
  } catch (error) {
    if (!isMissingHasChildrenColumnError(error) || !Object.hasOwn(patch, 'has_children')) {
      logger.error('Error updating block:', error);
    }
    throw error;
  }
}

/** Deletes blocks with all that is below them. Blocks that are gone already count as deleted. */
async function deleteBlocks(ids: readonly string[]): Promise<void> {
  const toDelete = new Set<string>();
  const parents = new Set<string>();
  const levels = chunksOf(ids, IDS_PER_REQUEST);
  // Found children join the list that is being walked.
  for (const level of levels) {
    const list = level.map(quoteValue).join();
    const { data, error } = await blocks().select('id,parent_id').or(`id.in.(${list}),parent_id.in.(${list})`);
    if (error) throw error;
    const found = data ?? [];
    const children = found.map(({ id }) => id).filter((id) => !level.includes(id) && !toDelete.has(id));
    for (const { id, parent_id } of found) {
      toDelete.add(id);
      if (parent_id) parents.add(parent_id);
    }
    levels.push(...chunksOf(children, IDS_PER_REQUEST));
  }
  for (const chunk of chunksOf([...toDelete].reverse(), IDS_PER_REQUEST)) {
    const { error } = await blocks().delete().in('id', chunk);
    if (error) throw error;
  }
  for (const parentId of parents) if (!toDelete.has(parentId)) await updateParentHasChildren(parentId);
}

/** The rows of the table `blocks` that hold a page's text. Failures are raised as the backend gave them. */
export const BlockService = {
  createBlocks,
  findBlocks,
  replaceBlocks,
  updateBlock,
  deleteBlocks,
};
