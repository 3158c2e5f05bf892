import { type Context, Hono } from 'hono';
import { generateUuid } from '../../../src/shared/ids';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { bearerToken, readBody } from '../../http/body';
import { withChange } from '../../http/changes';
import { hasLeft } from '../../http/closing';
import { refusalFor } from '../../http/refusal';
import { senderOf } from '../../http/sender';
import { MailFailure } from '../../mail';
import type { SignedInCaller } from '../../sessions';
import { ConcurrencyLimit } from '../../shares/waiting';
import {
  type Account,
  accountByEmail,
  accountById,
  createAccount,
  describeAccount,
  normalizeEmail,
  noteProvenEmail,
} from './accounts';
import { type Asker, limitGuesses, limitRecoveryEmails } from './attempts';
import { endAccess } from './endAccess';
import { AuthFailure, invalidCredentials, isSignUpClosed, sessionEnded, signUpClosed } from './failure';
import { deviceOf, isKnownDevice, keepDevice, rememberDevice } from './knownDevices';
import {
  closeSession,
  endSessions,
  exchangeCode,
  holdSession,
  issueCode,
  openSession,
  refreshSession,
  type SessionReply,
  sha256,
} from './openSessions';
import { hashPassword, isPassword, passwordProblem } from './passwords';
import { providerRoutes } from './providers';

const RECOVERY_SECONDS = 3600;

type Body = Record<string, unknown>;
const textOf = (body: Body, key: string) => {
  const value = body[key];
  return typeof value === 'string' ? value : '';
};
const recordOf = (value: unknown): Body =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {};

interface AccountChange {
  userId: string;
  sessionId: string;
  /** The name of the request, by which it is known when it comes again. */
  name: string | undefined;
  body: Body;
}

function checkPassword(password: string): void {
  const fault = passwordProblem(password);
  if (fault) throw new AuthFailure(422, 'weak_password', fault);
}

function checkEmail(email: string): void {
  if (email.length > 254 || !/^[^\s@]+@[^\s@]+$/.test(email)) {
    throw new AuthFailure(400, 'email_address_invalid', 'Unable to validate email address: invalid format');
  }
}

/** Every access token carries these, and the header of a request has room for 16 kB. */
const MAX_METADATA_BYTES = 8000;

function checkMetadata(metadata: Body): void {
  if (Buffer.byteLength(JSON.stringify(metadata)) <= MAX_METADATA_BYTES) return;
  throw new AuthFailure(422, 'validation_failed', 'The details of this account are too long.');
}

/** The challenge whose verifier only the asking browser holds; without one, a code would work for anybody. */
function challengeOf(value: string, method: string): string {
  // Browsers cannot hash on plain-http addresses, and send the verifier itself there.
  if (value && method === 'plain') return sha256(value);
  if (!value || method.toLowerCase() !== 's256') {
    throw new AuthFailure(400, 'validation_failed', 'A code challenge with the method S256 is needed.');
  }
  return value;
}

/** In a steady flood some never get their turn. They hear of it, and have another chance when they try again. */
const LONGEST_WAIT_MS = 20_000;

/** Sign-in at `/auth/v1`. */
export function authRoutes(context: ServerContext): Hono {
  const { database, tokens, sessions, addresses } = context;
  const routes = new Hono();
  /** Senders take turns at what strangers may ask about accounts, so that one who sends hundreds keeps nobody else out. */
  const senderTurns = new ConcurrencyLimit({ ofAccount: 2 });
  let arrivals = 0;
  let turns = 0;
  const inTurn = <Result>(c: Context, work: (sender: string) => Promise<Result>): Promise<Result> =>
    new Promise((resolve, reject) => {
      const sender = senderOf(c.env.incoming, context);
      const arrival = ++arrivals;
      let isOver = false;
      const end = () => {
        isOver = true;
        reject(new AuthFailure(429, 'over_request_rate_limit', 'Too many sign-ins at once. Please try again.'));
      };
      const patience = setTimeout(end, LONGEST_WAIT_MS).unref();
      const take = async () => {
        clearTimeout(patience);
        // A flood of guesses whose sender is gone would still keep out everybody else at that address.
        if (isOver || hasLeft(c)) throw new AuthFailure(408, 'request_timeout', 'The request was canceled.');
        turns += 1;
        return work(sender);
      };
      // Whoever comes last goes first, so that nobody at that address waits behind hundreds of guesses. Each fourth turn
      // is for the one who has waited longest.
      const rank = () => (turns % 4 === 0 ? arrival : -arrival);
      senderTurns.run(take, sender, rank).then(resolve, reject);
    });

  const callerOf = async (c: Context): Promise<SignedInCaller> => {
    const token = bearerToken(c) ?? '';
    if (!(await tokens.verify(token))) {
      throw new AuthFailure(403, 'bad_jwt', 'invalid JWT: unable to parse or verify signature');
    }
    const caller = await sessions.callerOf(token);
    if (!caller) throw sessionEnded();
    return caller;
  };

  const returnAddress = (c: Context): string => {
    const asked = c.req.query('redirect_to');
    if (!asked) return `${addresses.originOf(c.req.url)}/login`;
    if (addresses.isReturn(asked)) return asked;
    throw new AuthFailure(400, 'validation_failed', 'This return address is not allowed.');
  };

  routes.onError((error, c) => {
    if (error instanceof AuthFailure) {
      const { status, code, message } = error;
      const weak = code === 'weak_password' ? { weak_password: { reasons: ['length'] } } : {};
      return c.json({ code, error_code: code, msg: message, ...weak }, status);
    }
    if (error instanceof MailFailure) {
      context.log.error(error.message);
      return c.json({ error_code: 'unexpected_failure', msg: 'The email could not be sent.' }, 500);
    }
    const refusal = refusalFor(error);
    if (refusal) return c.json({ error_code: refusal.code, msg: refusal.message }, refusal.status);
    context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.json({ error_code: 'unexpected_failure', msg: 'Something went wrong on the server.' }, 500);
  });

  routes.post('/signup', async (c) => {
    if (isSignUpClosed(context)) throw signUpClosed();
    const body = await readBody(c);
    const email = normalizeEmail(textOf(body, 'email'));
    checkEmail(email);
    checkPassword(textOf(body, 'password'));
    const metadata = recordOf(body.data);
    checkMetadata(metadata);
    const passwordHash = await inTurn(c, (sender) => hashPassword(textOf(body, 'password'), sender));
    const account = await database.asService((sql) => createAccount(sql, { email, passwordHash, metadata }));
    // Whoever signs up again because the answer got lost has the account's password. A try counts as one to sign in.
    const proven = account
      ? { userId: account.id }
      : await inTurn(c, () => authenticate(c, email, textOf(body, 'password'))).catch(wrongPassword);
    if (!proven) {
      // A taken address looks like a new account without identities: the client says what it wants to say about it.
      const created = context.now().toISOString();
      return c.json({ id: generateUuid(), aud: 'authenticated', email, identities: [], created_at: created });
    }
    return opened(c, (device) => openSession(context, { ...proven, beganWith: 'password', device }));
  });

  /** Opens a session in the browser that asks, which is known to the account from then on. */
  async function opened(c: Context, open: (device: string) => Promise<SessionReply>) {
    const device = deviceOf(c);
    const session = await open(device);
    keepDevice(c, context, device);
    return c.json(session);
  }

  /** The account of an address, if there is one, and who asks about it. */
  const findAccount = (c: Context, email: string) =>
    database.asService(async (sql) => {
      const [account, device] = [await accountByEmail(sql, email), deviceOf(c)];
      const isKnown = account !== null && (await isKnownDevice(context, sql, account.id, device));
      const asker: Asker = { sender: senderOf(c.env.incoming, context), knownDevice: isKnown ? device : null };
      return { account, asker };
    });

  /** Also stands for too many wrong ones, which are refused without a look at them. */
  function wrongPassword(error: unknown): null {
    if (error instanceof AuthFailure) return null;
    throw error;
  }

  async function authenticate(c: Context, email: string, given: string) {
    const { account, asker } = await findAccount(c, email);
    const password = account?.encrypted_password ?? null;
    const isRight = await limitGuesses(context, asker, { account: email, password }, () =>
      isPassword(given, password, asker.sender),
    );
    if (!account || !isRight) throw invalidCredentials();
    return { userId: account.id, password };
  }

  routes.post('/token', async (c) => {
    const body = await readBody(c);
    switch (c.req.query('grant_type')) {
      case 'password': {
        const email = normalizeEmail(textOf(body, 'email'));
        const proven = await inTurn(c, () => authenticate(c, email, textOf(body, 'password')));
        return opened(c, (device) => openSession(context, { ...proven, beganWith: 'password', device }));
      }
      case 'refresh_token':
        return c.json(await refreshSession(context, textOf(body, 'refresh_token')));
      case 'pkce':
        return opened(c, (device) => {
          const [code, verifier] = [textOf(body, 'auth_code'), textOf(body, 'code_verifier')];
          return inTurn(c, () => exchangeCode(context, { code, verifier, device }));
        });
      default:
        throw new AuthFailure(400, 'validation_failed', 'unsupported_grant_type');
    }
  });

  routes.get('/user', async (c) => {
    const { userId } = await callerOf(c);
    const account = await database.asService((sql) => accountById(sql, userId));
    if (!account) throw new AuthFailure(403, 'user_not_found', 'User from sub claim in JWT does not exist');
    return c.json(describeAccount(account));
  });

  routes.put('/user', async (c) => {
    const { userId, sessionId } = await callerOf(c);
    const name = withChange(c, { userId, email: null }).change?.name;
    const body = await readBody(c);
    const account = await changeAccount(c, { userId, sessionId, name, body }).catch(async (error: unknown) => {
      // Sent again because its answer got lost, the request names a password that was the current one before it.
      const changed = name && (await database.asService((sql) => findChanged(sql, userId, name)));
      if (!changed) throw error;
      return changed;
    });
    return c.json(describeAccount(account));
  });

  async function findChanged(sql: Sql, userId: string, name: string): Promise<Account | null> {
    const done = await sql.query('select from talvo_mindra.named_changes where user_id = $1 and name = $2', [
      userId,
      name,
    ]);
    return done.length > 0 ? accountById(sql, userId) : null;
  }

  async function changeAccount(c: Context, { userId, sessionId, name, body }: AccountChange): Promise<Account> {
    const password = textOf(body, 'password');
    const change = password ? await newPassword(userId, sessionId, password, body) : null;
    const account = await database.asService(async (sql) => {
      if (name) {
        await sql.query('insert into talvo_mindra.named_changes (user_id, name) values ($1, $2)', [userId, name]);
      }
      await sql.query(
        `update auth.users set raw_user_meta_data = raw_user_meta_data || $2,
           encrypted_password = coalesce($3, encrypted_password), updated_at = now() where id = $1`,
        [userId, recordOf(body.data), change?.hash ?? null],
      );
      await holdSession(sql, sessionId);
      if (change) {
        // The others may belong to someone who knew the old password, or who signed up with an address that is not theirs.
        const end = change.isByLink ? endAccess : endSessions;
        await end(context, sql, userId, sessionId);
        if (change.isByLink) await noteProvenEmail(sql, userId);
        await rememberDevice(context, sql, userId, deviceOf(c));
        // A reset link is good for one new password.
        await sql.query("update auth.sessions set began_with = 'password' where id = $1", [sessionId]);
      }
      const changed = await accountById(sql, userId);
      if (changed && body.data) checkMetadata(changed.raw_user_meta_data);
      return changed;
    });
    if (!account) throw new AuthFailure(404, 'user_not_found', 'User not found');
    return account;
  }

  async function newPassword(userId: string, sessionId: string, password: string, body: Body) {
    checkPassword(password);
    const { stored, beganWith } = await database.asService(async (sql) => {
      const [session] = await sql.query<{ began_with: string }>('select began_with from auth.sessions where id = $1', [
        sessionId,
      ]);
      return { stored: (await accountById(sql, userId))?.encrypted_password ?? null, beganWith: session?.began_with };
    });
    // An open session must not be enough to take the account; a reset link proves more.
    const isByLink = beganWith === 'recovery';
    const knowsPassword = () =>
      limitGuesses(context, { sender: sessionId, knownDevice: null }, { account: userId, password: stored }, () =>
        isPassword(textOf(body, 'current_password'), stored, userId),
      );
    const proven = !stored || isByLink || (await knowsPassword());
    if (!proven) {
      throw new AuthFailure(400, 'invalid_credentials', 'The current password is not correct.');
    }
    if (await isPassword(password, stored, userId)) {
      throw new AuthFailure(422, 'same_password', 'New password should be different from the old password.');
    }
    return { hash: await hashPassword(password, userId), isByLink };
  }

  routes.post('/recover', async (c) => {
    const body = await readBody(c);
    const email = normalizeEmail(textOf(body, 'email'));
    checkEmail(email);
    const codeChallenge = challengeOf(textOf(body, 'code_challenge'), textOf(body, 'code_challenge_method'));
    const redirectTo = returnAddress(c);
    const account = await inTurn(c, async () => {
      const found = await findAccount(c, email);
      await limitRecoveryEmails(context, found.asker, email);
      return found.account;
    });
    if (account) {
      const token = await tokens.sign(
        { purpose: 'recovery', sub: account.id, codeChallenge, redirectTo, password: passwordMark(account) },
        RECOVERY_SECONDS,
      );
      await context.mail.send({
        to: account.email,
        subject: 'Set a new password for TalvoMindra',
        text: 'Open this address within an hour, in the browser that asked for it, to set a new password:',
        link: `${addresses.originOf(c.req.url)}/auth/v1/verify?type=recovery&token=${token}`,
      });
    }
    return c.json({});
  });

  /** Changes with the password, so that a used recovery link ends. */
  const passwordMark = (account: { encrypted_password: string | null }) =>
    tokens.fingerprint('recovery', account.encrypted_password ?? '');

  routes.get('/verify', async (c) => {
    const claims = await tokens.verify(c.req.query('token') ?? '');
    const target = new URL(typeof claims?.redirectTo === 'string' ? claims.redirectTo : `${addresses.own}/login`);
    const code = await database.asService(async (sql) => {
      if (claims?.purpose !== 'recovery' || !claims.sub || typeof claims.codeChallenge !== 'string') return null;
      const account = await accountById(sql, claims.sub);
      if (!account || claims.password !== passwordMark(account)) return null;
      const { codeChallenge } = claims;
      return issueCode(sql, { userId: account.id, beganWith: 'recovery', codeChallenge, now: context.now() });
    });
    if (code) {
      target.searchParams.set('code', code);
    } else {
      target.searchParams.set('error', 'access_denied');
      target.searchParams.set('error_code', 'otp_expired');
      target.searchParams.set('error_description', 'Email link is invalid or has expired');
    }
    return c.redirect(target.href);
  });

  routes.post('/logout', async (c) => {
    const { userId, sessionId } = await callerOf(c);
    const scope = c.req.query('scope') ?? 'global';
    if (scope === 'local') await closeSession(context, sessionId);
    const keep = { global: null, others: sessionId }[scope];
    if (keep !== undefined) await database.asService((sql) => endSessions(context, sql, userId, keep));
    return c.body(null, 204);
  });

  routes.route('/', providerRoutes(context, { returnAddress, challengeOf }));
  return routes;
}
