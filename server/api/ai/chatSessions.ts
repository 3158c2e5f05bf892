/*
 * Lists the caller's saved chats and stores ratings of single answers. A list can leave out the
 * messages or keep only those of small chats, and one that holds messages is measured in the
 * database before it is fetched, so an oversized reply is refused without loading it. Rating finds
 * the message and changes it in place inside the stored JSON. The queries name no user, so they
 * must run through asUser.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import type { ServerContext } from '../../context';
import { MEGABYTE } from '../../http/body';
import { type ApiEnv, ApiFailure, wholeNumber } from '../frame';
import { parseBody } from '../parseBody';

const SUMMARY = 'id, user_id, session_id, title, created_at, updated_at';
/**
 * Compared with the stored size, which may be compressed. A short stored form can still unfold
 * into a huge value, so the 'small' list limits the whole size as well.
 */
const SMALL_CHAT_BYTES = 64 * 1024;
const MAX_LIST_BYTES = 64 * MEGABYTE;
/** The path of no keys gives the whole value, whose stored form may be hundreds of times shorter. */
const WHOLE_SIZE = "pg_column_size(messages #> '{}')";

/** Messages hold their images, so fifty whole chats can be hundreds of megabytes. By the query's `messages`. */
const LIGHTER_LISTS = new Map([
  ['false', SUMMARY],
  [
    'small',
    `${SUMMARY}, case when pg_column_size(messages) <= ${SMALL_CHAT_BYTES} and ${WHOLE_SIZE} <= ${MEGABYTE}
       then messages end as messages`,
  ],
]);

export function chatSessions(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.get('/v1/chat-sessions', async (c) => {
    const columns = LIGHTER_LISTS.get(c.req.query('messages') ?? '') ?? `${SUMMARY}, messages`;
    // The id settles the order of chats with equal times. Without it, a chat could show up on two
    // pages or on none.
    const list = `select ${columns} from talvo_mindra.chat_sessions order by updated_at desc, id limit $1 offset $2`;
    const range = [wholeNumber(c.req.query('limit'), 50, 1, 500), wholeNumber(c.req.query('offset'), 0, 0)];
    const sessions = await context.database.asUser(c.get('caller'), async (sql) => {
      // The summary has no messages column, so the size query would fail on it, and there is
      // nothing large to measure.
      if (columns !== SUMMARY) {
        // Measures exactly the rows that the list would return. Messages that the 'small' list
        // replaced with null add nothing, and an empty list sums to null, which becomes 0.
        const [size] = await sql.query<{ bytes: number }>(
          `select coalesce(sum(${WHOLE_SIZE}), 0)::float8 as bytes from (${list}) listed`,
          range,
        );
        if (size && size.bytes > MAX_LIST_BYTES) {
          throw new ApiFailure(413, 'These chats are too long for one reply. Ask for fewer of them.', 'too_large');
        }
      }
      return sql.query(list, range);
    });
    return c.json(sessions);
  });

  api.patch('/v1/chat-sessions/:sessionId/messages/:messageId/feedback', async (c) => {
    const { feedback } = await parseBody(c, z.object({ feedback: z.enum(['like', 'dislike']).nullable() }));
    // The row found is locked with `for update`, so that the index still points to the same
    // message when the update runs. Places count from 1 and JSON indexes from 0: the second
    // message of 'one-New' has place 2 and is named 'one-New-1'.
    const session = await context.database.asUser(c.get('caller'), async (sql) => {
      // Clients name a stored message that has no id by its session and index.
      const [found] = await sql.query<{ id: string; index: string }>(
        `select chat.id, (entry.place - 1)::text as index
         from talvo_mindra.chat_sessions chat, jsonb_array_elements(chat.messages) with ordinality entry (message, place)
         where chat.session_id = $1
           and coalesce(nullif(message ->> 'id', ''), chat.session_id || '-' || (entry.place - 1)) = $2
           and lower(trim(coalesce(message ->> 'sender', message ->> 'role'))) in ('ai', 'assistant')
         limit 1 for update of chat`,
        [c.req.param('sessionId'), c.req.param('messageId')],
      );
      if (!found) throw new ApiFailure(404, 'This answer is no longer in the saved chat.', 'not_found');
      // Taking a rating back passes null, which must become a JSON null: jsonb_set returns null
      // for an SQL null, and that would replace all the messages.
      const [updated] = await sql.query(
        `update talvo_mindra.chat_sessions
         set messages = jsonb_set(messages, array[$2::text, 'feedback'], coalesce(to_jsonb($3::text), 'null')),
           -- Clients tell by the time whether they have the newest messages. A rating must not reorder the list.
           updated_at = updated_at + interval '1 millisecond'
         where id = $1 returning ${SUMMARY}, messages`,
        [found.id, found.index, feedback],
      );
      return updated;
    });
    return c.json(session);
  });

  return api;
}
