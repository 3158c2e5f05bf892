import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { ServerContext } from '../context';
import { type Caller, DatabaseBusyError, databaseFault } from '../database/database';

/** A refusal that the person in front of the screen may read. */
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
export type ApiEnv = { Variables: { caller: Caller } };

export const bearerToken = (c: Context) => c.req.header('Authorization')?.match(/^Bearer (\S+)$/i)?.[1] ?? null;

/** The body of a request as a record; an absent one counts as empty. */
export async function readBody(c: Context): Promise<Record<string, unknown>> {
  const text = await c.req.text();
  if (text.trim() === '') return {};
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    throw new ApiFailure(400, 'The request is not valid JSON.', 'invalid_json');
  }
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw new ApiFailure(400, 'The request must be a JSON record.', 'invalid_json');
  }
  return { ...body };
}

/** Refusals of the database that are the request's own fault; everything else is the server's. */
function failureFor(error: unknown): ApiFailure | null {
  if (error instanceof ApiFailure) return error;
  if (error instanceof DatabaseBusyError) return new ApiFailure(503, error.message, 'busy');
  const fault = databaseFault(error);
  if (!fault) return null;
  if (fault.code === '42501') return new ApiFailure(403, 'permission denied', fault.code);
  if (fault.code === '23505') return new ApiFailure(409, 'This already exists.', fault.code);
  if (fault.code === '23503') return new ApiFailure(409, 'This belongs to something that does not exist.', fault.code);
  if (fault.code === 'P0001') return new ApiFailure(400, fault.message, fault.code);
  if (fault.code.startsWith('22') || fault.code.startsWith('23')) {
    return new ApiFailure(400, 'The request holds a value that cannot be stored.', fault.code);
  }
  return null;
}

/** The REST API without its resources: who is asking, and how a refusal looks. */
export function createFrame(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.use(async (c, next) => {
    const token = bearerToken(c);
    const caller = token ? context.sessions.callerOf(token) : null;
    if (!caller) throw new ApiFailure(401, 'Please sign in again.', 'unauthorized');
    c.set('caller', caller);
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
