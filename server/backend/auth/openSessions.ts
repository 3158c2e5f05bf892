/*
 * Opens, renews and ends sessions, and issues the one-time codes that lead to them. A session is a
 * row with a counter: renewing raises the counter, and the refresh token is derived from id and
 * counter. Codes go through exchangeCode into openSession, which shares the making of the reply
 * with refreshSession. Whenever rows are deleted here, context.sessions is told afterwards which
 * sessions are closed.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { type Account, accountById, describeAccount } from './accounts';
import { AuthFailure, invalidCredentials, sessionEnded } from './failure';
import { rememberDevice } from './knownDevices';

const ACCESS_SECONDS = 3600;
const CODE_SECONDS = 600;
/**
 * How long a refresh token still works after its successor was made, as two windows may renew at once. It works longer
 * while nobody has used what it was renewed to: that reply was lost.
 */
const REUSE_SECONDS = 60;

/**
 * refresh_number belongs to the newest refresh token. While used_number is below it, nobody has
 * used what the latest renewal gave.
 */
interface StoredSession {
  id: string;
  user_id: string;
  began_with: string;
  refresh_number: number;
  refreshed_at: string;
  used_number: number;
}

const equal = (given: string, expected: string) => {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  // timingSafeEqual throws on buffers of different length, so the lengths are compared first.
  return one.length === other.length && timingSafeEqual(one, other);
};
export const sha256 = (text: string) => createHash('sha256').update(text).digest('base64url');

/** Nothing secret is stored: a refresh token is its session's id and its number, signed. */
function refreshToken({ tokens }: ServerContext, session: StoredSession): string {
  // The same row gives the same token again, which is how a repeated renewal can return an
  // identical successor.
  const text = `${session.id}.${session.refresh_number}`;
  return `${text}.${tokens.fingerprint('refresh', text)}`;
}

async function sessionReply(context: ServerContext, session: StoredSession, account: Account) {
  // The token carries the session's id and the number of its renewal, so a request made with it
  // can be traced to both.
  const accessToken = await context.tokens.sign(
    {
      sub: account.id,
      aud: 'authenticated',
      role: 'authenticated',
      email: account.email,
      session_id: session.id,
      refresh_number: session.refresh_number,
      amr: [{ method: session.began_with, timestamp: Math.floor(context.now().getTime() / 1000) }],
      app_metadata: account.raw_app_meta_data,
      user_metadata: account.raw_user_meta_data,
    },
    ACCESS_SECONDS,
  );
  return {
    access_token: accessToken,
    token_type: 'bearer',
    expires_in: ACCESS_SECONDS,
    expires_at: Math.floor(context.now().getTime() / 1000) + ACCESS_SECONDS,
    refresh_token: refreshToken(context, session),
    user: describeAccount(account),
  };
}

export type SessionReply = Awaited<ReturnType<typeof sessionReply>>;

interface Opening {
  userId: string;
  beganWith: string;
  /** The browser's id. */
  device: string;
  /** The stored form of the password that was right: by now it may have been changed. */
  password?: string | null;
}

export async function openSession(
  context: ServerContext,
  { userId, beganWith, device, password = null }: Opening,
): Promise<SessionReply> {
  const { session, account } = await context.database.asService(async (sql) => {
    // The password is compared again while the row is updated. If it changed after it was checked,
    // no row matches and the sign-in fails; null skips this for sign-ins without a password. The
    // update also locks the account's row until the transaction ends.
    const [found] = await sql.query(
      `update auth.users set last_sign_in_at = now()
       where id = $1 and ($2::text is null or encrypted_password = $2) returning id`,
      [userId, password],
    );
    const account = found && (await accountById(sql, userId));
    if (!account) throw invalidCredentials();
    const [session] = await sql.query<StoredSession>(
      'insert into auth.sessions (user_id, began_with) values ($1, $2) returning *',
      [userId, beganWith],
    );
    if (!session) throw new Error('The session was not stored.');
    await rememberDevice(context, sql, userId, device);
    await sql.query('select shared.ensure_membership($1)', [userId]);
    return { session, account };
  });
  return sessionReply(context, session, account);
}

export async function refreshSession(context: ServerContext, token: string): Promise<SessionReply> {
  // Missing parts become empty strings, so a malformed token is turned away by the signature check
  // before the database is asked.
  const [id = '', number = '', signature = ''] = token.split('.');
  if (!equal(signature, context.tokens.fingerprint('refresh', `${id}.${number}`))) {
    throw new AuthFailure(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
  }
  const given = Number(number);
  const result = await context.database.asService(async (sql) => {
    // The lock makes simultaneous renewals wait for each other. The second then sees the raised
    // number and takes the path for repeats, instead of raising it again.
    const [session] = await sql.query<StoredSession>('select * from auth.sessions where id = $1 for update', [id]);
    const account = session && (await accountById(sql, session.user_id));
    if (!session || !account) return null;
    if (given === session.refresh_number) {
      const [next] = await sql.query<StoredSession>(
        `update auth.sessions set refresh_number = refresh_number + 1, refreshed_at = now() where id = $1 returning *`,
        [id],
      );
      return { session: next ?? session, account };
    }
    const age = context.now().getTime() - Date.parse(session.refreshed_at);
    // With refresh_number at 5, token 5 renews to 6. Token 4 gets token 5 again within 60 seconds,
    // or later while used_number is below 5. Token 3 ends the session in either case.
    const mayRepeat = age <= REUSE_SECONDS * 1000 || session.used_number < session.refresh_number;
    if (given === session.refresh_number - 1 && mayRepeat) return { session, account };
    // Two holders of one token: nobody can tell the owner from the thief, so both sign in again.
    await sql.query('delete from auth.sessions where id = $1', [id]);
    // Returned here and thrown only outside the callback, so that the error cannot undo the
    // deletion.
    return 'reused';
  }, `refresh ${id}`);
  if (result === null) {
    throw new AuthFailure(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
  }
  if (result === 'reused') {
    context.sessions.closed([id]);
    throw new AuthFailure(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used');
  }
  return sessionReply(context, result.session, result.account);
}

/** Signs an account out wherever it is signed in, except in the session to keep. */
export async function endSessions({ sessions }: ServerContext, sql: Sql, userId: string, keep: string | null) {
  // With null to keep, "is distinct from" holds for each id, so no session is spared. A plain "<>"
  // would match nothing then.
  const ended = await sql.query<{ id: string }>(
    'delete from auth.sessions where user_id = $1 and id is distinct from $2 returning id',
    [userId, keep],
  );
  // Waits for the commit, because a rollback would leave these sessions open.
  sql.afterCommit(async () => sessions.closed(ended.map(({ id }) => id)));
}

/** Refuses work of a session that has ended since the request began, and keeps it open until the work is stored. */
export async function holdSession(sql: Sql, id: string | undefined): Promise<void> {
  // Several requests can hold this lock at once, but deleting the row has to wait until their
  // transactions end.
  const held = await sql.query('select from auth.sessions where id = $1 for key share', [id]);
  if (held.length === 0) throw sessionEnded();
}

export async function closeSession(context: ServerContext, id: string): Promise<void> {
  await context.database.asService((sql) => sql.query('delete from auth.sessions where id = $1', [id]));
  context.sessions.closed([id]);
}

/** An authorization code from a provider or an email link, which its requester can exchange for one session. */
export async function issueCode(
  sql: Sql,
  flow: { userId: string; beganWith: string; codeChallenge: string; now: Date },
): Promise<string> {
  // Only the hash is stored, so the table does not reveal codes that could be exchanged.
  const code = randomBytes(32).toString('base64url');
  await sql.query('delete from auth.codes where expires_at < $1', [flow.now]);
  await sql.query(
    'insert into auth.codes (fingerprint, user_id, began_with, code_challenge, expires_at) values ($1, $2, $3, $4, $5)',
    [sha256(code), flow.userId, flow.beganWith, flow.codeChallenge, new Date(flow.now.getTime() + CODE_SECONDS * 1000)],
  );
  return code;
}

export async function exchangeCode(
  context: ServerContext,
  { code, verifier, device }: { code: string; verifier: string; device: string },
): Promise<SessionReply> {
  // Deleting and reading in one statement lets only one of two simultaneous exchanges find the
  // code. It is used up even if the verifier turns out wrong.
  const [flow] = await context.database.asService((sql) =>
    sql.query<{ user_id: string; began_with: string; code_challenge: string }>(
      'delete from auth.codes where fingerprint = $1 and expires_at > $2 returning *',
      [sha256(code), context.now()],
    ),
  );
  if (!flow) {
    throw new AuthFailure(404, 'flow_state_not_found', 'invalid flow state, no valid flow state found');
  }
  // The challenge was stored when the code was issued; only whoever holds the verifier behind it
  // can produce the same hash.
  if (!equal(sha256(verifier), flow.code_challenge)) {
    throw new AuthFailure(400, 'bad_code_verifier', 'code challenge does not match previously saved code verifier');
  }
  return openSession(context, { userId: flow.user_id, beganWith: flow.began_with, device });
}
