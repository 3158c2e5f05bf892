import type { ContentfulStatusCode } from 'hono/utils/http-status';

/** A refusal with the code by which the client tells it apart. */
export class AuthFailure extends Error {
  override name = 'AuthFailure';
  constructor(
    readonly status: ContentfulStatusCode,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}
