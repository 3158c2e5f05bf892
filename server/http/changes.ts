/*
 * Reads from a request's headers what the caller's change is called, which ones it replaces and
 * how long it has waited.
 */
import type { Context } from 'hono';
import type { Caller } from '../database/database';
import { Refusal } from './refusal';

const LONGEST_NAME = 100;
const MOST_REPLACED = 100;

/** A caller, with what their request tells of the change that it makes. */
export function withChange(c: Context, caller: Caller): Caller {
  const name = c.req.header('Idempotency-Key');
  const replaced = c.req.header('X-TalvoMindra-Replaces')?.split(' ') ?? [];
  // Without a name, `replaced` is still checked here but not passed on.
  if ([name ?? '', ...replaced].some(({ length }) => length > LONGEST_NAME) || replaced.length > MOST_REPLACED) {
    throw new Refusal(400, 'invalid_idempotency_key', `An Idempotency-Key has at most ${LONGEST_NAME} characters.`);
  }
  const window = c.req.header('X-TalvoMindra-Window')?.slice(0, LONGEST_NAME);
  // A missing header or one that is no number gives NaN, which becomes undefined, as does 0.
  const waited = Number(c.req.header('X-TalvoMindra-Waited')) || undefined;
  return {
    ...caller,
    window,
    waited,
    onlyDeletes: c.req.method === 'DELETE',
    change: name ? { name, replaced } : undefined,
  };
}
