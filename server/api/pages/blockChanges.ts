import { z } from 'zod';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { lock, type Sql } from '../../database/database';
import { createDatabaseCopies } from '../databases/databaseCopies';
import { ApiFailure } from '../frame';
import { findSyncedBlocks, spreadSyncedBlocks } from './syncedBlocks';

const blockChanges = z.object({
  upsert: z.array(
    z.object({ id: z.string().min(1), type: z.string().min(1), properties: z.record(z.string(), z.unknown()) }),
  ),
  remove: z.array(z.string()),
});

export type BlockChanges = z.infer<typeof blockChanges>;

export function readBlockChanges(changes: unknown): BlockChanges {
  const { data } = blockChanges.safeParse(changes);
  if (!data) throw new ApiFailure(400, 'The changed blocks of this page could not be read.', 'invalid_block_changes');
  return data;
}

/**
 * A save with synced blocks writes to several pages, and so does the move of a database. Two of those at once would wait
 * for each other's page.
 */
export const lockSeveralPages = (sql: Sql, userId: string) => lock(sql, `synced blocks ${userId}`);

/** Rows with a screen of their own: a page's save never overwrites or deletes them. */
const OWN_SCREEN = `('page', 'database', 'database_row')`;

/** From here on, further questions about all rows together take less time than they save for each row. */
const MANY = 100;

/**
 * Updates those of the blocks that the page has, and gives the others. An insert that turns into an update does the
 * work of both.
 */
async function updateStored(sql: Sql, pageId: string, blocks: BlockChanges['upsert']): Promise<BlockChanges['upsert']> {
  const found = await sql.query<{ id: string }>(
    `select id from talvo_mindra.blocks where id = any($2::text[]) and parent_id = $1 and type not in ${OWN_SCREEN}`,
    [pageId, blocks.map(({ id }) => id)],
  );
  const ids = new Set(found.map(({ id }) => id));
  if (ids.size > 0) {
    await sql.query(
      `update talvo_mindra.blocks stored
       set type = given.type, properties = given.properties, last_edited_by = auth.uid()
       from jsonb_to_recordset($1::jsonb) as given (id text, type text, properties jsonb)
       where stored.id = given.id and stored.parent_id = $2 and stored.type not in ${OWN_SCREEN}
         and (stored.type, stored.properties) is distinct from (given.type, given.properties)`,
      [storedJson(blocks.filter(({ id }) => ids.has(id))), pageId],
    );
  }
  return blocks.filter(({ id }) => !ids.has(id));
}

/**
 * Writes the block rows of a page. It runs in the transaction that saves the page's text, so that what is stored is
 * always a state that the page has had. Sending the same changes twice does no harm. Gives the synced blocks that
 * changed with them on other pages.
 */
export async function applyBlockChanges(
  sql: Sql,
  pageId: string,
  { upsert, remove }: BlockChanges,
): Promise<BlockRecord[]> {
  const syncedBefore = await findSyncedBlocks(sql, pageId, upsert);
  await createDatabaseCopies(sql, pageId, upsert);
  // Never in slices: an editor updates only the rows that it read with the text, so a late row would hide its edits.
  const added = upsert.length >= MANY ? await updateStored(sql, pageId, upsert) : upsert;
  await sql.query(
    `insert into talvo_mindra.blocks as stored (id, type, parent_id, teamspace_id, properties)
     select id, type, $1, case when type = 'database' then (select teamspace_id from talvo_mindra.blocks where id = $1) end,
       properties
     from jsonb_to_recordset($2::jsonb) as given (id text, type text, properties jsonb)
     on conflict (id) do update
       set type = excluded.type, properties = excluded.properties, last_edited_by = auth.uid()
       where stored.parent_id = $1 and stored.type not in ${OWN_SCREEN}
         and (stored.type, stored.properties) is distinct from (excluded.type, excluded.properties)`,
    [pageId, storedJson(added)],
    { prepared: true },
  );
  if (remove.length >= MANY) await sql.query('select access.delete_unreferenced($1, $2::text[])', [pageId, remove]);
  if (remove.length > 0) {
    await sql.query(
      `delete from talvo_mindra.blocks where parent_id = $1 and id = any($2::text[]) and type not in ${OWN_SCREEN}`,
      [pageId, remove],
    );
  }
  await sql.query(
    `update talvo_mindra.blocks page set has_children = found.any_child
     from (select exists (select from talvo_mindra.blocks where parent_id = $1) as any_child) found
     where page.id = $1 and page.has_children is distinct from found.any_child`,
    [pageId],
  );
  return spreadSyncedBlocks(sql, pageId, upsert, syncedBefore);
}
