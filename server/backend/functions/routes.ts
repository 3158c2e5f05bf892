/*
 * Serves the named server functions over POST. A request passes the session check, then the lookup
 * by name, then the operator check where the table has one, and only then the function itself.
 * Whatever is thrown on the way ends in `onError`, which decides between a told refusal and a
 * logged 500.
 */
import { Hono } from 'hono';
import { ADMIN_OPERATIONS, SYSTEM_HEALTH } from '../../../src/shared/adminReports';
import type { ServerContext } from '../../context';
import { bearerToken, readBody } from '../../http/body';
import { refusalFor } from '../../http/refusal';
import { isOperator, OPERATORS_ONLY } from '../../operators';
import { adminOperations } from './admin/adminOperations';
import { systemHealth } from './admin/systemHealth';
import { analyticsIngest } from './analyticsIngest';
import { FunctionFailure, type ServerFunction } from './serverFunction';

/**
 * The admin functions do not check rank themselves, so an entry for them must be wrapped in this.
 */
const forOperators =
  (called: ServerFunction): ServerFunction =>
  async (context, caller, body) => {
    if (!(await isOperator(context.database, caller))) throw new FunctionFailure(403, OPERATORS_ONLY);
    return called(context, caller, body);
  };

const FUNCTIONS: Record<string, ServerFunction> = {
  'talvo-mindra-analytics-ingest': analyticsIngest,
  [ADMIN_OPERATIONS]: forOperators(adminOperations),
  [SYSTEM_HEALTH]: forOperators(systemHealth),
};

/** Functions at `/functions/v1`, for signed-in users. */
export function functionRoutes(context: ServerContext): Hono {
  const routes = new Hono();

  routes.onError((error, c) => {
    if (error instanceof FunctionFailure) return c.json({ error: error.message }, error.status);
    const refusal = refusalFor(error);
    if (refusal) return c.json({ error: refusal.message }, refusal.status);
    // An unexpected error goes to the log in full, while the client gets a general sentence
    // without its details.
    context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.json({ error: 'Something went wrong on the server.' }, 500);
  });

  routes.post('/:name', async (c) => {
    const caller = await context.sessions.callerOf(bearerToken(c) ?? '');
    if (!caller) return c.json({ error: 'Please sign in again.' }, 401);
    const name = c.req.param('name');
    // `hasOwn` keeps inherited names out: a request for "constructor" gets the 404.
    const called = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
    if (!called) throw new FunctionFailure(404, `There is no function called ${name}.`);
    // A function that returns nothing is answered with `null`, since `undefined` has no JSON form.
    return c.json((await called(context, caller, await readBody(c))) ?? null);
  });

  return routes;
}
