import { Hono } from 'hono';
import type { ServerContext } from '../../context';
import type { ApiEnv } from '../frame';
import { wholeNumber } from '../pages/pages';

export function chatSessions(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.get('/v1/chat-sessions', async (c) => {
    const sessions = await context.database.asUser(c.get('caller'), (sql) =>
      sql.query(
        `select id, user_id, session_id, title, messages, created_at, updated_at from talvo_mindra.chat_sessions
         order by updated_at desc, id limit $1 offset $2`,
        [wholeNumber(c.req.query('limit'), 50, 1, 500), wholeNumber(c.req.query('offset'), 0, 0)],
      ),
    );
    return c.json(sessions);
  });
  return api;
}
