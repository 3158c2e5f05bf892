import type { Context } from 'hono';
import type { z } from 'zod';
import { ApiFailure, readBody } from './frame';

/** The request's body, checked against a schema; the first problem is the refusal's message. */
export async function parseBody<Body>(c: Context, schema: z.ZodType<Body>): Promise<Body> {
  const parsed = schema.safeParse(await readBody(c));
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  throw new ApiFailure(400, `Invalid ${issue?.path.join('.') || 'request'}: ${issue?.message}`, 'invalid_request');
}
