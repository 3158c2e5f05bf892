import type { AuthSession, SessionResult } from './types';

/** Sends a request of this session. A 401 is answered once with a new token and a repeat, but never as another user. */
export async function sendWithSession(
  session: AuthSession | null,
  renew: () => Promise<SessionResult>,
  send: (newToken?: string) => Promise<Response>,
): Promise<Response> {
  const response = await send();
  if (response.status !== 401 || !session) return response;
  const renewed = (await renew()).data.session;
  return renewed?.user.id === session.user.id ? send(renewed.access_token) : response;
}
