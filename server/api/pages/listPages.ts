import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord } from '../../../src/shared/records';
import { type Caller, type Database, preferIndexScans, ReplyTooLargeError } from '../../database/database';
import { type StoredLength, slicesOf } from '../../database/slicesOf';
import { MAX_REPLY_BYTES } from '../../database/transaction';
import { wholeNumber } from '../frame';
import { LISTED_COLUMNS, outsideTrash, SUMMARY_COLUMNS } from './blockRecords';
import { IS_HOME } from './home';

const LIST_LIMIT = 500;
const MAX_LIST_LIMIT = 20_000;
/** What one transaction reads at most, so that no save waits for a long list. */
const LIST_SLICE = { rows: 2000, bytes: 2_000_000 };

interface PageList {
  /** A JSON list. */
  pages: string;
  isEnd: boolean;
}

/** The pages that a request's options ask for: first their ids in order, then their rows a slice at a time. */
export async function listPages(
  database: Database,
  caller: Caller,
  options: Record<string, string>,
): Promise<PageList> {
  const { text, values, limit } = listQuery(options);
  const [found] = await database.asUser(caller, (sql) => sql.query<{ listed: StoredLength[] | null }>(text, values));
  const listed = found?.listed ?? [];
  // Stored rows with what lists need, for clients that make pages of them: half as much to send.
  const asRows = options.form === 'rows';
  const slices: string[] = [];
  let length = 0;
  for (const slice of slicesOf(listed, LIST_SLICE)) {
    const [read] = await database.asUser(caller, async (sql) => {
      await preferIndexScans(sql);
      // One text of thousands of rows is read in a third of the time that their columns take.
      return sql.query<{ rows: string | null }>(
        `select json_agg(listed)::text as rows from unnest($1::text[]) wanted (page_id) cross join lateral (
           select ${asRows ? SUMMARY_COLUMNS : LISTED_COLUMNS} from talvo_mindra.blocks where id = page_id offset 0
         ) listed`,
        [slice],
      );
    });
    if (!read?.rows) continue;
    const pages = asRows ? read.rows : JSON.stringify((JSON.parse(read.rows) as BlockRecord[]).map(toListedPage));
    slices.push(pages.slice(1, -1));
    length += pages.length;
    if (length > MAX_REPLY_BYTES) throw new ReplyTooLargeError();
  }
  return { pages: `[${slices.join(',')}]`, isEnd: listed.length < limit };
}

const SORT_COLUMNS = ['position', 'updated_at', 'created_at'];

const OPENED_AT = "properties #>> '{metadata,last_opened_at}'";
/** Of the rows of databases, only the last few are of interest for a list of recent pages. */
const OPENED_ROWS = `type = 'database_row' and id = any (array(
  select id from talvo_mindra.blocks
  where created_by = auth.uid() and type = 'database_row' and ${OPENED_AT} is not null and not in_trash and not archived
  order by ${OPENED_AT} desc limit 10))`;

/** The newest pages of the home database, which may hold thousands of recordings and shares as well. */
const HOME_ROWS = `type = 'database_row' and id = any (array(
  select id from talvo_mindra.blocks
  where parent_id = (select id from talvo_mindra.blocks where ${IS_HOME} order by created_at limit 1)
    and type = 'database_row' and not in_trash and not archived
  order by created_at desc limit 500))`;

function listQuery(options: Record<string, string>): { text: string; values: unknown[]; limit: number } {
  const types = (options.pageType ?? options.types ?? 'page,database').split(',').filter((type) => type !== '');
  const withRows = options.includeDatabaseRowsInGlobalList === 'true';
  if (withRows && !options.pageType && !types.includes('database_row')) types.push('database_row');

  const values: unknown[] = [types];
  const conditions = ['type = any($1::text[])'];
  if (options.excludeTemplates !== 'false') {
    conditions.push(`coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`);
  }
  if (options.favoritesOnly === 'true') conditions.push(`properties @> '{"is_favorite": true}'`);
  if (options.openedOnly === 'true') conditions.push(OPENED_ROWS);
  if (options.homeOnly === 'true') conditions.push(HOME_ROWS);
  if (options.parentId === 'root') {
    conditions.push(withRows ? `(parent_id is null or type in ('database', 'database_row'))` : 'parent_id is null');
  } else if (options.parentId) {
    values.push(options.parentId);
    conditions.push(`parent_id = $${values.length}`);
  }

  const column = SORT_COLUMNS.find((name) => name === options.sortBy) ?? 'position';
  const ascending = options.sortOrder ? options.sortOrder === 'asc' : column === 'position';
  const order = [
    `${column} ${ascending ? 'asc nulls first' : 'desc nulls last'}`,
    ...(column === 'position' ? [] : ['position asc nulls first']),
    ...(column === 'updated_at' ? [] : ['updated_at desc']),
    'id',
  ];
  const limit = wholeNumber(options.limit, LIST_LIMIT, 1, MAX_LIST_LIMIT);
  values.push(limit, wholeNumber(options.offset, 0, 0));
  const names = 'id, position, updated_at, created_at';
  // Joined with nothing, a value is as long as when it is read. Stored, it may be compressed to a hundredth.
  const listed = outsideTrash(
    `${names}, pg_column_size(properties || '{}') as bytes`,
    conditions.join(' and '),
    `${names}, bytes`,
  );
  const text = `select json_agg(json_build_object('id', id, 'bytes', bytes)) as listed from (
    ${listed} order by ${order.join(', ')} limit $${values.length - 1} offset $${values.length}) listed`;
  return { text, values, limit };
}
