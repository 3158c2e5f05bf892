/*
 * Keeps the accounts that can be signed in to again, and three notes about account flows that
 * expire by age. What is read from storage is rebuilt field by field, so damaged entries are
 * dropped before callers see them. The list is not cached: a change reads it afresh and writes it
 * whole, and the mirror gets the same text. Starting a flow writes its notes; adopting a signed-in
 * session stores the account and clears them.
 */
import { asRecord, isPlainRecord, type JsonRecord } from '../../shared/json';
import type {
  AccountAuthAttempt,
  AccountTokens,
  AuthSession,
  PendingAddAccount,
  PendingReauthentication,
  RememberedAccountUser,
} from '../backend/types';
import { localStore } from '../safeStorage';
import { authTrace } from './authTrace';
import {
  LAST_ACCOUNT_AUTH_ATTEMPT_KEY,
  PENDING_ADD_ACCOUNT_KEY,
  PENDING_REAUTH_KEY,
  REMEMBERED_ACCOUNTS_KEY,
} from './keys';
import type { AuthMirror } from './mirror';
import { MAX_ACCOUNTS } from './mirrorRules';
import { accountIdOfUser } from './sessionRules';

/** An account that this device can be signed in to again without a password. */
export interface RememberedAccount {
  /**
   * Identifies the entry: `rememberSession` replaces the one with the same id.
   */
  accountId: string;
  user: RememberedAccountUser;
  /**
   * The access token and its expiry may be missing; an entry without a refresh token is dropped
   * when read or written.
   */
  tokens: AccountTokens;
  /** Epoch milliseconds. */
  savedAt: number;
}

/**
 * Fifteen minutes, for the pending notes and for the last attempt alike.
 */
const PENDING_LIFETIME_MS = 900_000;

/**
 * Anything but a string becomes '', so callers need to test only for emptiness.
 */
const text = (value: unknown, length = 240) => (typeof value === 'string' ? value.trim().slice(0, length) : '');

/** The few facts about a user that are kept with an account. */
export function normalizeAccountUser(user: unknown): RememberedAccountUser | null {
  if (!isPlainRecord(user)) return null;
  const [metadata, appMetadata] = [asRecord(user.user_metadata), asRecord(user.app_metadata)];
  const email = text(user.email);
  // A user with only a `sub` of '7' gets '7' for both fields; one with only an email gets null for
  // both. With neither id nor email there is nothing to recognize the user by, so it is refused.
  const id = text(user.id) || text(user.sub) || null;
  if (!id && !email) return null;
  const profileName = text(metadata.full_name) || text(metadata.name);
  const avatar = [metadata, appMetadata, user]
    .flatMap((source) => [source.avatar_url, source.picture])
    .map((address) => text(address, 512))
    .find(Boolean);
  // The chosen picture is kept only as an http or https address; otherwise the picture fields are
  // left out altogether.
  return {
    id,
    sub: text(user.sub) || id,
    email,
    name: profileName || text(user.name),
    full_name: profileName || text(user.full_name) || text(user.name),
    ...(avatar &&
      /^https?:\/\//i.test(avatar) && {
        avatar_url: avatar,
        picture: avatar,
        user_metadata: { avatar_url: avatar, picture: avatar },
      }),
  };
}

function readAccount(value: unknown): RememberedAccount | null {
  const { accountId, user, tokens, savedAt } = asRecord(value);
  const { access_token, refresh_token, expires_at } = asRecord(tokens);
  const knownUser = normalizeAccountUser(user);
  // The tokens do not go through `text`, which would cut them at 240 characters and make them
  // useless.
  if (!text(accountId) || !knownUser || typeof refresh_token !== 'string' || !refresh_token) return null;
  return {
    accountId: text(accountId),
    user: knownUser,
    tokens: {
      ...(typeof access_token === 'string' && access_token && { access_token }),
      refresh_token,
      ...(typeof expires_at === 'number' && { expires_at }),
    },
    savedAt: Number(savedAt) || 0,
  };
}

/** A short-lived note; null when there is none or it is too old. */
function readPending(key: string): (JsonRecord & { createdAt: number }) | null {
  const pending = asRecord(localStore.getJson(key));
  const { createdAt } = pending;
  // A note of exactly 900,000 ms still counts. An older one, or one without a numeric time, is
  // deleted by this read.
  if (typeof createdAt === 'number' && Date.now() - createdAt <= PENDING_LIFETIME_MS) return { ...pending, createdAt };
  localStore.remove(key);
  return null;
}

/** The accounts that this device remembers, and what an account flow under way wants. */
export function createAccountStore(mirror: Pick<AuthMirror, 'mirrorAuthItemSet' | 'mirrorAuthItemRemove'>) {
  const readRememberedAccounts = (): RememberedAccount[] => {
    const stored = localStore.getJson(REMEMBERED_ACCOUNTS_KEY);
    const accounts = (Array.isArray(stored) ? stored : []).flatMap((entry) => readAccount(entry) ?? []);
    // Newest first: recovery takes the first entry, and writing cuts from the end.
    return accounts.sort((a, b) => b.savedAt - a.savedAt);
  };

  /** When storage is full, the oldest accounts go first. */
  const writeRememberedAccounts = (accounts: readonly RememberedAccount[]): boolean => {
    const valid = accounts.flatMap((account) => readAccount(account) ?? []).slice(0, MAX_ACCOUNTS);
    // Three accounts are tried as 3, 2, then 1. An empty list is tried once, as "[]", so that
    // removing the last account succeeds as a normal write.
    for (let count = valid.length; count >= Math.min(1, valid.length); count -= 1) {
      const value = JSON.stringify(valid.slice(0, count));
      if (localStore.setText(REMEMBERED_ACCOUNTS_KEY, value)) {
        void mirror.mirrorAuthItemSet(REMEMBERED_ACCOUNTS_KEY, value);
        return true;
      }
    }
    // Not even one account fitted. The earlier list goes as well, here and in the mirror, so that
    // outdated tokens do not stay behind.
    localStore.remove(REMEMBERED_ACCOUNTS_KEY);
    void mirror.mirrorAuthItemRemove(REMEMBERED_ACCOUNTS_KEY);
    return false;
  };

  const rememberSession = (session: AuthSession): void => {
    const user = normalizeAccountUser(session.user);
    const accountId = accountIdOfUser(user);
    if (!user || !accountId || !session.refresh_token) return;
    const { access_token, refresh_token, expires_at } = session;
    const account = { accountId, user, tokens: { access_token, refresh_token, expires_at }, savedAt: Date.now() };
    // The account's earlier entry is filtered out and the new one put in front, where it is the
    // last to be dropped.
    writeRememberedAccounts([account, ...readRememberedAccounts().filter((other) => other.accountId !== accountId)]);
    authTrace('Saved remembered backend account', { accountId, email: user.email });
  };

  const findRememberedAccount = (accountId: string, email?: string | null): RememberedAccount | null => {
    const matches = readRememberedAccounts().filter((account) => account.accountId === accountId);
    // Without an email this compares with undefined and matches nothing, so the newest entry with
    // the id is used. The same happens with an email that fits none; `switchTo` compares it again
    // with the verified session.
    const sameEmail = matches.find((account) => account.user.email.toLowerCase() === email?.toLowerCase());
    return sameEmail ?? matches[0] ?? null;
  };

  // The last attempt is left alone, since a recovery may clear the pending flow and still keep it.
  const clearPendingAccountAuth = (): void => {
    localStore.remove(PENDING_ADD_ACCOUNT_KEY);
    localStore.remove(PENDING_REAUTH_KEY);
  };
  const recordAccountAuthAttempt = (attempt: AccountAuthAttempt) =>
    localStore.setJson(LAST_ACCOUNT_AUTH_ATTEMPT_KEY, attempt);
  const clearLastAccountAuthAttempt = (): void => localStore.remove(LAST_ACCOUNT_AUTH_ATTEMPT_KEY);

  return {
    readRememberedAccounts,
    writeRememberedAccounts,
    rememberSession,
    findRememberedAccount,

    /** A session that somebody just signed in to: its account is remembered and the flow that led here is over. */
    adoptSignedInSession(session: AuthSession, { keepsAttempt = false } = {}): void {
      // Without an access token nothing is stored and the notes of the flow stay.
      if (!session.access_token) return;
      rememberSession(session);
      if (!keepsAttempt) clearLastAccountAuthAttempt();
      clearPendingAccountAuth();
    },

    readPendingAddAccount(): PendingAddAccount | null {
      const pending = readPending(PENDING_ADD_ACCOUNT_KEY);
      return pending && { createdAt: pending.createdAt };
    },

    readPendingReauthentication(): PendingReauthentication | null {
      const pending = readPending(PENDING_REAUTH_KEY);
      const accountId = text(pending?.accountId);
      if (!pending || !accountId) return null;
      return { accountId, expectedEmail: text(pending.expectedEmail), createdAt: pending.createdAt };
    },

    readLastAccountAuthAttempt(): AccountAuthAttempt | null {
      const attempt = readPending(LAST_ACCOUNT_AUTH_ATTEMPT_KEY);
      if (!attempt) return null;
      const { createdAt } = attempt;
      if (attempt.addAccount === true) return { addAccount: true, createdAt };
      const rememberedUser = normalizeAccountUser(attempt.rememberedUser);
      // Unlike a pending reauthentication, an attempt without an account id is still returned,
      // with '' in its place.
      return {
        accountId: text(attempt.accountId),
        expectedEmail: text(attempt.expectedEmail),
        ...(rememberedUser && { rememberedUser }),
        createdAt,
      };
    },

    noteAddAccount(): void {
      // One time for both notes, so that they expire together.
      const createdAt = Date.now();
      localStore.setJson(PENDING_ADD_ACCOUNT_KEY, { createdAt });
      recordAccountAuthAttempt({ addAccount: true, createdAt });
    },

    noteReauthentication(account: RememberedAccount, expectedEmail: string, { resumed = false } = {}): void {
      const { accountId, user } = account;
      const createdAt = Date.now();
      // A resumed flow leaves no pending note, so only the attempt below still tells which account
      // was wanted.
      if (resumed) localStore.remove(PENDING_REAUTH_KEY);
      else localStore.setJson(PENDING_REAUTH_KEY, { accountId, expectedEmail, createdAt });
      // The user's facts are copied in, so the attempt can describe the account even after it has
      // left the list.
      recordAccountAuthAttempt({ accountId, expectedEmail, rememberedUser: user, createdAt });
    },

    clearPendingAccountAuth,
    clearLastAccountAuthAttempt,
  };
}

/**
 * Derived from the factory, so the type follows whatever that returns.
 */
export type AccountStore = ReturnType<typeof createAccountStore>;
