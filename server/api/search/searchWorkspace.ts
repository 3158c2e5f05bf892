import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../../src/shared/records';
import { storableText } from '../../../src/shared/storableJson';
import { type Caller, type Database, preferIndexScans, type Sql } from '../../database/database';
import { quicklySearched, toRegularExpression } from '../../database/longTexts';
import { slicesOf } from '../../database/slicesOf';
import { MEGABYTE } from '../../http/body';
import { BLOCK_COLUMNS, toPage } from '../pages/blockRecords';
import { updateSearchIndex } from './searchIndex';
import { normalizeSearchText, probesOf } from './searchText';

/** Mostly the first ones are enough. To list all that may contain a common word takes as long as to read what is found. */
const MAX_CANDIDATES = [500, 20_000];
/** How many pages, and how much text, one transaction looks into. */
const SLICE = { rows: 250, bytes: 8 * MEGABYTE };
/** What the bodies in one reply may hold together. Pages whose body would exceed that are left out. */
const MAX_BODY_BYTES = 32 * MEGABYTE;

/** Of a whole document that was pasted into the search, the beginning is looked for. Much more would take seconds. */
const LONGEST_SEARCH = 2000;

interface Candidate {
  id: string;
  bytes: number;
}

/** What is looked for, as the first three parameters of a statement. */
const searchParams = (text: string) => [text, quicklySearched(text.length), toRegularExpression(text)];
const contains = (column: string) =>
  `case when octet_length(${column}) > $2::int then ${column} ~ $3 else strpos(${column}, $1) > 0 end`;

/** The pages that may contain the text, in the order of the results. */
async function findCandidates(sql: Sql, text: string, limit: number): Promise<Candidate[]> {
  const probes = probesOf(text);
  const tests = probes.map((_, index) => `get_bit(signature, $${index + 4}::int % (8 * length(signature))) = 1`);
  const [found] = await sql.query<{ candidates: Candidate[] | null }>(
    `select json_agg(ranked) as candidates from (
       select id, octet_length(body) as bytes from search.pages where ${tests.join(' and ') || 'true'}
       order by title = $1 desc, starts_with(title, $1) desc, ${contains('title')} desc,
         ${contains('property_text')} desc, updated_at desc
       limit ${limit}) ranked`,
    [...searchParams(text), ...probes],
  );
  return found?.candidates ?? [];
}

/** A found page, and how much the bodies hold up to it. */
type Match = BlockRecord & { bytes: number };

/** Those of the candidates that do contain it and lie below nothing in the trash. */
async function readMatches(sql: Sql, ids: string[], text: string, limit: number, room: number): Promise<Match[]> {
  await preferIndexScans(sql);
  return sql.query<Match>(
    `select * from (select block.*,
       coalesce(sum(octet_length(content)) over (rows unbounded preceding), 0)::int as bytes
     from unnest($4::text[]) candidate (id)
       cross join lateral (
         select ${contains('title')} or ${contains('property_text')} as is_listed, body
         from search.pages where id = candidate.id offset 0) entry
       cross join lateral (
         select ${BLOCK_COLUMNS}, case when not is_listed then content end as content from talvo_mindra.blocks page
         where (is_listed or ${contains('body')}) and id = candidate.id and type in ('page', 'database', 'database_row')
           and not exists (
             with recursive above (id, is_gone) as (
               select page.parent_id, page.in_trash or page.archived
               union
               select parent_id, in_trash or archived from talvo_mindra.blocks join above using (id))
             select from above where is_gone)
         offset 0) block
     limit $5) matching where bytes <= $6`,
    [...searchParams(text), ids, limit, room],
  );
}

/**
 * Pages, databases and rows that contain the text. Those that are called just that come first, then those whose title begins
 * with it, has it elsewhere, then those with a value and at last those with a body that does.
 */
export async function searchWorkspace(database: Database, caller: Caller, search: string, limit: number) {
  await updateSearchIndex(database, caller.userId);
  // Entries of an earlier version hold texts in lower case only. That comes first, as they are being made anew meanwhile.
  const forms = [storableText(search).toLowerCase(), normalizeSearchText(search)];
  const found: PageRecord[] = [];
  let room = MAX_BODY_BYTES;
  for (const text of new Set(forms.map((form) => form.slice(0, LONGEST_SEARCH)))) {
    const seen = new Set(found.map(({ id }) => id));
    // Accents alone have no plain form.
    for (const most of text ? MAX_CANDIDATES : []) {
      const candidates = await database.asUser(caller, (sql) => findCandidates(sql, text, most));
      const unseen = candidates.filter(({ id }) => !seen.has(id));
      for (const ids of slicesOf(unseen, SLICE)) {
        const matches = await database.asUser(caller, (sql) => readMatches(sql, ids, text, limit - found.length, room));
        room -= matches.at(-1)?.bytes ?? 0;
        // A page's body is returned only when the match is in it.
        for (const { bytes, ...row } of matches) found.push(row.content === null ? toListedPage(row) : toPage(row));
        if (found.length === limit) return found;
        for (const id of ids) seen.add(id);
      }
      if (candidates.length < most) break;
    }
  }
  return found;
}
