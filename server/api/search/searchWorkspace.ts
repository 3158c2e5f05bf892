import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../../src/shared/records';
import { type Caller, type Database, preferIndexScans, type Sql } from '../../database/database';
import { quicklySearched, toRegularExpression } from '../../database/longTexts';
import { slicesOf } from '../../database/slicesOf';
import { MEGABYTE } from '../../http/body';
import { BLOCK_COLUMNS, toPage } from '../pages/blockRecords';
import { updateSearchIndex } from './searchIndex';
import { PLAIN_PART, probesOf, toSearchForms } from './searchText';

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

/** One way to look for a text, and which entries can hold it that way. */
interface Pass {
  text: string;
  plain: string;
  /** The part of an indexed text to look into. */
  partOf: (column: string) => string;
  mayMatch: (hasBitsOf: (text: string, isPlainPart: boolean) => string) => string;
}

const passesFor = ({ typed, plain }: ReturnType<typeof toSearchForms>): Pass[] => [
  // Whatever is called so, and all that have it as it was typed.
  {
    text: typed,
    plain,
    partOf: (column) => `split_part(${column}, chr(${PLAIN_PART.charCodeAt(0)}), 1)`,
    mayMatch: (hasBitsOf) => `${IN_TITLE} or ${hasBitsOf(typed, false)}`,
  },
  // Those in which the accents differ.
  {
    text: plain,
    plain,
    partOf: (column) => column,
    mayMatch: (hasBitsOf) =>
      `has_accents and ${hasBitsOf(plain, true)}${typed === plain ? '' : ` or ${hasBitsOf(plain, false)}`}`,
  },
];

/** What is looked for, as the first parameters of a statement. */
const searchParams = ({ text, plain }: Pass) => [
  text,
  plain,
  toRegularExpression(text),
  toRegularExpression(plain),
  quicklySearched(Math.max(text.length, plain.length)),
];
const contains = (column: string, text = '$1', expression = '$3') =>
  `case when octet_length(${column}) > $5::int then ${column} ~ ${expression} else strpos(${column}, ${text}) > 0 end`;
const IN_TITLE = contains('title', '$2', '$4');

/** The pages that may contain the text, in the order of the results. */
async function findCandidates(sql: Sql, pass: Pass, limit: number): Promise<Candidate[]> {
  const params: unknown[] = searchParams(pass);
  const hasBit = (probe: number) => `get_bit(signature, $${params.push(probe)}::int % (8 * length(signature))) = 1`;
  const hasBitsOf = (...text: Parameters<typeof probesOf>) =>
    probesOf(...text)
      .map(hasBit)
      .join(' and ') || 'true';
  const [found] = await sql.query<{ candidates: Candidate[] | null }>(
    `select json_agg(ranked) as candidates from (
       select id, octet_length(body) as bytes from search.pages where ${pass.mayMatch(hasBitsOf)}
       order by title = $2 desc, starts_with(title, $2) desc, ${IN_TITLE} desc,
         ${contains(pass.partOf('property_text'))} desc, updated_at desc
       limit ${limit}) ranked`,
    params,
  );
  return found?.candidates ?? [];
}

/** A found page, and how much the bodies hold up to it. */
type Match = BlockRecord & { bytes: number };

/** Those of the candidates that do contain it and lie below nothing in the trash. */
async function readMatches(sql: Sql, pass: Pass, ids: string[], limit: number, room: number): Promise<Match[]> {
  await preferIndexScans(sql);
  return sql.query<Match>(
    `select * from (select block.*,
       coalesce(sum(octet_length(content)) over (rows unbounded preceding), 0)::int as bytes
     from unnest($6::text[]) candidate (id)
       cross join lateral (
         select ${IN_TITLE} or ${contains(pass.partOf('property_text'))} as is_listed, body
         from search.pages where id = candidate.id offset 0) entry
       cross join lateral (
         select ${BLOCK_COLUMNS}, case when not is_listed then content end as content from talvo_mindra.blocks page
         where (is_listed or ${contains(pass.partOf('body'))}) and id = candidate.id and type in ('page', 'database', 'database_row')
           and not exists (
             with recursive above (id, is_gone) as (
               select page.parent_id, page.in_trash or page.archived
               union
               select parent_id, in_trash or archived from talvo_mindra.blocks join above using (id))
             select from above where is_gone)
         offset 0) block
     limit $7) matching where bytes <= $8`,
    [...searchParams(pass), ids, limit, room],
  );
}

/**
 * Pages, databases and rows that contain the text. Those that are called just that come first, then those whose title begins
 * with it, has it elsewhere, then those with a value and those with a body that does. Among each, and before all that have
 * it in a value or body with other accents only, come those that have it as it was typed.
 */
export async function searchWorkspace(database: Database, caller: Caller, search: string, limit: number) {
  await updateSearchIndex(database, caller.userId);
  const forms = toSearchForms(search.slice(0, LONGEST_SEARCH));
  const found: PageRecord[] = [];
  let room = MAX_BODY_BYTES;
  // Accents alone have no plain form.
  for (const pass of forms.plain ? passesFor(forms) : []) {
    const seen = new Set(found.map(({ id }) => id));
    for (const most of MAX_CANDIDATES) {
      const candidates = await database.asUser(caller, (sql) => findCandidates(sql, pass, most));
      const unseen = candidates.filter(({ id }) => !seen.has(id));
      for (const ids of slicesOf(unseen, SLICE)) {
        const matches = await database.asUser(caller, (sql) => readMatches(sql, pass, ids, limit - found.length, room));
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
