import { Hono } from 'hono';
import type { ServerContext } from '../../context';
import { bearerToken, readBody } from '../../http/body';
import { refusalFor } from '../../http/refusal';
import { analyticsIngest } from './analyticsIngest';
import { FunctionFailure, type ServerFunction } from './serverFunction';

const FUNCTIONS: Record<string, ServerFunction> = {
  'talvo-mindra-analytics-ingest': analyticsIngest,
};

/** Functions at `/functions/v1`, for signed-in users. */
export function functionRoutes(context: ServerContext): Hono {
  const routes = new Hono();

  routes.onError((error, c) => {
    if (error instanceof FunctionFailure) return c.json({ error: error.message }, error.status);
    const refusal = refusalFor(error);
    if (refusal) return c.json({ error: refusal.message }, refusal.status);
    context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.json({ error: 'Something went wrong on the server.' }, 500);
  });

  routes.post('/:name', async (c) => {
    const caller = await context.sessions.callerOf(bearerToken(c) ?? '');
    if (!caller) return c.json({ error: 'Please sign in again.' }, 401);
    const name = c.req.param('name');
    const called = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
    if (!called) throw new FunctionFailure(404, `There is no function called ${name}.`);
    return c.json((await called(context, caller, await readBody(c))) ?? null);
  });

  return routes;
}
