/*
 * Drives a running test server from the outside, through the Supabase client and plain fetch, and
 * checks sign-up, sign-in, renewal, sign-out, recovery, password changes and Google sign-in. One
 * server, its database, its mail folder and its clock are shared by the tests except the last,
 * which starts its own. What one test leaves behind is therefore visible to later ones, so they
 * use different addresses. Order matters too: the sign-up test must create the first account of
 * the server, and the recovery test expects an empty mail folder.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestServer, TEST_PASSWORD, type TestServer } from '../../testing';

let server: TestServer;
/**
 * Milliseconds by which the server's clock runs ahead of the real one. It is not set back, so
 * tests after the refresh test run with 61 seconds added.
 */
let clock = 0;

beforeAll(async () => {
  server = await startTestServer({
    // Reads the offset at each call, so a test can move the time of a server that is already
    // running.
    now: () => new Date(Date.now() + clock),
    settings: { SIGN_IN_TEST_PROVIDER: '1' },
  });
}, 60_000);
afterAll(() => server.close());

/** A browser of its own: a client with a storage that nobody else sees. */
function browser() {
  // Holds the session and the verifier that the client keeps between asking for a code and
  // exchanging it. With one map per client, a code asked for in one browser cannot be exchanged in
  // another.
  const stored = new Map<string, string>();
  const client = createClient(server.address, 'public-key', {
    db: { schema: 'talvo_mindra' },
    auth: {
      flowType: 'pkce',
      autoRefreshToken: false,
      storage: {
        // A Map answers undefined for a missing key, while the storage interface expects null.
        getItem: (key) => stored.get(key) ?? null,
        setItem: (key, value) => void stored.set(key, value),
        removeItem: (key) => void stored.delete(key),
      },
    },
  });
  return client;
}

/**
 * The new browser has no session of its own, so the outcome depends on the given token alone.
 */
const refresh = (token: string) => browser().auth.refreshSession({ refresh_token: token });

/** Where an address leads, without following it. */
async function redirectOf(address: string, init: RequestInit = {}): Promise<URL> {
  // Without the manual mode, fetch would follow the redirect and its Location header would be
  // lost.
  const reply = await fetch(address, { redirect: 'manual', ...init });
  // The reply's text serves as the failure message, so a missing redirect shows what the server
  // said instead. The clone leaves the body of the original unread.
  expect(reply.headers.get('Location'), await reply.clone().text()).toBeTruthy();
  return new URL(reply.headers.get('Location') ?? '');
}

test('signing up opens a session, makes the first account the owner, and refuses short passwords', async () => {
  const first = browser();
  // Eleven characters are refused here and twelve are accepted below, which pins the minimum
  // length at twelve.
  const short = await first.auth.signUp({ email: 'ada@example.com', password: '11characte1' });
  expect(short.error).toMatchObject({ code: 'weak_password', status: 422 });

  const made = await first.auth.signUp({
    email: ' Ada@Example.com ',
    password: '12characters',
    options: { data: { full_name: 'Ada', app_id: 'talvo_mindra' } },
  });
  expect(made.error).toBeNull();
  // A signed token has three parts divided by dots: header, payload and signature.
  expect(made.data.session?.access_token.split('.')).toHaveLength(3);
  expect(made.data.user).toMatchObject({ email: 'ada@example.com', user_metadata: { full_name: 'Ada' } });

  const second = browser();
  await second.auth.signUp({ email: 'bob@example.com', password: TEST_PASSWORD });
  // Each client asks for active memberships without naming a user. One row per client shows both
  // the role and that neither sees the other's membership.
  const roles = [first, second].map(async (client) => {
    const { data } = await client.schema('shared').from('app_memberships').select('role').eq('status', 'active');
    return data;
  });
  expect(await Promise.all(roles)).toEqual([[{ role: 'owner' }], [{ role: 'user' }]]);
  const { data: profile } = await first.from('profiles').select('full_name, email').eq('full_name', 'Ada').single();
  expect(profile).toEqual({ full_name: 'Ada', email: 'ada@example.com' });

  // A taken address yields no session and a user without identities, which is how the client
  // recognises it. The password differs from Ada's, since the right one would sign her in, as the
  // next test shows.
  const taken = await browser().auth.signUp({ email: 'ada@example.com', password: TEST_PASSWORD });
  expect(taken.data).toMatchObject({ session: null, user: { identities: [] } });
  const wrong = await browser().auth.signInWithPassword({ email: 'ada@example.com', password: TEST_PASSWORD });
  expect(wrong.error).toMatchObject({ code: 'invalid_credentials', status: 400 });
});

test('a repeated sign-up signs in with the right password, and tries no more passwords than a sign-in may', async () => {
  const carol = { email: 'carol@example.com', password: '12characters' };
  const made = await browser().auth.signUp(carol);
  const again = await browser().auth.signUp(carol);
  // The same user id proves that the second sign-up opened the existing account instead of making
  // another.
  expect(again.data.session?.user.id).toBe(made.data.user?.id);

  const wrong = { ...carol, password: TEST_PASSWORD };
  // The successful repeat above has cleared the count, so these ten guesses reach the limit of 10
  // for one sender without passing it.
  for (let guess = 0; guess < 10; guess += 1) {
    expect((await browser().auth.signUp(wrong)).data).toMatchObject({ session: null, user: { identities: [] } });
  }
  // The eleventh attempt is refused although its password is right, and the answer looks like that
  // for a wrong one. A guesser thus cannot notice a hit beyond the limit.
  expect((await browser().auth.signUp(carol)).data).toMatchObject({ session: null, user: { identities: [] } });
  // Sign-in draws on the same count as sign-up, so switching between them gains no further
  // guesses. Here the limit is stated openly with 429.
  expect((await browser().auth.signInWithPassword(carol)).error).toMatchObject({ status: 429 });
});

test('a refresh token works once, and once more when its reply was lost', async () => {
  const { refreshToken } = await server.signUp('refresh@example.com');
  const first = await refresh(refreshToken);
  // The session's number went from 0 to 1 with the first renewal. Token 0 is now one behind and
  // still within 60 seconds, so it gets the same successor again and the number stays at 1.
  const again = await refresh(refreshToken);
  expect(again.data.session?.refresh_token).toBe(first.data.session?.refresh_token);
  // Token 1 is the current one, so this raises the number to 2.
  const next = await refresh(first.data.session?.refresh_token ?? '');
  expect(next.error).toBeNull();

  // One second more than the 60 in which a replaced token may be repeated regardless of use. From
  // here on, only an unused successor can excuse token 1.
  clock += 61_000;
  const lost = await refresh(first.data.session?.refresh_token ?? '');
  expect(lost.data.session?.refresh_token, 'no reply has arrived yet').toBe(next.data.session?.refresh_token);
  const headers = { Authorization: `Bearer ${lost.data.session?.access_token}` };
  // This request uses the access token that came with number 2, which shows the server that the
  // reply has arrived. Without it, the next renewal with token 1 would still be taken for a lost
  // reply.
  expect((await fetch(`${server.address}/api/v1/pages`, { headers })).status).toBe(200);
  // Token 1 is now too old and its successor is in use, so neither excuse holds and the session is
  // deleted.
  const late = await refresh(first.data.session?.refresh_token ?? '');
  expect(late.error).toMatchObject({ code: 'refresh_token_already_used' });
  const holder = await refresh(next.data.session?.refresh_token ?? '');
  expect(holder.error, 'a token in two hands ends the session').toMatchObject({ code: 'refresh_token_not_found' });
  // The signature covers the number as well, so changing 0 to 1 makes the token fail before a
  // session is looked up.
  const forged = await refresh(refreshToken.replace(/\.0\./, '.1.'));
  expect(forged.error).toMatchObject({ code: 'refresh_token_not_found' });
});

test('a local sign-out ends its own session at once, a global one all of them', async () => {
  const email = 'devices@example.com';
  const desk = await server.signUp(email);
  const phone = browser();
  await phone.auth.signInWithPassword({ email, password: TEST_PASSWORD });
  // Both tokens are copied before signing out, because the client forgets them then.
  const { access_token = '', refresh_token = '' } = (await phone.auth.getSession()).data.session ?? {};
  expect((await phone.auth.signOut({ scope: 'local' })).error).toBeNull();
  const headers = { Authorization: `Bearer ${access_token}` };
  // The access token's own hour has not passed. It is refused because its session has ended, which
  // the server checks besides the signature.
  expect((await fetch(`${server.address}/api/v1/pages`, { headers })).status).toBe(401);
  expect((await refresh(refresh_token)).error).toMatchObject({ code: 'refresh_token_not_found' });
  // The local scope must leave the other device of the same account signed in.
  expect((await desk.api('/v1/pages')).status).toBe(200);

  await phone.auth.signInWithPassword({ email, password: TEST_PASSWORD });
  expect((await phone.auth.signOut({ scope: 'global' })).error).toBeNull();
  expect((await desk.api('/v1/pages')).status).toBe(401);
  expect((await refresh(desk.refreshToken)).error).toMatchObject({ code: 'refresh_token_not_found' });
});

test('a mailed link sets a new password, once, in the browser that asked', async () => {
  const email = 'forgetful@example.com';
  const user = await server.signUp(email);
  const client = browser();
  const redirectTo = `${server.address}/login?recovery=1`;
  // An unknown address gets the same answer as a known one, so the reply does not tell who has an
  // account.
  expect((await client.auth.resetPasswordForEmail('nobody@example.com', { redirectTo })).error).toBeNull();
  expect((await client.auth.resetPasswordForEmail(email, { redirectTo })).error).toBeNull();
  const letters = await readdir(join(server.dataDir, 'mail'));
  // One letter for two requests: nothing was written for the unknown address. The count also
  // requires that no earlier test has sent mail.
  expect(letters).toHaveLength(1);
  const letter = await readFile(join(server.dataDir, 'mail', letters[0] ?? ''), 'utf8');
  const link = /http\S+/.exec(letter)?.[0] ?? '';

  const target = await redirectOf(link);
  expect(`${target.origin}${target.pathname}`).toBe(`${server.address}/login`);
  expect(target.searchParams.get('recovery')).toBe('1');
  // This browser lacks the verifier that was stored when the recovery was asked for, so the code
  // alone is worth nothing to it.
  const stranger = await browser().auth.exchangeCodeForSession(target.searchParams.get('code') ?? '');
  expect(stranger.error).not.toBeNull();

  // The link still works after it was opened once, and gives another code. A fresh one is needed
  // where a failed exchange has reached the server, as a code is deleted before its verifier is
  // checked.
  const code = (await redirectOf(link)).searchParams.get('code') ?? '';
  expect((await client.auth.exchangeCodeForSession(code)).data.user?.email).toBe(email);
  // The first exchange has deleted the code, so the same browser cannot use it twice either.
  expect((await client.auth.exchangeCodeForSession(code)).error).not.toBeNull();
  // No current password is given: a session that began with the mailed link may set a new one
  // without it.
  expect((await client.auth.updateUser({ password: 'a brand new password' })).error).toBeNull();

  const signIn = (password: string) => browser().auth.signInWithPassword({ email, password });
  expect((await signIn(TEST_PASSWORD)).error).toMatchObject({ code: 'invalid_credentials' });
  expect((await signIn('a brand new password')).error).toBeNull();
  expect((await user.api('/v1/pages')).status, 'other sessions end with the old password').toBe(401);
  // Once the password is changed, the link leads back with an error instead of a code, so an old
  // letter cannot open the account later.
  expect((await redirectOf(link)).searchParams.get('error_code')).toBe('otp_expired');
});

test('a new password needs the current one; other data of the account does not', async () => {
  const client = browser();
  await client.auth.signUp({ email: 'careful@example.com', password: TEST_PASSWORD });
  const password = 'another long password';
  // The current password is missing in the first attempt and wrong in the second; both must be
  // refused.
  for (const attempt of [{ password }, { password, current_password: 'wrong password' }]) {
    expect((await client.auth.updateUser(attempt)).error).toMatchObject({ status: 400 });
  }
  expect((await client.auth.updateUser({ password, current_password: TEST_PASSWORD })).error).toBeNull();
  // Changing only the metadata goes through without the current password.
  const { data } = await client.auth.updateUser({ data: { avatar_url: '/me.png' } });
  expect(data.user?.user_metadata).toMatchObject({ avatar_url: '/me.png' });
});

test('a new password that is sent again because its answer got lost is not refused', async () => {
  const user = await server.signUp('late@example.com');
  // Uses fetch directly, because the test has to choose the Idempotency-Key header itself.
  const change = (name: string, passwords: object) =>
    fetch(`${server.address}/auth/v1/user`, {
      method: 'PUT',
      headers: {
        Authorization: `Bearer ${user.accessToken}`,
        'Content-Type': 'application/json',
        'Idempotency-Key': name,
      },
      body: JSON.stringify(passwords),
    }).then(({ status }) => status);
  const passwords = { password: 'another long password', current_password: TEST_PASSWORD };
  // The calls run one after the other. At the second, the current password it names is already out
  // of date, and only the repeated key marks it as the same change.
  expect([await change('first', passwords), await change('first', passwords)]).toEqual([200, 200]);
  // Under a new key this counts as a change of its own, so the outdated current password is
  // refused.
  expect(await change('second', { ...passwords, password: 'a third long password' })).toBe(400);
});

type Browser = ReturnType<typeof browser>;

async function startGoogle(client: Browser, redirectTo: string): Promise<string> {
  // Makes the client return the provider's address instead of trying to navigate there. The call
  // also stores the verifier in this client, which must later exchange the code.
  const options = { redirectTo, skipBrowserRedirect: true };
  return (await client.auth.signInWithOAuth({ provider: 'google', options })).data.url ?? '';
}

/** Where a person lands who answers the provider's page. */
async function comeBack(client: Browser, email: string, answer: 'accept' | 'refuse'): Promise<URL> {
  // Follows the sign-in one redirect at a time: from the server to the provider's page, from the
  // posted answer to the server's way back, and from there to the login page with a code or an
  // error.
  const page = await redirectOf(await startGoogle(client, `${server.address}/login`));
  // The page's own parameters are posted along with the answer, so that the provider can tie it to
  // the sign-in that was started.
  const form = new URLSearchParams([...page.searchParams, ['email', email], ['answer', answer]]);
  const back = await redirectOf(page.href, { method: 'POST', body: form });
  return redirectOf(back.href);
}

test('Google sign-in goes to the provider and comes back with a code, or with the refusal', async () => {
  const client = browser();
  const refused = await comeBack(client, 'eve@example.com', 'refuse');
  expect(refused.pathname).toBe('/login');
  expect(refused.searchParams.get('error')).toBe('access_denied');

  const accepted = await comeBack(client, 'eve@example.com', 'accept');
  expect(accepted.searchParams.get('state')).toBeTruthy();
  const { data } = await client.auth.exchangeCodeForSession(accepted.searchParams.get('code') ?? '');
  expect(data.user).toMatchObject({ email: 'eve@example.com', user_metadata: { full_name: 'eve' } });

  // A return address outside this server is refused at the start, before the provider is involved,
  // so no code can be sent there.
  const elsewhere = await fetch(await startGoogle(client, 'https://example.com/login'), { redirect: 'manual' });
  expect(elsewhere.status).toBe(400);
});

test('whoever signed up with an address of somebody else is out when its owner comes with Google', async () => {
  const email = 'victim@example.com';
  // Signs up with a password but never opens a mail, so nothing has proven that the address is
  // theirs.
  const impostor = await server.signUp(email);
  const client = browser();
  const accepted = await comeBack(client, email, 'accept');
  const { data } = await client.auth.exchangeCodeForSession(accepted.searchParams.get('code') ?? '');
  expect(data.user?.email).toBe(email);
  expect((await impostor.api('/v1/pages')).status).toBe(401);
  // The impostor's password must be gone too, or they could simply sign in again after losing the
  // session.
  const again = await browser().auth.signInWithPassword({ email, password: TEST_PASSWORD });
  expect(again.error).toMatchObject({ code: 'invalid_credentials' });
  // The owner has no password yet, and may set one.
  expect((await client.auth.updateUser({ password: 'a password of my own' })).error).toBeNull();
});

/**
 * Takes over the account with this address and leaves the given client signed in to it.
 */
type Way = (client: Browser, email: string) => Promise<unknown>;

const byMailLink: Way = async (client, email) => {
  await client.auth.resetPasswordForEmail(email, { redirectTo: `${server.address}/login?recovery=1` });
  const letters = await readdir(join(server.dataDir, 'mail'));
  const texts = await Promise.all(letters.map((name) => readFile(join(server.dataDir, 'mail', name), 'utf8')));
  // Picks the letter by its address, since the mail folder still holds letters of earlier tests.
  const link = /http\S+/.exec(texts.find((text) => text.includes(email)) ?? '')?.[0] ?? '';
  await client.auth.exchangeCodeForSession((await redirectOf(link)).searchParams.get('code') ?? '');
  return client.auth.updateUser({ password: 'a password of my own' });
};
const byGoogle: Way = async (client, email) => {
  const accepted = await comeBack(client, email, 'accept');
  return client.auth.exchangeCodeForSession(accepted.searchParams.get('code') ?? '');
};

test.each([
  ['a mailed link', byMailLink],
  ['Google', byGoogle],
])('who takes an account back by %s has it alone', async (name, takeBack) => {
  const email = `${name.replaceAll(' ', '-').toLowerCase()}@example.com`;
  const impostor = await server.signUp(email);
  const { key } = await impostor.send<{ key: string }>('POST', '/v1/api-keys', { name: 'script' });
  const push = {
    device_id: 'phone',
    channels: ['browser'],
    push_subscription: {
      endpoint: 'https://push.example.com/1',
      keys: { p256dh: 'p'.repeat(87), auth: 'a'.repeat(22) },
    },
  };
  await impostor.send('POST', '/v1/notification-devices', push);
  await impostor.send('POST', '/v1/notification-devices', { ...push, device_id: 'registered long ago' });
  // With the trigger off, the second device can be left without a session. A plain comparison with
  // the kept session would give null for it and spare the row, so this covers the deletion of such
  // devices.
  await server.context.database.asService(async (sql) => {
    await sql.query('alter table talvo_mindra.notification_devices disable trigger note_session');
    await sql.query("update talvo_mindra.notification_devices set session_id = null where device_id like '%ago'");
    await sql.query('alter table talvo_mindra.notification_devices enable trigger note_session');
  });
  await impostor.send('PUT', '/v1/ai/provider-credentials/openai', { credential: 'sk-of-the-impostor' });
  await impostor.client.storage.from('talvo-mindra-media').upload(`${impostor.id}/plan.png`, 'plan');
  const sign = async (bearer: string) => {
    const body = { path: `${impostor.id}/plan.png` };
    const headers = { Authorization: `Bearer ${bearer}` };
    return (await impostor.api('/platform/storage/media/signed-url', { method: 'POST', body, headers })).json();
  };
  // Signs the same file once with the session and once with the API key, as an address made by
  // either could outlive its maker.
  const addresses = [await sign(impostor.accessToken), await sign(key)].map(({ data }) => data.signedUrl);

  // Tries what the impostor had, and reads through the owner's client which devices and provider
  // keys are left in the account.
  const ways = async () => {
    const { data: devices } = await client.from('notification_devices').select('device_id');
    const { data: keys } = await client.from('provider_credentials').select('provider');
    return {
      session: (await impostor.api('/v1/pages')).status,
      refresh: (await refresh(impostor.refreshToken)).error?.code,
      key: (await impostor.api('/v1/pages', { headers: { Authorization: `Bearer ${key}` } })).status,
      files: await Promise.all(addresses.map(async (address) => (await fetch(address)).status)),
      devices,
      keys,
    };
  };
  // The other's script goes on meanwhile.
  let isOver = false;
  const tokens: string[] = [];
  const goOn = async (obtain: () => Promise<string | undefined>) => {
    // The flag is looked at only between calls, so a call already under way still adds its token.
    // Failed calls add an empty string, which is filtered out later.
    while (!isOver) tokens.push((await obtain()) ?? '');
  };
  // Two loops race with the takeover: one makes API keys in the old session, the other signs in
  // with the old password. They would catch a session or key that slips in while access is being
  // ended.
  const script = [
    goOn(
      async () => (await (await impostor.api('/v1/api-keys', { method: 'POST', body: { name: 'new' } })).json()).key,
    ),
    goOn(async () => {
      const { data } = await browser().auth.signInWithPassword({ email, password: TEST_PASSWORD });
      return data.session?.access_token;
    }),
  ];
  const client = browser();
  await takeBack(client, email);
  isOver = true;
  // Waits for the last calls, so that tokens obtained at the very end are tested as well.
  await Promise.all(script);
  const opening = tokens.filter(Boolean).map(async (token) => {
    const { status } = await impostor.api('/v1/pages', { headers: { Authorization: `Bearer ${token}` } });
    return status;
  });
  // The set must hold 401 and nothing else. It would be empty, and fail, if the loops had obtained
  // no token, so the race is known to have taken place.
  expect(new Set(await Promise.all(opening))).toEqual(new Set([401]));
  expect(await ways()).toEqual({
    session: 401,
    refresh: 'refresh_token_not_found',
    key: 401,
    files: [400, 400],
    devices: [],
    keys: [],
  });
  // The account itself survives: only the access to it was taken away.
  expect((await client.from('profiles').select('email').eq('email', email)).data).toEqual([{ email }]);
});

test('Google takes nothing from an owner who has opened a link in their mail', async () => {
  const email = 'owner@example.com';
  await server.signUp(email);
  const client = browser();
  await byMailLink(client, email);
  // Google is used in a separate browser, so the session in the first one can show whether it was
  // left alone.
  await byGoogle(browser(), email);
  expect((await client.auth.refreshSession()).error).toBeNull();
  const password = 'a password of my own';
  expect((await browser().auth.signInWithPassword({ email, password })).error).toBeNull();
});

test('without provider settings, the way back says that Google sign-in is not set up', async () => {
  const plain = await startTestServer();
  try {
    const settings = await fetch(`${plain.address}/auth/v1/settings`);
    expect(await settings.json()).toMatchObject({ external: { google: false } });
    // The failure arrives as a redirect with a description, so that the person lands on a page of
    // the app.
    const back = await redirectOf(`${plain.address}/auth/v1/authorize?provider=google`);
    expect(back.searchParams.get('error_description')).toContain("isn't set up");
  } finally {
    // Closes the extra server even when an expectation above fails.
    await plain.close();
  }
});
