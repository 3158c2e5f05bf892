/*
 * Stores accounts in `auth.users` and the ways to sign in to them in `auth.identities`. An account
 * begins either with a password, in `createAccount`, or with a provider's profile, in
 * `accountOfProvider`, which may also join the profile to an account that has the same address.
 * Both record the identity through `addIdentity`. Whether an address was proven by mail is kept in
 * its email identity and decides if a password outlasts such a joining. The statements run on the
 * caller's `sql`; no transaction is opened here.
 */
import type { Sql } from '../../database/database';
import { signUpClosed } from './failure';

export interface Account {
  id: string;
  email: string;
  /**
   * Null for an account that began with a provider, and after `dropUnprovenPassword` has taken the
   * password away.
   */
  encrypted_password: string | null;
  raw_user_meta_data: Record<string, unknown>;
  raw_app_meta_data: Record<string, unknown>;
  created_at: string;
  updated_at: string;
  last_sign_in_at: string | null;
  identities: Identity[];
}

interface Identity {
  id: string;
  provider: string;
  /**
   * The provider's own id for the user. For the provider `email` it is the id of the account
   * itself.
   */
  provider_id: string;
  identity_data: Record<string, unknown>;
  created_at: string;
  last_sign_in_at: string;
}

/** A user's identity at a sign-in provider. */
export interface ProviderProfile {
  provider: string;
  providerId: string;
  /**
   * `accountOfProvider` opens an existing account on the strength of this address, so it has to be
   * one that the provider has confirmed.
   */
  email: string;
  data: Record<string, unknown>;
}

/**
 * An aggregate over no rows is null, hence the empty list for an account without identities.
 * Callers append their own `where`, which applies to the outer query.
 */
const SELECT = `
  select account.*, coalesce(
    (select jsonb_agg(identity order by created_at) from auth.identities identity where user_id = account.id), '[]'
  ) as identities
  from auth.users account`;

/**
 * Addresses are compared letter by letter in the queries and in `on conflict (email)`. What is
 * stored and what is looked for must both pass through here, or one address could get two
 * accounts.
 */
export const normalizeEmail = (email: string) => email.trim().toLowerCase();

export async function accountById(sql: Sql, id: string): Promise<Account | null> {
  return (await sql.query<Account>(`${SELECT} where id = $1`, [id]))[0] ?? null;
}

export async function accountByEmail(sql: Sql, email: string): Promise<Account | null> {
  return (await sql.query<Account>(`${SELECT} where email = $1`, [normalizeEmail(email)]))[0] ?? null;
}

/**
 * Also serves a repeated sign-in: the conflict then renews the data and the date, but leaves
 * `user_id` alone, so an identity never moves to another account here. `email` and `sub` come last
 * and win over keys of the same name in `data`.
 */
async function addIdentity(sql: Sql, userId: string, { provider, providerId, email, data }: ProviderProfile) {
  await sql.query(
    `insert into auth.identities (user_id, provider, provider_id, identity_data) values ($1, $2, $3, $4)
     on conflict (provider, provider_id) do update set identity_data = excluded.identity_data, last_sign_in_at = now()`,
    [userId, provider, providerId, { ...data, email, sub: providerId }],
  );
  // Has to follow the insert, as `providers` is counted anew from the stored identities.
  // `provider` keeps the first one: an account begun with `email` that gains a second provider
  // still says `email`, while the list names both.
  await sql.query(
    `update auth.users set raw_app_meta_data = raw_app_meta_data || jsonb_build_object(
       'provider', coalesce(raw_app_meta_data ->> 'provider', $2::text),
       'providers', (select jsonb_agg(distinct provider) from auth.identities where user_id = $1))
     where id = $1`,
    [userId, provider],
  );
}

/** Null when the address already has an account. */
export async function createAccount(
  sql: Sql,
  { email, passwordHash, metadata }: { email: string; passwordHash: string; metadata: Record<string, unknown> },
): Promise<Account | null> {
  // One statement both checks and inserts, so of two simultaneous sign-ups with one address only
  // one gets a row back. The other finds `created` undefined.
  const [created] = await sql.query<{ id: string }>(
    `insert into auth.users (email, encrypted_password, raw_user_meta_data) values ($1, $2, $3)
     on conflict (email) do nothing returning id`,
    [normalizeEmail(email), passwordHash, metadata],
  );
  if (!created) return null;
  await addIdentity(sql, created.id, {
    provider: 'email',
    providerId: created.id,
    email: normalizeEmail(email),
    data: {},
  });
  // Read again, because the identity and the app metadata were written after the insert.
  return accountById(sql, created.id);
}

/** Kept of an address in whose mail somebody has found a link. */
const PROVEN = { email_verified: true };

export async function noteProvenEmail(sql: Sql, userId: string): Promise<void> {
  // Merges the mark into what is there. An account without an email identity is left unchanged.
  await sql.query(
    "update auth.identities set identity_data = identity_data || $2 where user_id = $1 and provider = 'email'",
    [userId, PROVEN],
  );
}

/**
 * Anybody can sign up with any address. When its real owner comes with a provider's word for it, whoever set a password
 * before is out, unless they had opened a link mailed to it. The server's owner is sure to be nobody else, too: that account
 * was the first. Tells whether it was so.
 */
async function dropUnprovenPassword(sql: Sql, userId: string): Promise<boolean> {
  // No row comes back when there is no password, when the account is the owner's, or when its
  // email identity holds the mark of `noteProvenEmail`.
  const dropped = await sql.query(
    `update auth.users set encrypted_password = null, raw_user_meta_data = raw_user_meta_data - 'has_password'
     where id = $1 and encrypted_password is not null
       and not exists (select from shared.app_memberships where user_id = $1::text and role = 'owner')
       and not exists (select from auth.identities where user_id = $1 and provider = 'email' and identity_data @> $2)
     returning id`,
    [userId, PROVEN],
  );
  if (dropped.length === 0) return false;
  await sql.query("delete from auth.identities where user_id = $1 and provider = 'email'", [userId]);
  return true;
}

/** The account of somebody whom a provider vouches for: known by the provider's id, else by the confirmed address. */
export async function accountOfProvider(
  sql: Sql,
  profile: ProviderProfile,
  mayCreate: boolean,
): Promise<{ userId: string; isReclaimed: boolean }> {
  // The provider's id goes before the address, so somebody who has changed the address there still
  // reaches the same account.
  const [known] = await sql.query<{ user_id: string }>(
    'select user_id from auth.identities where provider = $1 and provider_id = $2',
    [profile.provider, profile.providerId],
  );
  if (known) {
    await addIdentity(sql, known.user_id, profile);
    return { userId: known.user_id, isReclaimed: false };
  }
  // Closed sign-up keeps out new addresses only; a profile whose address has an account may still
  // be joined to it.
  if (!mayCreate && !(await accountByEmail(sql, profile.email))) throw signUpClosed();
  // An update, even of an existing account, makes `returning` give its id, which `do nothing`
  // would not. The right side of `||` wins: stored {a: 1} and a profile with {a: 2, b: 3} give {a:
  // 1, b: 3}.
  const [account] = await sql.query<{ id: string }>(
    `insert into auth.users (email, raw_user_meta_data) values ($1, $2)
     on conflict (email) do update set raw_user_meta_data = excluded.raw_user_meta_data || auth.users.raw_user_meta_data
     returning id`,
    [normalizeEmail(profile.email), profile.data],
  );
  if (!account) throw new Error('The account was not stored.');
  // Comes before `addIdentity`, so that the list of providers is made after a dropped email
  // identity is gone. A new account has no password, which gives false.
  const isReclaimed = await dropUnprovenPassword(sql, account.id);
  await addIdentity(sql, account.id, profile);
  return { userId: account.id, isReclaimed };
}

/** The account as its owner's client sees it. */
export function describeAccount(account: Account) {
  // Named field by field, so that the password's hash stays behind. In the identities, `id` is the
  // provider's id and `identity_id` that of the stored row.
  return {
    id: account.id,
    aud: 'authenticated',
    role: 'authenticated',
    email: account.email,
    email_confirmed_at: account.created_at,
    confirmed_at: account.created_at,
    phone: '',
    last_sign_in_at: account.last_sign_in_at,
    app_metadata: account.raw_app_meta_data,
    user_metadata: account.raw_user_meta_data,
    identities: account.identities.map((identity) => ({
      identity_id: identity.id,
      id: identity.provider_id,
      user_id: account.id,
      identity_data: identity.identity_data,
      provider: identity.provider,
      email: identity.identity_data.email,
      created_at: identity.created_at,
      updated_at: identity.last_sign_in_at,
      last_sign_in_at: identity.last_sign_in_at,
    })),
    created_at: account.created_at,
    updated_at: account.updated_at,
    is_anonymous: false,
  };
}
