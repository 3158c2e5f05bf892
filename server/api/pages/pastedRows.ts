import { isDeepStrictEqual } from 'node:util';
import { parseBlockList } from '../../../src/shared/blockContent';
import { chunksOf } from '../../../src/shared/chunks';
import { asRecord } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql, Transact } from '../../database/database';
import { SLICE_ROWS } from '../../jobs/slicedTask';
import { isSyncedBlock } from './syncedBlocks';

type BlockRow = Pick<BlockRecord, 'id' | 'type' | 'properties'>;

/** The top-level blocks of a page's text, by id. */
type Blocks = Map<unknown, unknown>;

const blocksIn = (content: string | null): Blocks =>
  new Map(parseBlockList(content).map((block) => [asRecord(block).id, block]));

/**
 * Leaves most rows of a long paste to transactions of their own, and says which. They are new blocks that the page's
 * text holds as well, so the page reads the same before and after their rows are there.
 */
export async function deferPastedRows(
  sql: Sql,
  pageId: string,
  saved: BlockRow[],
  content: string | undefined,
): Promise<Set<BlockRow>> {
  const rows = saved.slice(SLICE_ROWS).filter((row) => row.type !== 'database' && !isSyncedBlock(row));
  if (rows.length === 0 || content === undefined) return new Set();
  const pasted = blocksIn(content);
  const stored = await sql.query<{ id: string }>('select id from talvo_mindra.blocks where id = any($1::text[])', [
    rows.map(({ id }) => id),
  ]);
  for (const { id } of stored) pasted.delete(id);
  const deferred = rows.filter(({ id }) => pasted.has(id));
  sql.afterCommit((transact) => insertInSlices(transact, pageId, deferred, { content, blocks: pasted }));
  return new Set(deferred);
}

/** A save that comes in between wins: a block that it has changed, nested or removed gets no row with its old text. */
async function insertInSlices(
  transact: Transact,
  pageId: string,
  rows: BlockRow[],
  pasted: { content: string; blocks: Blocks },
): Promise<void> {
  let seen: { revision: string; blocks: Blocks } | undefined;
  for (const slice of chunksOf(rows, SLICE_ROWS)) {
    await transact(async (sql) => {
      const [page] = await sql.query<{ revision: string; content: string | null }>(
        `select updated_at as revision, case when updated_at is distinct from $2 then content end as content
         from talvo_mindra.blocks where id = $1 for share`,
        [pageId, seen?.revision ?? null],
      );
      if (!page) return;
      if (page.revision !== seen?.revision) {
        seen = {
          revision: page.revision,
          blocks: page.content === pasted.content ? pasted.blocks : blocksIn(page.content),
        };
      }
      const unchanged = slice.filter(({ id }) => isDeepStrictEqual(seen?.blocks.get(id), pasted.blocks.get(id)));
      await sql.query(
        `insert into talvo_mindra.blocks (id, type, parent_id, properties)
         select id, type, $1, properties from jsonb_to_recordset($2::jsonb) as given (id text, type text, properties jsonb)
         on conflict (id) do nothing`,
        [pageId, storedJson(unchanged)],
      );
    });
  }
}
