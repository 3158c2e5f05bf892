import { compileStoredOptionFinder, normalizeSelectOptions } from '../../../src/database/engine/values/options';
import { chunksOf } from '../../../src/shared/chunks';
import { runSerially } from '../../../src/shared/runSerially';
import { HIDDEN_KEYS, type OptionFinder, shownTextsOf } from '../../../src/shared/shownTexts';
import { type Database, DiskFullError, lock, preferIndexScans, type Sql } from '../../database/database';
import { parseInTurns, piecesOf } from '../../http/largeBody';
import type { Job } from '../../jobs/job';
import { takeTurn } from '../../workers/turns';
import { joinIndexedTexts, PLAIN_PART, signatureOf, toIndexedText, toSearchForms } from './searchText';
import { shownLines } from './shownLines';

/** What one transaction indexes at most, so that a save does not wait for it. */
const SLICE = { pages: 500, bytes: 300_000 };

/** A content of this length takes longer to parse than a save should wait. */
const LONG_CONTENT = 250_000;
const BLOCKS_AT_ONCE = 500;
/** Under this name the making of entries takes turns with what people ask for. */
const TURNS = 'search index';

interface IndexedPage {
  id: string;
  owner: string | null;
  updated_at: string;
  database_id: string | null;
  title: string;
  properties: unknown;
  content: string | null;
}

/**
 * The next pages whose entry is out of date: those that one user may see, or anybody's. The latter begin at the other
 * end, so that a search and the background do not make the same entries.
 */
async function nextPending(sql: Sql, userId: string | null): Promise<{ ids: string[]; hasMore: boolean }> {
  const oldest = (condition: string) =>
    `(select page_id from search.pending where ${condition} order by owner, id limit ${SLICE.pages})`;
  const latest = `(select page_id from search.pending order by owner desc, id desc limit ${SLICE.pages})`;
  const pending = await sql.query<{ id: string; bytes: number | null }>(
    `select page_id as id, (select octet_length(coalesce(content, '')) + pg_column_size(properties)
       from talvo_mindra.blocks where id = page_id) as bytes
     from (${userId ? `${oldest('owner = $1')} union ${oldest('owner is null')}` : latest}) pending`,
    userId ? [userId] : [],
  );
  const ids = new Set<string>();
  let total = 0;
  for (const { id, bytes } of pending) {
    if (total > SLICE.bytes) return { ids: [...ids], hasMore: true };
    if (!ids.has(id)) total += bytes ?? 0;
    ids.add(id);
  }
  return { ids: [...ids], hasMore: pending.length >= SLICE.pages };
}

function parseContent(content: string | null): unknown {
  try {
    return JSON.parse(content ?? 'null');
  } catch {
    return content;
  }
}

/** The text of a long page, with room for requests after every few blocks. */
async function indexLongText(content: string): Promise<string> {
  const parsed = await parseInTurns(TURNS, piecesOf([Buffer.from(content)]), () => {}).catch(() => content);
  const texts: string[] = [];
  for (const blocks of Array.isArray(parsed) ? chunksOf(parsed, BLOCKS_AT_ONCE) : [parsed]) {
    texts.push(await takeTurn(TURNS, () => toIndexedText(shownLines(blocks))));
  }
  return joinIndexedTexts(texts);
}

type OptionsOfDatabases = Map<string | null, Map<string, OptionFinder>>;

interface Entry {
  id: string;
  /** Its columns as JSON. */
  record: string;
}

async function toEntry(
  { title, properties, content, database_id, ...page }: IndexedPage,
  options: OptionsOfDatabases,
): Promise<Entry> {
  const isLong = content !== null && content.length > LONG_CONTENT;
  const plainTitle = toSearchForms(title).plain;
  const property_text = toIndexedText(shownTextsOf(properties, options.get(database_id)));
  const body = isLong ? await indexLongText(content) : toIndexedText(shownLines(parseContent(content)));
  const entry = {
    ...page,
    title: plainTitle,
    property_text,
    body,
    has_accents: [property_text, body].some((text) => text.includes(PLAIN_PART)),
    signature: `\\x${signatureOf(plainTitle, property_text, body).toString('hex')}`,
  };
  return { id: page.id, record: JSON.stringify(entry) };
}

/** The options of each column of some databases, whose rows hold them by their ids, also once it is a column of texts. */
async function readOptions(sql: Sql, databaseIds: Array<string | null>) {
  const columns = await sql.query<{ database_id: string; property_id: string; options: unknown }>(
    `select database_id, property_id, coalesce(property_config -> 'options', property_config -> 'kept_options') as options
     from talvo_mindra.database_schemas
     where database_id = any($1::text[]) and property_config ?| array['options', 'kept_options']`,
    [databaseIds],
  );
  const options: OptionsOfDatabases = new Map();
  for (const { database_id, property_id, options: list } of columns) {
    const ofDatabase = options.get(database_id) ?? new Map();
    options.set(database_id, ofDatabase.set(property_id, compileStoredOptionFinder(normalizeSelectOptions(list))));
  }
  return options;
}

async function readSlice(sql: Sql, userId: string | null) {
  await preferIndexScans(sql);
  const { ids, hasMore } = await nextPending(sql, userId);
  // Read the markers before the pages: a save that commits in between adds a new one.
  const markers = await sql.query<{ id: number }>('select id from search.pending where page_id = any($1::text[])', [
    ids,
  ]);
  const pages = await sql.query<IndexedPage>(
    `select id, created_by as owner, updated_at, database_id, content,
       case jsonb_typeof(properties) when 'object' then (properties #- '{metadata,version_history}') - $2::text[] end
         as properties,
       left(coalesce(talvo_mindra.title_text(coalesce(properties -> 'title', properties -> 'Name')), ''), 2000) as title
     from unnest($1::text[]) pending (page_id)
       cross join lateral (select * from talvo_mindra.blocks where id = page_id offset 0) page
     where type in ('page', 'database', 'database_row') and not in_trash and not archived
       and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`,
    [ids, [...HIDDEN_KEYS].filter((key) => key !== 'metadata')],
  );
  const options = await readOptions(
    sql,
    pages.map(({ database_id }) => database_id),
  );
  return { markers: markers.map(({ id }) => id), pages, options, hasMore };
}

async function storeEntries(sql: Sql, markers: number[], entries: Entry[]): Promise<void> {
  await lock(sql, 'search index');
  // Markers that are gone belong to pages that somebody else has indexed meanwhile, maybe in a newer state.
  const done = await sql.query<{ page_id: string }>(
    'delete from search.pending where id = any($1::bigint[]) returning page_id',
    [markers],
  );
  const ids = new Set(done.map(({ page_id }) => page_id));
  await sql.query('delete from search.pages where id = any($1::text[])', [[...ids]]);
  await sql.query('insert into search.pages select * from json_populate_recordset(null::search.pages, $1::json)', [
    `[${entries.flatMap(({ id, record }) => (ids.has(id) ? [record] : [])).join(',')}]`,
  ]);
}

/** Whether there is more to do. The texts are made between two transactions, so that a save can come first. */
async function indexSlice(database: Database, userId: string | null): Promise<boolean> {
  // Who searches waits for no other work of the server than their own.
  const turnOf = userId ?? undefined;
  const { markers, pages, options, hasMore } = await database.asService((sql) => readSlice(sql, userId), turnOf);
  if (markers.length === 0) return false;
  const entries: Entry[] = [];
  for (const page of pages) entries.push(await toEntry(page, options));
  // An entry can be as long as its page. On a nearly full disk that would take the room that deletions need.
  await database.asService((sql) => storeEntries(sql, markers, entries), turnOf, 'user');
  // What is written meanwhile can wait for the next time: on each slice of a large deletion, another one would follow.
  return hasMore;
}

function ignoreFullDisk(error: unknown): void {
  if (!(error instanceof DiskFullError)) throw error;
}

/** What one transaction removes: its log can take as much room as the texts. */
const REMOVED_BYTES = 2_000_000;

/** On a full disk, the texts of deleted pages must not wait in the index until there is room. */
async function removeDeleted(database: Database): Promise<void> {
  const removeSome = (sql: Sql) =>
    sql.query(
      `delete from search.pages where id = any(array(
         select id from (
           select id, sum(size) over (order by id) - size as bytes_before from (
             select id, pg_column_size(body) as size from search.pages
             where id in (select page_id from search.pending)
               and not exists (select from talvo_mindra.blocks page where page.id = pages.id and not page.in_trash)
           ) deleted
         ) listed where bytes_before < $1
       )) returning id`,
      [REMOVED_BYTES],
    );
  while ((await database.asService(removeSome, TURNS, 'deletion')).length > 0);
}

/** Brings the search index up to date, for one user's pages or for all. */
export function updateSearchIndex(database: Database, userId: string | null, signal?: AbortSignal): Promise<void> {
  // Each key press can begin a search. The later ones find the work done, instead of doing it at the same time.
  return runSerially(`search index of ${userId}`, async () => {
    try {
      while (await indexSlice(database, userId)) signal?.throwIfAborted();
    } catch (error) {
      // What was indexed before can still be found.
      ignoreFullDisk(error);
      if (!userId) await removeDeleted(database).catch(ignoreFullDisk);
    }
  });
}

export const searchIndexJob: Job = {
  name: 'search-index',
  everyMs: 30_000,
  run: ({ database }, { signal }) => updateSearchIndex(database, null, signal),
};
