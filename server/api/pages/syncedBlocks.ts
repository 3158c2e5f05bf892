import { isDeepStrictEqual } from 'node:util';
import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { BLOCK_COLUMNS } from './blockRecords';

type SavedBlock = Pick<BlockRecord, 'id' | 'type' | 'properties'>;

export const isSyncedBlock = ({ type }: SavedBlock) => type === 'synced_block';

const linesOf = ({ properties }: SavedBlock) => normalizeBlockContent(properties.children, { recoverImages: false });
const haveSameLines = (one: SavedBlock, other: SavedBlock) => isDeepStrictEqual(linesOf(one), linesOf(other));

/** Those of the blocks that are stored as synced blocks of the page. */
export async function findSyncedBlocks(sql: Sql, pageId: string, blocks: SavedBlock[]): Promise<SavedBlock[]> {
  if (blocks.length === 0) return [];
  return sql.query<SavedBlock>(
    `select id, type, properties from talvo_mindra.blocks
     where id = any($2::text[]) and parent_id = $1 and type = 'synced_block'`,
    [pageId, blocks.map(({ id }) => id)],
  );
}

/**
 * Gives the new lines of a page's synced blocks to the original and all copies, whichever of them was written in.
 * `before` holds the synced blocks as they were stored. Gives the blocks that changed on other pages.
 */
export async function spreadSyncedBlocks(
  sql: Sql,
  pageId: string,
  saved: SavedBlock[],
  before: SavedBlock[],
): Promise<BlockRecord[]> {
  const changed: BlockRecord[] = [];
  for (const block of saved) {
    const was = before.find(({ id }) => id === block.id);
    if (!isSyncedBlock(block)) {
      if (was) await removeLinks(sql, block.id);
    } else if (!was) await restoreLinks(sql, block);
    else if (!haveSameLines(was, block)) changed.push(...(await spreadLines(sql, pageId, block)));
  }
  return changed;
}

function spreadLines(sql: Sql, pageId: string, { id, properties }: SavedBlock): Promise<BlockRecord[]> {
  return sql.query<BlockRecord>(
    `update talvo_mindra.blocks
     set properties = properties || jsonb_build_object('children', $3::jsonb), last_edited_by = auth.uid()
     where type = 'synced_block' and parent_id <> $1 and id in (
       select other.instance_block_id from talvo_mindra.synced_blocks own
       join talvo_mindra.synced_blocks other using (source_block_id) where own.instance_block_id = $2
     ) returning ${BLOCK_COLUMNS}`,
    [pageId, id, storedJson(properties.children ?? [])],
  );
}

async function removeLinks(sql: Sql, id: string): Promise<void> {
  await sql.query('delete from talvo_mindra.synced_blocks where $1 in (instance_block_id, source_block_id)', [id]);
}

/**
 * Links go when their block does, and undo brings back the block alone. It is linked again only where both sides hold
 * the same lines: otherwise the next edit of one would overwrite what the other has to itself.
 */
async function restoreLinks(sql: Sql, block: SavedBlock): Promise<void> {
  const sourceId = nonEmptyText(block.properties.synced_from) ?? block.id;
  const family = await sql.query<SavedBlock>(
    `select id, type, properties from talvo_mindra.blocks
     where created_by = auth.uid() and type = 'synced_block' and $1 in (id, properties ->> 'synced_from')`,
    [sourceId],
  );
  const ids = family.filter((member) => haveSameLines(member, block)).map(({ id }) => id);
  if (ids.length < 2 || !ids.includes(sourceId)) return;
  await sql.query(
    `insert into talvo_mindra.synced_blocks (source_block_id, instance_block_id, instance_page_id, is_original)
     select $1, id, parent_id, id = $1 from talvo_mindra.blocks where id = any($2::text[])
     on conflict (instance_block_id) do nothing`,
    [sourceId, ids],
  );
}
