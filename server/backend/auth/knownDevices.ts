/*
 * Recognises a browser in which an account has signed in before, by a random id in a cookie and a
 * fingerprint of that id in the database. The id is read or made first, then sent as a cookie and
 * stored for the account, and can be looked up for that account later.
 */
import { randomBytes } from 'node:crypto';
import type { Context } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';

const COOKIE = 'talvomindra-device';
const YEAR_SECONDS = 365 * 24 * 3600;

/** The id that a browser got when somebody signed in there, or a new one. It opens nothing. */
export const deviceOf = (c: Context): string => getCookie(c, COOKIE) || randomBytes(32).toString('base64url');

export function keepDevice(c: Context, { addresses }: ServerContext, device: string): void {
  // Browsers may drop a Secure cookie that comes over plain http, so the flag follows the scheme.
  const secure = addresses.originOf(c.req.url).startsWith('https:');
  setCookie(c, COOKIE, device, { path: '/auth/v1', httpOnly: true, sameSite: 'Strict', secure, maxAge: YEAR_SECONDS });
}

const fingerprintOf = ({ tokens }: ServerContext, device: string) => tokens.fingerprint('device', device);

export async function rememberDevice(context: ServerContext, sql: Sql, userId: string, device: string): Promise<void> {
  const now = context.now();
  const forgotten = new Date(now.getTime() - YEAR_SECONDS * 1000);
  // Clears only this account's entries older than a year; signing in again renews the date.
  await sql.query('delete from auth.known_devices where user_id = $1 and signed_in_at < $2', [userId, forgotten]);
  await sql.query(
    `insert into auth.known_devices (user_id, fingerprint, signed_in_at) values ($1, $2, $3)
     on conflict (user_id, fingerprint) do update set signed_in_at = excluded.signed_in_at`,
    [userId, fingerprintOf(context, device), now],
  );
}

export async function isKnownDevice(context: ServerContext, sql: Sql, userId: string, device: string) {
  const known = 'select from auth.known_devices where user_id = $1 and fingerprint = $2';
  // The query selects no columns, as only the number of rows matters.
  return (await sql.query(known, [userId, fingerprintOf(context, device)])).length > 0;
}
