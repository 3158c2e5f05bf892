// ChatGPT sign-ins that have begun and not ended. They live in the database, since any process may get the next step.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { storableText } from '../../../src/shared/storableJson';
import { holdSession } from '../../backend/auth/openSessions';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { ApiFailure } from '../frame';
import { requestTokens } from './chatGptTokens';
import { saveCredential } from './credentialStore';

/**
 * Both the database row and the browser cookie take their end from this: 900,000 ms for the row,
 * and 900 seconds for the cookie.
 */
export const LOGIN_LIFETIME_MS = 15 * 60_000;

const details = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('device'), deviceAuthId: z.string(), userCode: z.string(), interval: z.number() }),
  z.object({ kind: z.literal('browser'), verifier: z.string(), redirectUri: z.string(), browserToken: z.string() }),
]);

/**
 * A login goes from pending to finishing to completed. A failed exchange puts it back from
 * finishing to pending, and a cancel deletes the row, but only while it is pending.
 */
type Status = 'pending' | 'finishing' | 'completed';
export type Login = z.infer<typeof details> & { id: string; userId: string; status: Status };

export const randomToken = (): string => randomBytes(32).toString('base64url');
export const loginEnded = (): ApiFailure =>
  new ApiFailure(400, 'This ChatGPT sign-in has ended. Start a new one.', 'login_ended');

/**
 * Encrypting and decrypting must pass the same string, so a change here makes the logins already
 * stored unreadable.
 */
const purposeOf = (id: string) => `chatgpt-login:${id}`;

export async function createLogin(context: ServerContext, caller: Caller, login: z.infer<typeof details>) {
  const id = randomToken();
  const expiresAt = new Date(context.now().getTime() + LOGIN_LIFETIME_MS);
  await context.database.asService(async (sql) => {
    await holdSession(sql, caller.sessionId);
    // Starting a sign-in also clears out the expired logins of all users. findLogin skips such
    // rows by itself, so this only keeps the table short.
    await sql.query('delete from talvo_mindra.chatgpt_logins where expires_at < $1', [context.now()]);
    await sql.query(
      'insert into talvo_mindra.chatgpt_logins (id, user_id, encrypted_details, expires_at) values ($1, $2, $3, $4)',
      [id, caller.userId, context.secrets.encrypt(purposeOf(id), JSON.stringify(login)), expiresAt],
    );
  });
  return { id, expiresAt };
}

/**
 * Null stands for an unknown id, an expired login or details that do not decrypt. The status is
 * the one at the time of reading, so a caller that acts on it must still go through moveLogin.
 */
export async function findLogin(context: ServerContext, id: string): Promise<Login | null> {
  const [row] = await context.database.asService((sql) =>
    sql.query<{ user_id: string; encrypted_details: string; status: Status }>(
      'select user_id, encrypted_details, status from talvo_mindra.chatgpt_logins where id = $1 and expires_at > $2',
      [storableText(id), context.now()],
    ),
  );
  const text = row && context.secrets.decrypt(purposeOf(id), row.encrypted_details);
  return row && text ? { ...details.parse(JSON.parse(text)), id, userId: row.user_id, status: row.status } : null;
}

/** Whether the login was in the expected status, and so has changed. Null deletes it. */
async function moveLogin(sql: Sql, id: string, from: Status, to: Status | null): Promise<boolean> {
  // The old status is tested in the same statement that changes it. When two processes try the
  // same move, one gets a row back and the other gets none, hence false.
  const changed = to
    ? await sql.query('update talvo_mindra.chatgpt_logins set status = $3 where id = $1 and status = $2 returning id', [
        id,
        from,
        to,
      ])
    : await sql.query('delete from talvo_mindra.chatgpt_logins where id = $1 and status = $2 returning id', [id, from]);
  return changed.length > 0;
}

/** False when it is too late: the code is being exchanged, or has been. */
export const cancelLogin = ({ database }: ServerContext, id: string): Promise<boolean> =>
  database.asService((sql) => moveLogin(sql, id, 'pending', null));

/** Exchanges the authorization code and stores the credential: once, and never for a canceled login. */
export async function finishLogin(
  context: ServerContext,
  login: Login,
  grant: { code: string; code_verifier: string; redirect_uri: string },
) {
  const move = async (sql: Sql, from: Status, to: Status) => {
    if (!(await moveLogin(sql, login.id, from, to))) throw loginEnded();
  };
  // Claims the login before the code is spent, so a second finish, or one after a cancel, throws
  // here and sends nothing. It stands outside the try: otherwise the loser's catch would put the
  // winner's login back to pending.
  await context.database.asService((sql) => move(sql, 'pending', 'finishing'));
  try {
    const credential = await requestTokens(context, { grant_type: 'authorization_code', ...grant });
    // Passed on to saveCredential as a callback that takes its `sql`, so that completing the login
    // belongs to storing the credential. It throws if the login is no longer finishing.
    const complete = (sql: Sql) => move(sql, 'finishing', 'completed');
    return await saveCredential(context, login.userId, 'openai-codex', credential, complete);
  } catch (error) {
    // Makes the login usable again until it expires. The plain moveLogin is used because a throw
    // from `move` would hide the error that is passed on below.
    await context.database.asService((sql) => moveLogin(sql, login.id, 'finishing', 'pending'));
    throw error;
  }
}
