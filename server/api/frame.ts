/*
 * Builds the Hono app that API resources are added to. Its middleware finds out who is asking
 * before any handler runs, and its error handler turns whatever is thrown into a JSON answer, so
 * handlers can simply throw. Errors that are not recognized as the request's fault are logged and
 * answered with a general 500.
 */
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { OVERTAKEN } from '../../src/shared/errorText';
import type { ServerContext } from '../context';
import { type Caller, databaseFault } from '../database/database';
import { bearerToken, setBodyLimit, USER_LIMIT } from '../http/body';
import { withChange } from '../http/changes';
import { refusalFor } from '../http/refusal';
import { authenticate, isApiKey, isClosedToApiKeys } from './authenticate';

/** An error whose message is safe to show to the user. */
export class ApiFailure extends Error {
  override name = 'ApiFailure';
  constructor(
    readonly status: ContentfulStatusCode,
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

/** In a handler, `c.get('caller')` is whoever sent the request. */
export type ApiEnv = { Variables: { caller: Caller }; Bindings: HttpBindings };

export { readBody } from '../http/body';

/** Refusals of the database that are the request's own fault; everything else is the server's. */
function failureFor(error: unknown): ApiFailure | null {
  // Checked first, so that a failure thrown on purpose keeps its own status, message and code.
  if (error instanceof ApiFailure) return error;
  const refusal = refusalFor(error);
  if (refusal) return new ApiFailure(refusal.status, refusal.message, refusal.code);
  const fault = databaseFault(error);
  if (!fault) return null;
  if (fault.code === '42501') return new ApiFailure(403, 'permission denied', fault.code);
  if (fault.code === '23505') return new ApiFailure(409, 'This already exists.', fault.code);
  if (fault.code === '23503') return new ApiFailure(409, 'This belongs to something that does not exist.', fault.code);
  if (fault.code === OVERTAKEN) return new ApiFailure(409, fault.message, fault.code);
  // The code of a plain `RAISE EXCEPTION` in PostgreSQL, so the user reads the text that was
  // written there.
  if (fault.code === 'P0001') return new ApiFailure(400, fault.message, fault.code);
  // Has to follow the checks for 23505 and 23503, which also start with 23 and would otherwise
  // answer 400 instead of 409.
  if (fault.code.startsWith('23')) {
    return new ApiFailure(400, 'The request holds a value that cannot be stored.', fault.code);
  }
  return null;
}

/** The REST API without its resources: who is asking, and how a refusal looks. */
export function createFrame(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.use(async (c, next) => {
    const token = bearerToken(c);
    const caller = token ? await authenticate(context, token) : null;
    if (!caller) {
      const refusal = token && isApiKey(token) ? 'This API key is unknown or was revoked.' : 'Please sign in again.';
      throw new ApiFailure(401, refusal, 'unauthorized');
    }
    if (caller.apiKeyId && isClosedToApiKeys(c.req.path)) {
      throw new ApiFailure(403, 'An API key cannot do this. Sign in instead.', 'api_key_not_allowed');
    }
    c.set('caller', withChange(c, caller));
    // Comes before `next()`, so that the limit is in place when a handler reads the body.
    setBodyLimit(c, USER_LIMIT);
    await next();
  });

  api.onError((error, c) => {
    const failure = failureFor(error);
    if (!failure) context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    const { status, message, code } = failure ?? new ApiFailure(500, 'Something went wrong on the server.');
    return c.json(code ? { error: message, code } : { error: message }, status);
  });

  return api;
}

/**
 * Cuts off decimals, then clamps: with fallback 50, least 1 and most 5, "7.9" gives 5, "0" gives 1
 * and "abc" gives 50. The fallback is not clamped, and empty text counts as 0, not as missing.
 */
export function wholeNumber(text: unknown, fallback: number, least: number, most = Number.MAX_SAFE_INTEGER): number {
  const number = Number(text ?? Number.NaN);
  return Number.isFinite(number) ? Math.min(most, Math.max(least, Math.trunc(number))) : fallback;
}
