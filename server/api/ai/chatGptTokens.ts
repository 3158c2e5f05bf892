/*
 * Talks to the ChatGPT sign-in service: it reads the client settings, posts requests, turns token
 * replies into credentials and renews access tokens that are running out. Code exchange and
 * refresh share requestTokens, so both give a credential of the same form, with the tokens as JSON
 * in its secret. A refresh must first be claimed through the credential store, so that requests
 * which arrive together do not each spend the same refresh token. Whoever gets the claim must end
 * it, also after a failure.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { asRecord, type JsonRecord, nonEmptyText } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import { ApiFailure } from '../frame';
import { type Credential, claimRefresh, finishRefresh, readCredential } from './credentialStore';
import { interrupted, missingCredential } from './providerFailures';

const SERVICE = 'openai-codex';
const REQUEST_TIMEOUT_MS = 15_000;
/**
 * A token with a minute or less to live is renewed, so that it does not run out during the request
 * it is fetched for.
 */
const REFRESH_MARGIN_MS = 60_000;

export function chatGptUnavailableReason({ settings }: ServerContext): string | null {
  return settings.CHATGPT_CLIENT_ID?.trim()
    ? null
    : 'ChatGPT sign-in is not set up on this server. Its operator needs to set CHATGPT_CLIENT_ID.';
}

export function chatGptSettings(context: ServerContext): { clientId: string; authUrl: string } {
  const reason = chatGptUnavailableReason(context);
  if (reason) throw new ApiFailure(400, reason, 'not_configured');
  const { CHATGPT_CLIENT_ID = '', CHATGPT_AUTH_URL } = context.settings;
  // Paths that begin with a slash are appended to the address, so slashes at its end are cut off.
  // A blank address setting counts as unset.
  return {
    clientId: CHATGPT_CLIENT_ID.trim(),
    authUrl: (CHATGPT_AUTH_URL?.trim() || 'https://auth.openai.com').replace(/\/+$/, ''),
  };
}

/** Posts a form or JSON to the sign-in service. Throws for failures that may pass; the caller judges other statuses. */
export async function postToSignInService(
  context: ServerContext,
  path: string,
  body: URLSearchParams | JsonRecord,
): Promise<{ status: number; body: JsonRecord }> {
  // A network error or a timeout becomes null and is then treated like status 429 or 5xx.
  const reply = await fetch(chatGptSettings(context).authUrl + path, {
    method: 'POST',
    ...(body instanceof URLSearchParams
      ? { body }
      : { body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  }).catch(() => null);
  if (!reply || reply.status === 429 || reply.status >= 500) throw interrupted(SERVICE);
  // A body that is not JSON raises no error here. The caller finds the expected fields missing and
  // decides by that.
  return { status: reply.status, body: asRecord(await reply.json().catch(() => null)) };
}

/** The token came straight from its issuer and grants nothing here, so its signature is not checked. */
function claimsOf(token = ''): JsonRecord {
  // A token that cannot be read has no claims, which leaves the account id or expiry unknown but
  // does not stop the sign-in.
  try {
    return asRecord(JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()));
  } catch {
    return {};
  }
}

const accountIdOf = (token?: string) =>
  nonEmptyText(asRecord(claimsOf(token)['https://api.openai.com/auth']).chatgpt_account_id);

const tokenReply = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  id_token: z.string().optional(),
  expires_in: z.number().optional(),
});

const storedTokens = z.object({ accessToken: z.string(), refreshToken: z.string().optional() });
const tokensOf = ({ secret }: Credential) => storedTokens.parse(JSON.parse(secret));

/** Exchanges an authorization code or a refresh token for a credential. */
export async function requestTokens(context: ServerContext, grant: Record<string, string>): Promise<Credential> {
  const form = new URLSearchParams({ ...grant, client_id: chatGptSettings(context).clientId });
  const { data } = tokenReply.safeParse((await postToSignInService(context, '/oauth/token', form)).body);
  if (!data) {
    throw new ApiFailure(400, 'ChatGPT did not accept the sign-in. Sign in again in AI Settings.', 'sign_in_refused');
  }
  // `exp` counts seconds since 1970, hence the factor of 1000 below. It is used only if the reply
  // has no `expires_in`; with neither, the token is taken to last 3600 seconds, an hour from now.
  const { exp } = claimsOf(data.access_token);
  // The clock of this machine may be off, so the moment that the token names is the second choice.
  const expiresAt =
    data.expires_in === undefined && typeof exp === 'number'
      ? exp * 1000
      : context.now().getTime() + (data.expires_in ?? 3600) * 1000;
  // A refresh reply may leave out the refresh token, and then the one just used is kept, or the
  // next renewal would be impossible. The id token is the second place to look for the account.
  return {
    secret: JSON.stringify({ accessToken: data.access_token, refreshToken: data.refresh_token ?? grant.refresh_token }),
    accountId: accountIdOf(data.access_token) ?? accountIdOf(data.id_token),
    expiresAt: new Date(expiresAt),
  };
}

/** The access token of a stored credential, refreshed first when it is about to expire. */
export async function freshAccessToken(context: ServerContext, userId: string, stored: Credential): Promise<string> {
  const { accessToken, refreshToken } = tokensOf(stored);
  const { expiresAt } = stored;
  // Without an expiry or a refresh token there is nothing to renew by, so the token is used as it
  // is.
  if (!expiresAt || !refreshToken || expiresAt.getTime() - context.now().getTime() > REFRESH_MARGIN_MS) {
    return accessToken;
  }
  // Somebody else holds the claim. Wait briefly, read the credential again and start over, which
  // ends with a renewed token, a claim of our own or a credential that has been removed.
  if (!(await claimRefresh(context, userId, SERVICE, expiresAt))) {
    await sleep(200);
    const current = await readCredential(context, userId, SERVICE);
    if (!current) throw missingCredential(SERVICE);
    return freshAccessToken(context, userId, current);
  }
  // Stays null if the request fails, and the finally block passes that on, so the claim is ended
  // either way. On success the new credential is handed to the store before the token is returned.
  let renewed: Credential | null = null;
  try {
    renewed = await requestTokens(context, { grant_type: 'refresh_token', refresh_token: refreshToken });
    return tokensOf(renewed).accessToken;
  } finally {
    await finishRefresh(context, userId, SERVICE, renewed);
  }
}
