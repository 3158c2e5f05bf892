import { transformBlockToPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../../src/shared/records';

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

/** Pages whose parent, or its parent, lies in the trash went there with it. */
export const BELOW_TRASH = `with recursive gone as (
    select id from talvo_mindra.blocks where (in_trash or archived) and type in ('page', 'database', 'database_row')
    union
    select child.id from talvo_mindra.blocks child join gone on child.parent_id = gone.id
      where child.type in ('page', 'database', 'database_row')
  )`;

export const toPage = (row: BlockRecord): PageRecord => transformBlockToPage(row);
