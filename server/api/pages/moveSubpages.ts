import type { Sql } from '../../database/database';
import { slicedTask } from '../../jobs/slicedTask';

/** Runs a statement that moves pages because of another one: they keep the time of their last edit. */
export async function moveAlong(sql: Sql, statement: string, values: unknown[]): Promise<void> {
  await sql.query(`select set_config('access.moves_along', 'yes', true)`);
  await sql.query(statement, values);
  await sql.query(`select set_config('access.moves_along', '', true)`);
}

export const subpageMoving = slicedTask<{ pageId: string }>('move-subpages', [
  // Between two slices the page may move again, and what lay below it may move away.
  (sql, ids, { pageId }) =>
    moveAlong(
      sql,
      `with recursive above (id, parent_id) as (
         select id, parent_id from talvo_mindra.blocks where id = any($2::text[])
         union
         select above.id, (select parent_id from talvo_mindra.blocks where id = above.parent_id)
         from above where above.parent_id <> $1
       )
       update talvo_mindra.blocks below set teamspace_id = page.teamspace_id from talvo_mindra.blocks page
       where page.id = $1 and below.id = any(array(select id from above where parent_id = $1))
         and below.teamspace_id is distinct from page.teamspace_id`,
      [pageId, ids],
    ),
]);

/** Brings the pages, databases and rows below a page into its teamspace. */
export async function moveSubpages(sql: Sql, pageId: string): Promise<void> {
  const [below] = await sql.query<{ ids: string[] | null }>(
    `with recursive below as (
       select id, type from talvo_mindra.blocks where parent_id = $1
       union
       select child.id, child.type from talvo_mindra.blocks child join below on child.parent_id = below.id
     )
     select json_agg(id) as ids from below where type in ('page', 'database', 'database_row')`,
    [pageId],
  );
  await subpageMoving.start(sql, below?.ids ?? [], { pageId });
}
