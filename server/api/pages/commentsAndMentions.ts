import { Hono } from 'hono';
import type { ServerContext } from '../../context';
import type { ApiEnv } from '../frame';

/** Comments carry their author: nothing else tells a client who wrote them. */
const COMMENTS = `
  select comment.id, block_id, page_id, parent_comment_id, content, is_resolved, resolved_by, resolved_at, created_by,
    comment.created_at, comment.updated_at,
    jsonb_build_object('id', created_by, 'full_name', author.full_name, 'avatar_url', author.avatar_url,
      'email', author.email) as author
  from talvo_mindra.comments comment left join talvo_mindra.profiles author on author.id = comment.created_by`;

const MENTIONS = `
  select id, source_block_id, source_page_id, mention_type, target_id, target_date, display_text, position_start,
    position_end, created_by, created_at, updated_at
  from talvo_mindra.mentions`;

/** The comments and mentions of a page or of one place on it, oldest first. They are written through the table interface. */
export function commentsAndMentions(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const lists = {
    '/v1/comments/block/:key': `${COMMENTS} where block_id = $1 order by comment.created_at, comment.id`,
    '/v1/comments/page/:key': `${COMMENTS} where page_id = $1 order by comment.created_at, comment.id`,
    '/v1/mentions/block/:key': `${MENTIONS} where source_block_id = $1 order by created_at, id`,
    '/v1/mentions/page/:key': `${MENTIONS} where source_page_id = $1 order by created_at, id`,
  };
  for (const [path, text] of Object.entries(lists)) {
    api.get(path, async (c) =>
      c.json(await context.database.asUser(c.get('caller'), (sql) => sql.query(text, [c.req.param('key')]))),
    );
  }
  return api;
}
