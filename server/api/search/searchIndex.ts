import { type Database, lock, preferIndexScans, type Sql } from '../../database/database';
import type { Job } from '../../jobs/job';
import { collectText, normalizeSearchText, signatureOf, UNSEARCHED_KEYS } from './searchText';

/** What one transaction indexes at most, so that a save does not wait for it. */
const SLICE = { pages: 200, bytes: 300_000 };

interface IndexedPage {
  id: string;
  owner: string | null;
  updated_at: string;
  title: string;
  properties: unknown;
  content: string | null;
}

/** The next pages whose entry is out of date: anybody's, or those that one user may see. */
async function nextPending(sql: Sql, userId: string | null): Promise<string[]> {
  const oldest = (condition: string) =>
    `(select page_id from search.pending where ${condition} order by owner, id limit ${SLICE.pages})`;
  const pending = await sql.query<{ id: string; bytes: number | null }>(
    `select page_id as id, (select octet_length(coalesce(content, '')) + pg_column_size(properties)
       from talvo_mindra.blocks where id = page_id) as bytes
     from (${userId ? `${oldest('owner = $1')} union ${oldest('owner is null')}` : oldest('true')}) pending`,
    userId ? [userId] : [],
  );
  const ids = new Set<string>();
  let total = 0;
  for (const { id, bytes } of pending) {
    if (total > SLICE.bytes) break;
    if (!ids.has(id)) total += bytes ?? 0;
    ids.add(id);
  }
  return [...ids];
}

function parseContent(content: string | null): unknown {
  try {
    return JSON.parse(content ?? 'null');
  } catch {
    return content;
  }
}

function toEntry({ title, properties, content, ...page }: IndexedPage) {
  const texts = {
    title: normalizeSearchText(title),
    property_text: collectText(properties),
    body: collectText(parseContent(content)),
  };
  return { ...page, ...texts, signature: `\\x${signatureOf(Object.values(texts).join('\n')).toString('hex')}` };
}

/** Whether there was anything to do. */
async function indexSlice(sql: Sql, userId: string | null): Promise<boolean> {
  await preferIndexScans(sql);
  const ids = await nextPending(sql, userId);
  if (ids.length === 0) return false;
  await lock(sql, 'search index');
  // Clear the stale markers before reading the pages: a save that commits in between adds a new one.
  await sql.query('delete from search.pending where page_id = any($1::text[])', [ids]);
  const pages = await sql.query<IndexedPage>(
    `select id, created_by as owner, updated_at, content, properties - $2::text[] as properties,
       left(coalesce(talvo_mindra.title_text(coalesce(properties -> 'title', properties -> 'Name')), ''), 2000) as title
     from talvo_mindra.blocks
     where id = any($1::text[]) and type in ('page', 'database', 'database_row') and not in_trash and not archived
       and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`,
    [ids, UNSEARCHED_KEYS],
  );
  await sql.query('delete from search.pages where id = any($1::text[])', [ids]);
  await sql.query('insert into search.pages select * from json_populate_recordset(null::search.pages, $1::json)', [
    JSON.stringify(pages.map(toEntry)),
  ]);
  return true;
}

/** Brings the search index up to date, for one user's pages or for all. */
export async function updateSearchIndex(
  database: Database,
  userId: string | null,
  signal?: AbortSignal,
): Promise<void> {
  while (await database.asService((sql) => indexSlice(sql, userId))) signal?.throwIfAborted();
}

export const searchIndexJob: Job = {
  name: 'search-index',
  everyMs: 30_000,
  run: ({ database }, { signal }) => updateSearchIndex(database, null, signal),
};
