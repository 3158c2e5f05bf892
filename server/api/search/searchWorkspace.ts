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

type Forms = ReturnType<typeof toSearchForms>;

/** A page can have a text as it was typed, or in its plain form, where only the accents differ. */
const FORMS = ['typed', 'plain'] as const;
type Form = (typeof FORMS)[number];

interface Candidate {
  id: string;
  bytes: number;
  /** In which forms it may have the text. */
  typed: boolean;
  plain: boolean;
}

/** What is looked for, as the first parameters of a statement. */
const searchParams = ({ typed, plain }: Forms) => [
  typed,
  plain,
  toRegularExpression(typed),
  toRegularExpression(plain),
  quicklySearched(Math.max(typed.length, plain.length)),
];
const contains = (column: string, form: Form) => {
  const [text, expression] = form === 'typed' ? ['$1', '$3'] : ['$2', '$4'];
  return `case when octet_length(${column}) > $5::int then ${column} ~ ${expression} else strpos(${column}, ${text}) > 0 end`;
};
const IN_TITLE = contains('title', 'plain');
/** The part of an indexed text that holds it as it was typed. */
const typedPart = (column: string) =>
  `(case when has_accents then split_part(${column}, chr(${PLAIN_PART.charCodeAt(0)}), 1) else ${column} end)`;

/** The pages that may contain the text, in the order of the results. */
async function findCandidates(sql: Sql, forms: Forms, limit: number): Promise<Candidate[]> {
  const params: unknown[] = searchParams(forms);
  const hasBit = (probe: number) => `get_bit(signature, $${params.push(probe)}::int % (8 * length(signature))) = 1`;
  const hasBits = (text: string, isPlainPart: boolean) =>
    `(${probesOf(text, isPlainPart).map(hasBit).join(' and ') || 'true'})`;
  const inPlainPart = `has_accents and ${hasBits(forms.plain, true)}`;
  const isPlain = forms.typed === forms.plain ? inPlainPart : `${inPlainPart} or ${hasBits(forms.plain, false)}`;
  const [found] = await sql.query<{ candidates: Candidate[] | null }>(
    `select json_agg(ranked) as candidates from (
       select id, octet_length(body) as bytes, typed or ${IN_TITLE} as typed, plain
       from (select *, ${hasBits(forms.typed, false)} as typed, ${isPlain} as plain from search.pages offset 0) page
       where typed or plain
       order by title = $2 desc, starts_with(title, $2) desc, ${IN_TITLE} desc, page.typed desc,
         ${contains(typedPart('property_text'), 'typed')} desc, ${contains('property_text', 'plain')} desc, updated_at desc
       limit ${limit}) ranked`,
    params,
  );
  return found?.candidates ?? [];
}

/** A found page, and how much the bodies hold up to it. */
type Match = BlockRecord & { bytes: number };

/** Those of the candidates that do contain it and lie below nothing in the trash. */
async function readMatches(
  sql: Sql,
  forms: Forms,
  form: Form,
  ids: string[],
  limit: number,
  room: number,
): Promise<Match[]> {
  await preferIndexScans(sql);
  const has = (column: string) => contains(form === 'typed' ? typedPart(column) : column, 'typed');
  return sql.query<Match>(
    `select * from (select block.*,
       coalesce(sum(octet_length(content)) over (rows unbounded preceding), 0)::int as bytes
     from unnest($6::text[]) candidate (id)
       cross join lateral (
         select ${IN_TITLE} or ${has('property_text')} as is_listed, body, has_accents
         from search.pages where id = candidate.id offset 0) entry
       cross join lateral (
         select ${BLOCK_COLUMNS}, case when not is_listed then content end as content from talvo_mindra.blocks page
         where (is_listed or ${has('body')}) and id = candidate.id and type in ('page', 'database', 'database_row')
           and not exists (
             with recursive above (id, is_gone) as (
               select page.parent_id, page.in_trash or page.archived
               union
               select parent_id, in_trash or archived from talvo_mindra.blocks join above using (id))
             select from above where is_gone)
         offset 0) block
     limit $7) matching where bytes <= $8`,
    [...searchParams({ typed: forms[form], plain: forms.plain }), ids, limit, room],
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
  /** What was found, or looked through for that form. */
  const seen = new Set<string>();
  // Accents alone have no plain form.
  for (const most of forms.plain ? MAX_CANDIDATES : []) {
    const candidates = await database.asUser(caller, (sql) => findCandidates(sql, forms, most));
    const isCut = candidates.length === most;
    for (const form of FORMS) {
      // All that may have it as it was typed come before the others.
      if (form === 'plain' && isCut && most !== MAX_CANDIDATES.at(-1) && candidates.at(-1)?.typed) break;
      const unseen = candidates.filter((candidate) => candidate[form] && !seen.has(`${form} ${candidate.id}`));
      for (const ids of slicesOf(unseen, SLICE)) {
        const matches = await database.asUser(caller, (sql) =>
          readMatches(sql, forms, form, ids, limit - found.length, room),
        );
        room -= matches.at(-1)?.bytes ?? 0;
        for (const { bytes, ...row } of matches) {
          // A page's body is returned only when the match is in it.
          found.push(row.content === null ? toListedPage(row) : toPage(row));
          seen.add(`plain ${row.id}`);
        }
        if (found.length === limit) return found;
        for (const id of ids) seen.add(`${form} ${id}`);
      }
    }
    if (!isCut) break;
  }
  return found;
}
