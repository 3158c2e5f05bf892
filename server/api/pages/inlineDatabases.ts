import type { Caller, Database, Sql } from '../../database/database';
import { runInWorker } from '../../workers/runInWorker';
import { type TextBeside, textBeside } from './textBeside';
import type textBesideInWorker from './textBeside.worker';

/** Shorter texts take less time than the start of a thread. */
const LONG_TEXT = 2 ** 19;
const WORK_MS = 60_000;

interface PreparedText extends TextBeside {
  /** The page's revision that it was made from. */
  updatedAt: string;
}
export type PreparedTexts = ReadonlyMap<string, PreparedText>;

/**
 * The texts of the pages that a database leaves and joins, without it. They can hold megabytes: done within the transaction
 * that moves it, this work would keep everybody's saves waiting.
 */
export async function prepareTexts(
  database: Database,
  caller: Caller,
  databaseId: string,
  target: string | null,
): Promise<PreparedTexts> {
  const texts = new Map<string, PreparedText>();
  const pages = await database.asUser(caller, (sql) =>
    sql.query<{ id: string }>(
      `select id from talvo_mindra.blocks where type <> 'database' and id in (
         select unnest(array[parent_id, $2]) from talvo_mindra.blocks where id = $1 and type = 'database')`,
      [databaseId, target],
    ),
  );
  for (const { id } of pages) {
    const [page] = await database.asUser(caller, (sql) =>
      sql.query<{ updated_at: string; content: string | null }>(
        'select updated_at, content from talvo_mindra.blocks where id = $1 and octet_length(content) > $2',
        [id, LONG_TEXT],
      ),
    );
    if (!page) continue;
    const options = { userId: caller.userId, timeoutMs: WORK_MS };
    const text = await runInWorker<typeof textBesideInWorker>('textBeside', [page.content, databaseId], options);
    texts.set(id, { ...text, updatedAt: page.updated_at });
  }
  return texts;
}

/** The text of a page without a database: as it was prepared, unless the page has changed since. A database has no text. */
export async function readTextBeside(
  sql: Sql,
  pageId: string | null,
  databaseId: string,
  texts?: PreparedTexts,
): Promise<TextBeside | null> {
  const prepared = pageId ? texts?.get(pageId) : undefined;
  const [page] = await sql.query<{ updated_at: string; content: string | null }>(
    `select updated_at, case when updated_at is distinct from $2::timestamptz then content end as content
     from talvo_mindra.blocks where id = $1 and type <> 'database' for no key update`,
    [pageId, prepared?.updatedAt ?? null],
  );
  if (!page) return null;
  return prepared?.updatedAt === page.updated_at ? prepared : textBeside(page.content, databaseId);
}
