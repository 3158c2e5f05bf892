import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { DatabaseBusyError, DiskFullError, isUnstorable, ReplyTooLargeError } from '../database/database';

/** A refusal that can happen behind any of the server's protocols; each writes it in its own form. */
export class Refusal extends Error {
  override name = 'Refusal';
  constructor(
    readonly status: ContentfulStatusCode,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** What the sender may be told about an error; null when it is the server's own fault. */
export function refusalFor(error: unknown): Refusal | null {
  if (error instanceof Refusal) return error;
  if (error instanceof DatabaseBusyError) return new Refusal(503, 'busy', error.message);
  if (error instanceof ReplyTooLargeError) return new Refusal(413, 'too_large', error.message);
  if (error instanceof Error && 'code' in error && error.code === 'ENOSPC') return refusalFor(new DiskFullError());
  if (error instanceof DiskFullError) return new Refusal(507, 'disk_full', error.message);
  if (isUnstorable(error)) return new Refusal(400, 'invalid_value', 'The request holds a value that cannot be stored.');
  return null;
}
