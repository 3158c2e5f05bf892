/*
 * Turns an account into the texts that screens show, and merges the signed-in account with the
 * remembered ones. An account may be a bare user or an entry around one; `userOf` evens that out
 * first. Names, pictures and ids are then the first non-empty string among several fields, so
 * missing or wrongly typed data falls through to the next.
 */
import { asRecord } from '../../shared/json';
import type { AuthUser, ListedAccount, RememberedAccountUser } from '../backend/types';

type User = AuthUser | RememberedAccountUser;
/** An entry of a list of accounts, or the user of one. */
export type Account = User | { accountId?: string; user: User };

export interface AccountEntry {
  accountId: string;
  user: User;
  isCurrent: boolean;
}

const userOf = (account: Account): User => ('user' in account ? account.user : account);

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';

export const getAccountEmailLabel = (account: Account): string => userOf(account).email || 'Signed-in account';

export function getAccountDisplayName(account: Account): string {
  const user = asRecord(userOf(account));
  const profile = asRecord(user.user_metadata);
  const mailName = getAccountEmailLabel(account).split('@')[0];
  return firstText(user.full_name, user.name, profile.full_name, profile.name, mailName) || 'User';
}

export function getAccountInitials(account: Account): string {
  const words = getAccountDisplayName(account)
    .split(/[\s@]+/)
    .filter(Boolean);
  // Spreading splits by code point, so a letter stored as a surrogate pair is not cut in half.
  const initials = words.slice(0, 2).map((word) => [...word][0]?.toUpperCase());
  return initials.join('') || 'TM';
}

export function getAccountAvatarUrl(account: Account): string {
  const user = asRecord(userOf(account));
  const identity = Array.isArray(user.identities) ? asRecord(user.identities[0]).identity_data : null;
  // The order is the precedence, and within each place `avatar_url` comes before `picture`. Of the
  // identities only the first is looked at.
  const places = [user.user_metadata, user.app_metadata, identity, user].map(asRecord);
  return firstText(...places.flatMap(({ avatar_url, picture }) => [avatar_url, picture]));
}

export function getAccountId(account: Account): string | null {
  const { accountId } = asRecord(account);
  const { providerSubject, sub, id, email } = asRecord(userOf(account));
  return firstText(accountId, providerSubject, sub, id, email) || null;
}

/** The signed-in account first, then the others that this device remembers, each once. */
export function buildAccountList(current: AuthUser | null, remembered: readonly ListedAccount[]): AccountEntry[] {
  const currentId = current && getAccountId(current);
  const entries = new Map<string, AccountEntry>();
  // A Map keeps the order of insertion: entered first, this account stays first, and the check
  // below skips its remembered copy.
  if (current && currentId) entries.set(currentId, { accountId: currentId, user: current, isCurrent: true });
  for (const { accountId, user, isCurrent } of remembered) {
    if (accountId && !entries.has(accountId)) entries.set(accountId, { accountId, user, isCurrent });
  }
  return [...entries.values()];
}
