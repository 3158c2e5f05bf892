import { isPlainRecord } from '../../shared/json';
import type { AuthSession, AuthUser } from '../backend/types';

/** A session is refreshed when at most this many seconds remain. */
const REFRESH_MARGIN_SECONDS = 300;

/** The whole seconds that the access token has left; Infinity when nothing tells. */
export const secondsLeft = ({ expires_at }: AuthSession): number =>
  expires_at ? expires_at - Math.floor(Date.now() / 1000) : Number.POSITIVE_INFINITY;

export function isSessionStale(session: AuthSession): boolean {
  return Boolean(session.access_token && session.refresh_token) && secondsLeft(session) <= REFRESH_MARGIN_SECONDS;
}

export function hasSessionTokens(session: Partial<AuthSession> | null | undefined): boolean {
  return Boolean(session?.access_token || session?.refresh_token);
}

/** Whether the first session replaces the second one. */
export function isNewerSession(first: AuthSession | null, second: AuthSession | null): first is AuthSession {
  if (!first?.access_token) return false;
  if (!second) return true;
  if (first.refresh_token && second.refresh_token && first.refresh_token !== second.refresh_token) return true;
  return (first.expires_at ?? 0) > (second.expires_at ?? Number.POSITIVE_INFINITY);
}

/** The id under which this device remembers a user. */
export function accountIdOfUser(user: { id?: string | null; sub?: string | null; email?: string } | null | undefined) {
  return user?.id || user?.sub || user?.email || null;
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Reads a session in any of the forms in which it was ever stored. */
export function parseStoredSession(record: unknown, userRecord: unknown): AuthSession | null {
  if (!isPlainRecord(record)) return null;
  const session = [record.currentSession, record.session].find(isPlainRecord) ?? record;
  const separateUser = isPlainRecord(userRecord) && isPlainRecord(userRecord.user) ? userRecord.user : userRecord;
  const user = [session.user, record.user, separateUser].find(isPlainRecord) ?? {};
  return {
    ...session,
    access_token: text(session.access_token),
    refresh_token: text(session.refresh_token),
    expires_at: typeof session.expires_at === 'number' && session.expires_at > 0 ? session.expires_at : undefined,
    user: { ...user, id: text(user.id) || text(user.sub) } satisfies AuthUser,
  };
}

const TERMINAL_PHRASES = [
  'invalid_grant',
  'refresh_token_not_found',
  'refresh token not found',
  'refresh token already used',
  'already used',
  'reuse',
  'reused',
  'revoked',
  'session_not_found',
  'session not found',
  'session expired',
  'invalid refresh token',
];
const TRANSIENT_STATUSES = [408, 425, 429, 500, 502, 503, 504];
const TRANSIENT_PHRASES = [
  'network',
  'fetch',
  'timeout',
  'timed out',
  'offline',
  'temporarily',
  'service unavailable',
  'gateway',
  'rate limit',
];

function searchableText(error: unknown): string {
  const parts = isPlainRecord(error) ? [error.code, error.error, error.name, error.message] : [error];
  return parts
    .filter((part) => typeof part === 'string')
    .join(' ')
    .toLowerCase();
}

/** An error after which the session cannot come back. */
export function isTerminalRefreshError(error: unknown): boolean {
  const message = searchableText(error);
  return TERMINAL_PHRASES.some((phrase) => message.includes(phrase));
}

/** An error that says nothing about the session: the backend could not be asked. */
export function isTransientAuthError(error: unknown): boolean {
  if (isTerminalRefreshError(error)) return false;
  const status = isPlainRecord(error) ? (error.status ?? error.statusCode) : undefined;
  if (typeof status === 'number' && TRANSIENT_STATUSES.includes(status)) return true;
  const message = searchableText(error);
  return TRANSIENT_PHRASES.some((phrase) => message.includes(phrase));
}
