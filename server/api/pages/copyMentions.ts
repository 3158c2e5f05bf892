import type { Caller, Database } from '../../database/database';
import { slicedTask } from '../../jobs/slicedTask';
import { runBounded } from '../../workers/runBounded';
import { type Mention, placeMentions } from './placeMentions';

/** Far more than the text of a page names. Those that it no longer names are left behind in the records. */
const MOST_MENTIONS = 5000;

/**
 * The recorded mentions of a page that the text of its copy still holds, as `mentionCopying` takes them. Done before the
 * transaction that makes the copy, as others would wait for that.
 */
export async function findMentionsToCopy(
  database: Database,
  caller: Caller,
  sourceId: string | null,
  content: unknown,
): Promise<string[]> {
  if (!sourceId) return [];
  const mentions = await database.asUser(caller, (sql) =>
    sql.query<Mention>(
      `select id, display_text, mention_type, target_id from talvo_mindra.mentions
       where source_page_id = $1 and display_text <> '' limit ${MOST_MENTIONS}`,
      [sourceId],
    ),
  );
  return mentions.length === 0 ? [] : runBounded(caller.userId, 'placeMentions', placeMentions, mentions, content);
}

/** Records for the copy of a page the pages, people and days that its text still mentions. */
export const mentionCopying = slicedTask<{ mentionsOf: string }>('copy-mentions', [
  async (sql, places, { mentionsOf }) => {
    await sql.query(
      `insert into talvo_mindra.mentions (source_page_id, source_block_id, display_text, mention_type, target_id, target_date)
       select $1, place ->> 1, display_text, mention_type, target_id, target_date
       from (select place::jsonb from unnest($2::text[]) place) places
       join talvo_mindra.mentions on id = place ->> 0`,
      [mentionsOf, places],
    );
  },
]);
