/*
 * Serves the two ways to connect a ChatGPT account: a device code that the client polls for, and a
 * browser sign-in whose callback address is either pasted or opened directly. Each start stores a
 * login in the database and gives the client its id, which later steps use to find it again. Both
 * ways end in finishLogin, which exchanges the code once and stores the credential. The REST
 * routes check that the login belongs to the caller, while the callback page has no caller and
 * relies on a cookie set at the start.
 */
import { createHash } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { html, raw } from 'hono/html';
import { z } from 'zod';
import type { ServerContext } from '../../context';
import { type ApiEnv, ApiFailure } from '../frame';
import { parseBody } from '../parseBody';
import {
  cancelLogin,
  createLogin,
  findLogin,
  finishLogin,
  LOGIN_LIFETIME_MS,
  type Login,
  loginEnded,
  randomToken,
} from './chatGptLogins';
import { chatGptSettings, postToSignInService } from './chatGptTokens';

const CALLBACK_PATH = '/oauth/chatgpt/callback';
/** Nothing listens there: the user copies the address from the browser and pastes it into the settings. */
const MANUAL_REDIRECT_URI = 'http://localhost:1455/auth/callback';
const BROWSER_COOKIE = 'chatgpt_sign_in';

/**
 * The interval may come as text, so '2' becomes 2. A missing, unreadable or smaller value than 1
 * becomes 5 seconds instead of failing the whole reply.
 */
const deviceCode = z.object({
  device_auth_id: z.string(),
  user_code: z.string(),
  interval: z.coerce.number().min(1).catch(5),
});
const approval = z.object({ authorization_code: z.string(), code_verifier: z.string() });

/** Finishes the browser sign-in that a callback address belongs to, if the sender may do so. */
async function finishBrowserLogin(
  context: ServerContext,
  callbackUrl: string,
  isAllowed: (login: Login & { kind: 'browser' }) => boolean,
) {
  // Text that is no address counts as one without parameters, so it gets the same advice as an
  // address without a code.
  const query = URL.canParse(callbackUrl) ? new URL(callbackUrl).searchParams : new URLSearchParams();
  if (query.has('error')) throw new ApiFailure(400, 'The ChatGPT sign-in was declined.', 'sign_in_refused');
  const code = query.get('code');
  if (!code) throw new ApiFailure(400, 'Paste the full address that the browser landed on, with its code and state.');
  const login = await findLogin(context, query.get('state') ?? '');
  // An unknown, expired, device or foreign login gets one and the same answer. Nothing has been
  // changed by then, so the rightful user can still finish.
  if (login?.kind !== 'browser' || !isAllowed(login)) throw loginEnded();
  // OAuth wants the same redirect address here as in the authorization request. It comes from the
  // stored login, because the setting may have changed since.
  return finishLogin(context, login, { code, code_verifier: login.verifier, redirect_uri: login.redirectUri });
}

export function chatGptSignIn(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>().basePath('/v1/ai/provider-credentials/openai-codex/oauth');

  // Treats a login of another user like one that does not exist, so the routes below need no check
  // of their own.
  const ownLogin = async (c: Context<ApiEnv>) => {
    const { loginId } = await parseBody(c, z.object({ loginId: z.string() }));
    const login = await findLogin(context, loginId);
    return login?.userId === c.get('caller').userId ? login : null;
  };

  api.post('/device/start', async (c) => {
    const { clientId, authUrl } = chatGptSettings(context);
    const reply = await postToSignInService(context, '/api/accounts/deviceauth/usercode', { client_id: clientId });
    // The status is not looked at: any reply without the two codes ends in the failure below.
    const { data } = deviceCode.safeParse(reply.body);
    if (!data) throw new ApiFailure(400, 'ChatGPT gave no sign-in code. Use browser sign-in instead.', 'no_code');
    const { device_auth_id: deviceAuthId, user_code: userCode, interval } = data;
    const login = { kind: 'device', deviceAuthId, userCode, interval } as const;
    const { id: loginId, expiresAt } = await createLogin(context, c.get('caller'), login);
    const verificationUrl = `${authUrl}/codex/device`;
    // The device id stays in the stored login, and the client gets only the login's id and the
    // code to type in.
    return c.json({ loginId, userCode, verificationUrl, expiresAt, pollIntervalSeconds: interval });
  });

  api.post('/device/poll', async (c) => {
    const login = await ownLogin(c);
    if (login?.kind !== 'device') return c.json({ status: 'expired' });
    const pending = { status: 'pending', pollIntervalSeconds: login.interval };
    // A login that another poll is finishing is still reported as pending, because its exchange
    // may fail and put it back. The client just asks again.
    if (login.status !== 'pending') return c.json(login.status === 'completed' ? { status: 'completed' } : pending);
    const reply = await postToSignInService(context, '/api/accounts/deviceauth/token', {
      device_auth_id: login.deviceAuthId,
      user_code: login.userCode,
    });
    // The service answers with these while the user has not approved the code yet.
    if (reply.status === 403 || reply.status === 404) return c.json(pending);
    const { data } = approval.safeParse(reply.body);
    // Any other reply without a code means that waiting longer is of no use.
    if (!data) throw loginEnded();
    await finishLogin(context, login, {
      code: data.authorization_code,
      code_verifier: data.code_verifier,
      redirect_uri: `${chatGptSettings(context).authUrl}/deviceauth/callback`,
    });
    return c.json({ status: 'completed' });
  });

  api.post('/device/cancel', async (c) => {
    const login = await ownLogin(c);
    // A login that is gone counts as canceled, so canceling twice succeeds. Only one that is being
    // finished, or has been, gives 409.
    if (login && !(await cancelLogin(context, login.id))) {
      throw new ApiFailure(409, 'This sign-in was already approved.', 'already_approved');
    }
    return c.json({ status: 'canceled' });
  });

  api.post('/start', async (c) => {
    const { clientId, authUrl } = chatGptSettings(context);
    const redirectUri = context.settings.CHATGPT_REDIRECT_URI?.trim() || MANUAL_REDIRECT_URI;
    // The verifier and the browser token are separate random values: the first is shown to the
    // sign-in service only as a hash until the code is exchanged, the second goes into the cookie.
    const login = { kind: 'browser', verifier: randomToken(), redirectUri, browserToken: randomToken() } as const;
    const { id } = await createLogin(context, c.get('caller'), login);
    const query = new URLSearchParams({
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri,
      scope: 'openid profile email offline_access',
      code_challenge: createHash('sha256').update(login.verifier).digest('base64url'),
      code_challenge_method: 'S256',
      state: id,
    });
    // Without this cookie, a user could send their sign-in link to somebody else and receive that person's account.
    setCookie(c, BROWSER_COOKIE, login.browserToken, {
      path: CALLBACK_PATH,
      httpOnly: true,
      sameSite: 'Lax',
      secure: redirectUri.startsWith('https:'),
      maxAge: LOGIN_LIFETIME_MS / 1000,
    });
    // Tells the client whether to expect the callback page or a pasted address. The manual address
    // ends in /auth/callback, which does not match, so it gives 'manual'.
    const redirectMode = redirectUri.endsWith(CALLBACK_PATH) ? 'web' : 'manual';
    return c.json({ authorizationUrl: `${authUrl}/oauth/authorize?${query}`, redirectMode, redirectUri });
  });

  api.post('/complete', async (c) => {
    const { callbackUrl } = await parseBody(c, z.object({ callbackUrl: z.string().trim() }));
    // The caller's session proves here who began the sign-in, so the cookie is not needed.
    return c.json(await finishBrowserLogin(context, callbackUrl, ({ userId }) => userId === c.get('caller').userId));
  });

  return api;
}

// The message holds no data, so any opener may receive it.
const NOTIFY_OPENER = "opener?.postMessage({ type: 'talvomindra:openai-codex-oauth:complete' }, '*'); close();";
/**
 * Allows just the one inline script, by its hash. The page must therefore hold exactly this text,
 * which is why it is inserted with `raw`: escaped quotes would change the hash and the browser
 * would block it.
 */
const CALLBACK_POLICY = `default-src 'none'; script-src 'sha256-${createHash('sha256').update(NOTIFY_OPENER).digest('base64')}'`;

/** The page that the browser sign-in returns to. It carries no access token, so it lies outside the REST API. */
export function chatGptCallback(context: ServerContext): Hono {
  return new Hono().get(CALLBACK_PATH, async (c) => {
    // A missing cookie is undefined and so never equals the stored token.
    const isSameBrowser = ({ browserToken }: { browserToken: string }) => browserToken === getCookie(c, BROWSER_COOKIE);
    // Expected failures become text on the page with their own status. Other errors are thrown on.
    const failure = await finishBrowserLogin(context, c.req.url, isSameBrowser).then(
      () => null,
      (error: unknown) => {
        if (error instanceof ApiFailure) return error;
        throw error;
      },
    );
    const body = failure
      ? html`<p>${failure.message} If you began the sign-in in the app, paste this page's address into AI Settings.</p>`
      : html`<p>ChatGPT is connected. <a href="/settings?tab=ai">Back to AI Settings</a></p><script>${raw(NOTIFY_OPENER)}</script>`;
    return c.html(
      html`<!doctype html><html lang="en"><meta charset="utf-8"><title>ChatGPT sign-in</title>${body}</html>`,
      failure?.status ?? 200,
      { 'Content-Security-Policy': CALLBACK_POLICY, 'Referrer-Policy': 'no-referrer', 'Cache-Control': 'no-store' },
    );
  });
}
