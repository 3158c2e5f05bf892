import { isDeepStrictEqual } from 'node:util';
import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { nonEmptyText } from '../../../src/shared/json';
import { groupBy } from '../../../src/shared/objects';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { BLOCK_COLUMNS } from './blockRecords';

type SavedBlock = Pick<BlockRecord, 'id' | 'type' | 'properties'>;

export const isSyncedBlock = ({ type }: SavedBlock) => type === 'synced_block';

const linesOf = ({ properties }: SavedBlock) => normalizeBlockContent(properties.children, { recoverImages: false });
const haveSameLines = (one: SavedBlock, other: SavedBlock) => isDeepStrictEqual(linesOf(one), linesOf(other));

/** The stored synced blocks of the page, or those among the given ones. */
export async function findSyncedBlocks(sql: Sql, pageId: string, among?: SavedBlock[]): Promise<SavedBlock[]> {
  if (among?.length === 0) return [];
  return sql.query<SavedBlock>(
    `select id, type, properties from talvo_mindra.blocks
     where parent_id = $1 and type = 'synced_block' ${among ? 'and id = any($2::text[])' : ''}`,
    [pageId, ...(among ? [among.map(({ id }) => id)] : [])],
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
  const stored = new Map(before.map((block) => [block.id, block]));
  await removeLinks(
    sql,
    saved.filter((block) => stored.has(block.id) && !isSyncedBlock(block)),
  );
  const synced = saved.filter(isSyncedBlock);
  await restoreLinks(
    sql,
    synced.filter(({ id }) => !stored.has(id)),
  );
  for (const block of synced) {
    const was = stored.get(block.id);
    if (was && !haveSameLines(was, block)) changed.push(...(await spreadLines(sql, pageId, block)));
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

async function removeLinks(sql: Sql, blocks: SavedBlock[]): Promise<void> {
  if (blocks.length === 0) return;
  await sql.query(
    'delete from talvo_mindra.synced_blocks where instance_block_id = any($1::text[]) or source_block_id = any($1::text[])',
    [blocks.map(({ id }) => id)],
  );
}

const sourceOf = ({ id, properties }: SavedBlock) => nonEmptyText(properties.synced_from) ?? id;

/**
 * Links go when their block does, and undo brings back the block alone. It is linked again only where both sides hold
 * the same lines: otherwise the next edit of one would overwrite what the other has to itself.
 */
async function restoreLinks(sql: Sql, blocks: SavedBlock[]): Promise<void> {
  const sources = [...new Set(blocks.map(sourceOf))];
  if (sources.length === 0) return;
  const members = await sql.query<SavedBlock>(
    `select id, type, properties from talvo_mindra.blocks where created_by = auth.uid() and type = 'synced_block'
       and (id = any($1::text[]) or properties ->> 'synced_from' = any($1::text[]))`,
    [sources],
  );
  const stored = new Map(members.map((member) => [member.id, member]));
  const restored = new Set(blocks.map(({ id }) => id));
  const families = groupBy(members, sourceOf);
  const pairs = sources.flatMap((source) => {
    const original = stored.get(source);
    const copies = (families.get(source) ?? []).filter(({ id }) => id !== source);
    const alike = original ? [original, ...copies.filter((copy) => haveSameLines(original, copy))] : [];
    const isJoined = alike.length > 1 && alike.some(({ id }) => restored.has(id));
    return isJoined ? alike.map(({ id }) => ({ source, id })) : [];
  });
  if (pairs.length === 0) return;
  await sql.query(
    `insert into talvo_mindra.synced_blocks (source_block_id, instance_block_id, instance_page_id, is_original)
     select source, id, parent_id, id = source
     from unnest($1::text[], $2::text[]) as pair (source, instance) join talvo_mindra.blocks on id = instance
     on conflict (instance_block_id) do nothing`,
    [pairs.map(({ source }) => source), pairs.map(({ id }) => id)],
  );
}
