import { asRecord, isPlainRecord } from '../../shared/json';
import { accountIdOfUser } from './sessionRules';

export const MAX_ACCOUNTS = 5;

const text = (value: unknown) => (typeof value === 'string' ? value : '');

function accountIdOf(account: unknown): string {
  if (!isPlainRecord(account)) return '';
  const user = asRecord(account.user);
  return text(account.accountId) || text(user.id) || text(user.email);
}

/** The ids by which the desktop shell knows these accounts. */
export function accountIdsOf(accounts: readonly unknown[]): string[] {
  return [...new Set(accounts.map(accountIdOf).filter(Boolean))].slice(0, MAX_ACCOUNTS);
}

export function isAccountMembership(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_ACCOUNTS &&
    value.every((id) => typeof id === 'string' && id.length >= 1 && id.length <= 128)
  );
}

/** The stored accounts that the shell still knows. */
export function keepMembers(accounts: unknown, members: readonly string[]): unknown[] {
  return Array.isArray(accounts) ? accounts.filter((account) => members.includes(accountIdOf(account))) : [];
}

/** The user of a stored session, which may be stored apart from it. */
export function sessionUserId(session: unknown, userRecord: unknown): string | null {
  const stored = isPlainRecord(userRecord) && isPlainRecord(userRecord.user) ? userRecord.user : userRecord;
  const user = isPlainRecord(session) && isPlainRecord(session.user) ? session.user : stored;
  return isPlainRecord(user) ? accountIdOfUser({ id: text(user.id), sub: text(user.sub) }) : null;
}

const savedAt = (account: unknown) => (isPlainRecord(account) ? Number(account.savedAt) || 0 : 0);

/** Both lists in one, newest first; a native list decides which accounts remain. Null when neither side has any. */
export function mergeAccounts(local: unknown, native: unknown): unknown[] | null {
  const localAccounts = Array.isArray(local) ? local : [];
  const nativeAccounts = Array.isArray(native) ? native : [];
  const nativeIds = new Set(nativeAccounts.map(accountIdOf));
  const remaining = Array.isArray(native)
    ? localAccounts.filter((account) => nativeIds.has(accountIdOf(account)))
    : localAccounts;

  const newest = new Map<string, unknown>();
  for (const account of [...remaining, ...nativeAccounts]) {
    const id = accountIdOf(account);
    const known = newest.get(id);
    if (known === undefined || savedAt(account) > savedAt(known)) newest.set(id, account);
  }
  const merged = [...newest.values()].sort((a, b) => savedAt(b) - savedAt(a)).slice(0, MAX_ACCOUNTS);
  return merged.length > 0 || Array.isArray(native) ? merged : null;
}

interface StoredSession {
  session: unknown;
  user: unknown;
}

const expiryOf = (session: unknown) => (isPlainRecord(session) ? Number(session.expires_at) || 0 : 0);
const refreshable = (session: unknown) => isPlainRecord(session) && Boolean(session.refresh_token);

/** Of two stored sessions the one that can be refreshed, else the one that lasts longer. */
function mergeAuthStorageValue(local: unknown, native: unknown): unknown {
  if (!local || !native) return local ?? native;
  if (refreshable(local) !== refreshable(native)) return refreshable(local) ? local : native;
  return expiryOf(local) > expiryOf(native) ? local : native;
}

/** The session to keep, and the user record that belongs to it. */
export function mergeNativeSessionAndUser(local: StoredSession, native: StoredSession): StoredSession {
  const localUserFirst = expiryOf(local.session) >= expiryOf(native.session);
  const user = localUserFirst ? (local.user ?? native.user) : (native.user ?? local.user);
  return { session: mergeAuthStorageValue(local.session, native.session), user };
}
