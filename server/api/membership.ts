import { Hono } from 'hono';
import type { ServerContext } from '../context';
import type { ApiEnv } from './frame';

/** Access to the application: whoever signs in to this server has it, and the first one owns the server. */
export function membership({ database }: ServerContext): Hono<ApiEnv> {
  const routes = new Hono<ApiEnv>();
  routes.post('/auth/ensure-membership', async (c) => {
    await database.asService((sql) => sql.query('select shared.ensure_membership($1)', [c.get('caller').userId]));
    return c.json({ ok: true });
  });
  return routes;
}
