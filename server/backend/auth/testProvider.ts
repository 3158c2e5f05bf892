/*
 * Plays the provider's side of an OpenID Connect sign-in inside the server itself. The page at
 * /authorize posts back to itself, an accepted answer leaves a grant under a fresh code, /token
 * trades that code for a signed ID token, and /keys publishes the key to check it with. Keys and
 * grants live in the memory of one call, so a restart voids open codes and earlier tokens.
 */
import { generateKeyPairSync, randomUUID, sign } from 'node:crypto';
import { Hono } from 'hono';
import { html } from 'hono/html';
import type { ServerContext } from '../../context';

/**
 * A sign-in provider for tests: whoever opens its page may be anybody, so it exists only when a setting asks for it.
 * The server talks to it exactly as it talks to the real one.
 */
export function testProviderRoutes({ addresses, log, now }: ServerContext): Hono {
  log.warn('The test provider is on: anybody who reaches this server can sign in as anybody.');
  const routes = new Hono();
  const { publicKey, privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const grants = new Map<string, { email: string; nonce: string; clientId: string }>();
  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');

  routes.get('/keys', (c) => c.json({ keys: [{ ...publicKey.export({ format: 'jwk' }), kid: 'test' }] }));

  routes.get('/authorize', (c) => {
    const query = c.req.query();
    return c.html(html`<!doctype html>
      <html lang="en">
        <title>Test provider</title>
        <meta name="viewport" content="width=device-width">
        <h1>Test provider</h1>
        <form method="post">
          ${['client_id', 'redirect_uri', 'state', 'nonce'].map(
            (name) => html`<input type="hidden" name="${name}" value="${query[name] ?? ''}">`,
          )}
          <label>E-mail <input name="email" value="${query.login_hint || 'person@example.com'}"></label>
          <button name="answer" value="accept">Accept</button>
          <button name="answer" value="refuse">Refuse</button>
        </form>
      </html>`);
  });

  routes.post('/authorize', async (c) => {
    const form = new URLSearchParams(await c.req.text());
    const back = new URL(form.get('redirect_uri') ?? '');
    // Compares only the origin, so any path there will do. An address that does not parse, such as
    // an empty one, has already thrown above.
    if (!addresses.isClient(back.origin)) return c.text('Unknown return address', 400);
    back.searchParams.set('state', form.get('state') ?? '');
    if (form.get('answer') === 'accept') {
      const code = randomUUID();
      const grant = { email: form.get('email') ?? '', nonce: form.get('nonce') ?? '' };
      grants.set(code, { ...grant, clientId: form.get('client_id') ?? '' });
      back.searchParams.set('code', code);
    } else {
      back.searchParams.set('error', 'access_denied');
      back.searchParams.set('error_description', 'The sign-in was refused.');
    }
    // 303 makes the browser follow with a GET, the method /callback is registered for.
    return c.redirect(back.href, 303);
  });

  routes.post('/token', async (c) => {
    const code = new URLSearchParams(await c.req.text()).get('code') ?? '';
    const grant = grants.get(code);
    // Deleted before it is looked at, so a code works once; a second try gets `invalid_grant`.
    grants.delete(code);
    if (!grant) return c.json({ error: 'invalid_grant' }, 400);
    // `iss` must equal the issuer that googleProvider names for tests. The same address gives the
    // same person each time: `ann@host` becomes sub `test-ann@host` and name `ann`.
    const payload = {
      iss: `${addresses.own}/auth/v1/test-provider`,
      aud: grant.clientId,
      exp: Math.floor(now().getTime() / 1000) + 300,
      nonce: grant.nonce,
      sub: `test-${grant.email}`,
      email: grant.email,
      email_verified: true,
      name: grant.email.split('@')[0],
    };
    const text = `${encode({ alg: 'RS256', kid: 'test', typ: 'JWT' })}.${encode(payload)}`;
    // Covers header and payload in their encoded form, joined by the dot, as RS256 demands.
    const signature = sign('RSA-SHA256', Buffer.from(text), privateKey).toString('base64url');
    return c.json({ id_token: `${text}.${signature}` });
  });

  return routes;
}
