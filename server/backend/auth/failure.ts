/*
 * Defines the refusals of sign-in, each with a status and a code for clients, and tells whether
 * sign-up is closed.
 */
import type { ServerContext } from '../../context';
import { Refusal } from '../../http/refusal';

/** A refusal with the code by which the client tells it apart. */
export class AuthFailure extends Refusal {
  override name = 'AuthFailure';
}

export const invalidCredentials = () => new AuthFailure(400, 'invalid_credentials', 'Invalid login credentials');

export const sessionEnded = () =>
  new AuthFailure(403, 'session_not_found', 'Session from session_id claim in JWT does not exist');

/**
 * ' Closed ' counts as closed too; a missing setting or another value leaves sign-up open.
 */
export const isSignUpClosed = ({ settings }: ServerContext) => settings.SIGN_UP?.trim().toLowerCase() === 'closed';

export const signUpClosed = () =>
  new AuthFailure(422, 'signup_disabled', 'This server does not take new accounts. Ask the person who runs it.');
