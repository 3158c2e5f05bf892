import { transformBlockToPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../../src/shared/records';
import type { Sql } from '../../database/database';
import { ApiFailure } from '../frame';

/** The columns of `blocks` that every reply needs; a page's body travels only with the page itself. */
export const BLOCK_COLUMNS = `id, type, parent_id, database_id, teamspace_id, position, properties, children, icon,
  has_children, archived, in_trash, created_by, last_edited_by, created_at, updated_at`;

/** The same for entries of long lists, which leave each page's history of versions out. */
export const LISTED_COLUMNS = BLOCK_COLUMNS.replace(
  'properties,',
  "properties #- '{metadata,version_history}' as properties,",
);

/** What a list shows of a page. */
export const SUMMARY_COLUMNS = `id, type, parent_id, database_id, teamspace_id, position,
  properties #- '{metadata,version_history}' as properties, icon, created_at, updated_at`;

export const PAGE_COLUMNS = `${BLOCK_COLUMNS}, content`;

/** How long ago others than the asking window have changed a block last, by the clock that dates the changes. */
export const CHANGED_MS_AGO = `extract(epoch from clock_timestamp()
  - case when changed_in = auth.jwt() ->> 'window' then others_changed_at else updated_at end)::float8 * 1000 as changed_ms_ago`;

const IS_PAGE = "type in ('page', 'database', 'database_row')";

/**
 * Selects the blocks that meet a condition, without those that went to the trash with a parent or its parents. It walks
 * up from the blocks, not down from the trash, which may hold a database of a hundred thousand rows. Where the columns are
 * computed, `names` says what they are called.
 */
export const outsideTrash = (columns: string, condition: string, names = columns) => `with recursive
  found as (
    select ${columns}, parent_id from talvo_mindra.blocks where ${condition} and not in_trash and not archived
  ), above (id, parent_id, is_gone) as (
    select null::text, parent_id, false from found where parent_id is not null
    union
    select parent.* from above cross join lateral (
      select id, parent_id, in_trash or archived from talvo_mindra.blocks where id = above.parent_id and ${IS_PAGE} offset 0
    ) parent
  ), gone as (
    select id from above where is_gone
    union
    select above.id from above join gone on above.parent_id = gone.id where above.id is not null
  )
  select ${names} from found where parent_id is null or parent_id not in (select id from gone)`;

export const toPage = (row: BlockRecord): PageRecord => transformBlockToPage(row);

export const pageNotFound = () =>
  new ApiFailure(404, 'This page does not exist, or you have no access to it.', 'not_found');

export async function findPage<Page = BlockRecord>(sql: Sql, id: string, columns = PAGE_COLUMNS): Promise<Page> {
  const [page] = await sql.query<Page>(`select ${columns} from talvo_mindra.blocks where id = $1`, [id]);
  if (!page) throw pageNotFound();
  return page;
}

/** A block and all that it lies in, from the inside out; nothing when there is no such block. */
export const findLineage = (sql: Sql, id: string) =>
  sql.query<Pick<BlockRecord, 'id' | 'teamspace_id' | 'in_trash'>>(
    `with recursive above as (
       select id, parent_id, teamspace_id, in_trash, 0 as step from talvo_mindra.blocks where id = $1
       union all
       select block.id, block.parent_id, block.teamspace_id, block.in_trash, step + 1
         from talvo_mindra.blocks block join above on block.id = above.parent_id where step < 1000
     ) select id, teamspace_id, in_trash from above order by step`,
    [id],
  );

/** The content blocks that are rows of their own, oldest first. Pages and rows below the page are no part of its text. */
export function findChildren(sql: Sql, id: string): Promise<BlockRecord[]> {
  return sql.query<BlockRecord>(
    `select ${BLOCK_COLUMNS}, case when type <> 'database' then content end as content from talvo_mindra.blocks
     where parent_id = $1 and type not in ('page', 'database_row') and not in_trash and not archived
     order by created_at, position, id`,
    [id],
  );
}
