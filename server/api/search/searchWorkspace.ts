import { chunksOf } from '../../../src/shared/chunks';
import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../../src/shared/records';
import { type Caller, type Database, DiskFullError, preferIndexScans, type Sql } from '../../database/database';
import { BLOCK_COLUMNS, toPage } from '../pages/blockRecords';
import { updateSearchIndex } from './searchIndex';
import { normalizeSearchText, probesOf } from './searchText';

const MAX_CANDIDATES = 20_000;
/** How many pages one transaction looks into. */
const SLICE = 250;

/** The pages that may contain the text, in the order of the results. */
async function findCandidates(sql: Sql, text: string): Promise<string[]> {
  const probes = probesOf(text);
  const tests = probes.map((_, index) => `get_bit(signature, $${index + 2}::int % (8 * length(signature))) = 1`);
  const [found] = await sql.query<{ ids: string[] | null }>(
    `select json_agg(id) as ids from (
       select id from search.pages where ${tests.join(' and ') || 'true'}
       order by strpos(title, $1) > 0 desc, strpos(property_text, $1) > 0 desc, updated_at desc
       limit ${MAX_CANDIDATES}) ranked`,
    [text, ...probes],
  );
  return found?.ids ?? [];
}

/** Those of the candidates that do contain it and lie below nothing in the trash. */
async function readMatches(sql: Sql, ids: string[], text: string, limit: number): Promise<PageRecord[]> {
  await preferIndexScans(sql);
  const rows = await sql.query<BlockRecord>(
    `select block.* from unnest($1::text[]) candidate (id)
       cross join lateral (
         select strpos(title, $2) > 0 or strpos(property_text, $2) > 0 as is_listed, body
         from search.pages where id = candidate.id offset 0) entry
       cross join lateral (
         select ${BLOCK_COLUMNS}, case when not is_listed then content end as content from talvo_mindra.blocks page
         where (is_listed or strpos(body, $2) > 0) and id = candidate.id and type in ('page', 'database', 'database_row')
           and not exists (
             with recursive above (id, is_gone) as (
               select page.parent_id, page.in_trash or page.archived
               union
               select parent_id, in_trash or archived from talvo_mindra.blocks join above using (id))
             select from above where is_gone)
         offset 0) block
     limit $3`,
    [ids, text, limit],
  );
  // A page's body is returned only when the match is in it.
  return rows.map((row) => (row.content === null ? toListedPage(row) : toPage(row)));
}

/** Pages, databases and rows that contain the text: in their title first, then in a value, then in their body. */
export async function searchWorkspace(database: Database, caller: Caller, search: string, limit: number) {
  await updateSearchIndex(database, caller.userId).catch((error) => {
    // What was indexed before can still be found.
    if (!(error instanceof DiskFullError)) throw error;
  });
  const text = normalizeSearchText(search);
  const found: PageRecord[] = [];
  for (const ids of chunksOf(await database.asUser(caller, (sql) => findCandidates(sql, text)), SLICE)) {
    found.push(...(await database.asUser(caller, (sql) => readMatches(sql, ids, text, limit - found.length))));
    if (found.length === limit) break;
  }
  return found;
}
