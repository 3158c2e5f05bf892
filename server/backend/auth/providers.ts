/*
 * Signs people in through Google without storing anything between the two halves of the trip.
 * /authorize signs what it must remember into the state and sends the browser off; /callback
 * checks that state, trades the provider's code for a profile, finds the account for it and
 * returns to the asking page with a code of this server's own. What one half signs the other reads
 * back by name, so both must change together. The test setting swaps the provider's addresses and
 * leaves the path the same.
 */
import { type Context, Hono } from 'hono';
import { generateUuid } from '../../../src/shared/ids';
import type { ServerContext } from '../../context';
import { accountOfProvider, type ProviderProfile } from './accounts';
import { endAccess } from './endAccess';
import { AuthFailure, isSignUpClosed } from './failure';
import { verifyIdToken } from './idToken';
import { issueCode } from './openSessions';
import { testProviderRoutes } from './testProvider';

const STATE_SECONDS = 600;
const GOOGLE = {
  issuers: ['https://accounts.google.com', 'accounts.google.com'],
  authorize: 'https://accounts.google.com/o/oauth2/v2/auth',
  token: 'https://oauth2.googleapis.com/token',
  keys: 'https://www.googleapis.com/oauth2/v3/certs',
};

interface Provider {
  issuers: string[];
  authorize: string;
  token: string;
  keys: string;
  clientId: string;
  clientSecret: string;
}

/** What the settings make of Google sign-in; null when it is not set up. */
function googleProvider({ settings, addresses }: ServerContext): Provider | null {
  // Wins over Google even when a client id and secret are set. The base must match where
  // providerRoutes mounts the test routes, since the server fetches tokens and keys there itself.
  if (settings.SIGN_IN_TEST_PROVIDER === '1') {
    const base = `${addresses.own}/auth/v1/test-provider`;
    return {
      issuers: [base],
      authorize: `${base}/authorize`,
      token: `${base}/token`,
      keys: `${base}/keys`,
      clientId: 'test',
      clientSecret: 'test',
    };
  }
  const { GOOGLE_CLIENT_ID: clientId, GOOGLE_CLIENT_SECRET: clientSecret } = settings;
  return clientId && clientSecret ? { ...GOOGLE, clientId, clientSecret } : null;
}

interface Helpers {
  returnAddress(c: Context): string;
  challengeOf(value: string, method: string): string;
}

/** Sign-in through Google: there with a signed state, back with a code, and on to the page that asked. */
export function providerRoutes(context: ServerContext, { returnAddress, challengeOf }: Helpers): Hono {
  const { tokens, addresses } = context;
  const routes = new Hono();
  if (context.settings.SIGN_IN_TEST_PROVIDER === '1') routes.route('/test-provider', testProviderRoutes(context));

  const withQuery = (address: string, query: Record<string, string>) => {
    // `set` replaces a parameter of the same name and leaves the others: an address ending in
    // `?next=a` ends in `?next=a&code=…` afterwards.
    const url = new URL(address);
    for (const [key, value] of Object.entries(query)) url.searchParams.set(key, value);
    return url.href;
  };
  // OAuth wants the same redirect address in the token request as in the authorize request, so
  // both take it from here.
  const callbackOf = (c: Context) => `${addresses.originOf(c.req.url)}/auth/v1/callback`;

  routes.get('/settings', (c) =>
    c.json({
      external: { email: true, google: googleProvider(context) !== null },
      disable_signup: isSignUpClosed(context),
      mailer_autoconfirm: true,
    }),
  );

  routes.get('/authorize', async (c) => {
    // Throws for an address that is not allowed, so that no later redirect, not even one with an
    // error, can lead there.
    const redirectTo = returnAddress(c);
    const provider = c.req.query('provider') === 'google' ? googleProvider(context) : null;
    const clientState = c.req.query('state') || generateUuid();
    if (!provider) {
      return c.redirect(
        withQuery(redirectTo, {
          error: 'provider_disabled',
          error_description: "Google sign-in isn't set up on this server.",
          state: clientState,
        }),
      );
    }
    // Comes after the provider check, as it throws where a missing provider is reported to the
    // page. A plain challenge enters the state already hashed.
    const codeChallenge = challengeOf(c.req.query('code_challenge') ?? '', c.req.query('code_challenge_method') ?? '');
    // Goes out twice, inside the signed state and as a parameter. The ID token has to bring it
    // back, which ties that token to this one trip.
    const nonce = generateUuid();
    const state = await tokens.sign(
      { purpose: 'provider', codeChallenge, redirectTo, clientState, nonce },
      STATE_SECONDS,
    );
    const { prompt, login_hint: loginHint } = c.req.query();
    return c.redirect(
      withQuery(provider.authorize, {
        client_id: provider.clientId,
        redirect_uri: callbackOf(c),
        response_type: 'code',
        scope: 'openid email profile',
        state,
        nonce,
        ...(prompt ? { prompt } : {}),
        ...(loginHint ? { login_hint: loginHint } : {}),
      }),
    );
  });

  routes.get('/callback', async (c) => {
    const flow = await tokens.verify(c.req.query('state') ?? '');
    // Recovery links are signed with the same `tokens`, so the purpose keeps one of them from
    // passing as a state. Without a valid state there is no return address to rely on, hence an
    // error and no redirect.
    if (flow?.purpose !== 'provider') {
      throw new AuthFailure(400, 'bad_oauth_state', 'This sign-in has ended. Please start it again.');
    }
    const redirectTo = String(flow.redirectTo);
    const state = String(flow.clientState);
    const refused = c.req.query('error');
    if (refused) {
      const description = c.req.query('error_description') ?? 'The sign-in was cancelled.';
      return c.redirect(withQuery(redirectTo, { error: refused, error_description: description, state }));
    }
    try {
      // Asks the provider before the database work starts, so that a slow reply is not waited for
      // inside it.
      const profile = await profileOf(c.req.query('code') ?? '', callbackOf(c), String(flow.nonce));
      const { code, isReclaimed } = await context.database.asService(async (sql) => {
        const { userId, isReclaimed } = await accountOfProvider(sql, profile, !isSignUpClosed(context));
        if (isReclaimed) await endAccess(context, sql, userId, null);
        const codeChallenge = String(flow.codeChallenge);
        const opening = { userId, beganWith: 'google', codeChallenge, now: context.now() };
        return { code: await issueCode(sql, opening), isReclaimed };
      });
      if (isReclaimed) await tellOfEndedAccess(profile.email);
      return c.redirect(withQuery(redirectTo, { code, state }));
    } catch (error) {
      // A browser navigating here needs a redirect, not the JSON that authRoutes gives for errors.
      // An AuthFailure has words for the user; other errors are logged and reach the page only as
      // a general text.
      if (error instanceof AuthFailure) {
        return c.redirect(withQuery(redirectTo, { error: error.code, error_description: error.message, state }));
      }
      context.log.error('Google sign-in failed', error);
      const description = 'Google did not confirm the sign-in. Please try again.';
      return c.redirect(withQuery(redirectTo, { error: 'server_error', error_description: description, state }));
    }
  });

  /** An owner who had signed up with a password did all of it themselves, and would miss their keys. */
  async function tellOfEndedAccess(email: string): Promise<void> {
    const text = [
      'You have signed in to TalvoMindra with Google for the first time.',
      'Anybody could have signed up with your address before that, so the password, API keys, keys of AI providers and',
      'devices for reminders that your account had do not work any more. You can set up new ones in the settings.',
    ].join(' ');
    const letter = { to: email, subject: 'Earlier ways into your TalvoMindra account have ended', text };
    // A mail that fails is only logged: by now the account is changed, and the sign-in still goes
    // through.
    await context.mail
      .send(letter)
      .catch((error) => context.log.error('A mail about ended access was not sent', error));
  }

  async function profileOf(code: string, redirectUri: string, nonce: string): Promise<ProviderProfile> {
    const provider = googleProvider(context);
    if (!provider) throw new Error('Google sign-in was switched off meanwhile.');
    const reply = await fetch(provider.token, {
      method: 'POST',
      body: new URLSearchParams({
        grant_type: 'authorization_code',
        code,
        client_id: provider.clientId,
        client_secret: provider.clientSecret,
        redirect_uri: redirectUri,
      }),
      signal: AbortSignal.timeout(15_000),
    });
    if (!reply.ok) throw new Error(`The code was refused with status ${reply.status}.`);
    const { id_token: idToken } = await reply.json();
    const claims = await verifyIdToken(String(idToken), {
      issuers: provider.issuers,
      audience: provider.clientId,
      keys: provider.keys,
      nonce,
      now: context.now(),
    });
    const { sub, email, name, picture } = claims;
    // Only the boolean true passes; the text "true" does not. Without this check an account could
    // be opened for an address its holder never proved.
    if (typeof sub !== 'string' || typeof email !== 'string' || claims.email_verified !== true) {
      throw new Error('Google has not confirmed the mail address.');
    }
    const data = {
      ...(typeof name === 'string' ? { full_name: name, name } : {}),
      ...(typeof picture === 'string' ? { avatar_url: picture, picture } : {}),
    };
    return { provider: 'google', providerId: sub, email, data };
  }

  return routes;
}
