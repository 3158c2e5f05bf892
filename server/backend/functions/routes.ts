import { type Context, Hono } from 'hono';
import type { ServerContext } from '../../context';
import { isUnstorable } from '../../database/database';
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
    if (isUnstorable(error)) return c.json({ error: 'The request holds a value that cannot be stored.' }, 400);
    context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.json({ error: 'Something went wrong on the server.' }, 500);
  });

  routes.post('/:name', async (c) => {
    const token = c.req.header('Authorization')?.match(/^Bearer (\S+)$/i)?.[1] ?? '';
    const caller = context.sessions.callerOf(token);
    if (!caller) return c.json({ error: 'Please sign in again.' }, 401);
    const name = c.req.param('name');
    const called = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
    if (!called) throw new FunctionFailure(404, `There is no function called ${name}.`);
    return c.json((await called(context, caller, await bodyOf(c))) ?? null);
  });

  return routes;
}

async function bodyOf(c: Context): Promise<Record<string, unknown>> {
  const body: unknown = await c.req.json().catch(() => null);
  if (typeof body !== 'object' || body === null) {
    throw new FunctionFailure(400, 'The request is not a JSON record.');
  }
  return { ...body };
}
