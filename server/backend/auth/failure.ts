import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { ServerContext } from '../../context';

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

export const isSignUpClosed = ({ settings }: ServerContext) => settings.SIGN_UP?.trim().toLowerCase() === 'closed';

export const signUpClosed = () =>
  new AuthFailure(422, 'signup_disabled', 'This server does not take new accounts. Ask the person who runs it.');
