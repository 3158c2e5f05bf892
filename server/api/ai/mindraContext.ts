import { storableText } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';

const MAX_PASSAGES = 8;
/** A longer prompt is searched by its beginning. */
const MAX_QUERY_LENGTH = 2000;

/**
 * Passages ranked by the prompt's words that they hold. A word counts for more the fewer passages hold it, so "the"
 * needs no stop list in any language. Small files travel whole, since passages without a match fill the places left.
 */
const BEST_PASSAGES = `
  with passage as not materialized (
    select chunk.file_id, chunk.place, chunk.content, chunk.search, file.name, file.mindra_id
    from talvo_mindra.mindra_chunks chunk join talvo_mindra.mindra_files file on file.id = chunk.file_id
    where file.mindra_id = any ($1::text[])
  ),
  word as (
    select plainto_tsquery('simple', lexeme) as query from unnest(to_tsvector('english', $2)) limit 64
  ),
  hit as (
    select file_id, place, count(*) over (partition by query) as passages
    from word join passage on search @@ query
  ),
  score as (
    select file_id, place, sum(1 / sqrt(passages)) as score from hit group by file_id, place
  )
  select mindra_id, name, content from passage left join score using (file_id, place)
  order by score desc nulls last, place, file_id limit $3`;

/** The instructions of the caller's selected Mindras, each with the passages of its files that fit the prompt. */
export async function mindraInstructions(
  { database }: ServerContext,
  caller: Caller,
  ids: readonly string[],
  prompt: string,
): Promise<string> {
  if (ids.length === 0) return '';
  return database.asUser(caller, async (sql) => {
    const mindras = await sql.query<{ id: string; name: string; instructions: string }>(
      `select id, name, instructions from talvo_mindra.mindras
       where id = any ($1::text[]) and scopes -> 'app' is distinct from 'false' order by array_position($1::text[], id)`,
      [ids],
    );
    const passages = await sql.query<{ mindra_id: string; name: string; content: string }>(BEST_PASSAGES, [
      mindras.map(({ id }) => id),
      storableText(prompt.slice(0, MAX_QUERY_LENGTH)),
      MAX_PASSAGES,
    ]);
    const sections = mindras.flatMap(({ id, name, instructions }) => [
      `## Profile: ${name}\n${instructions}`,
      ...passages
        .filter((passage) => passage.mindra_id === id)
        .map((passage) => `Reference material from the file "${passage.name}":\n"""\n${passage.content}\n"""`),
    ]);
    return sections.join('\n\n');
  });
}
