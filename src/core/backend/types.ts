import type {
  FunctionInvokeOptions,
  Provider,
  RealtimeChannel,
  RealtimeChannelOptions,
  SupabaseClient,
} from '@supabase/supabase-js';
import type { JsonRecord } from '../../shared/json';

export type { RealtimeChannel };

/** Names and pictures as sign-in providers write them. */
export interface UserProfileFields {
  full_name?: string;
  name?: string;
  username?: string;
  avatar_url?: string;
  picture?: string;
  [key: string]: unknown;
}

/** The signed-in user as the hosted backend returns it. */
export interface AuthUser {
  id: string;
  /** The same id where the record comes from a token. */
  sub?: string;
  providerSubject?: string;
  email?: string;
  user_metadata?: UserProfileFields;
  app_metadata?: UserProfileFields;
  identities?: { provider?: string; identity_data?: UserProfileFields }[];
  avatar_url?: string;
  picture?: string;
  created_at?: string;
}

export interface AuthSession {
  access_token: string;
  refresh_token: string;
  /** Epoch seconds by the device's clock, never by the server's. */
  expires_at?: number;
  user: AuthUser;
}

export interface BackendError {
  message: string;
  /** "PGRST116": a single row was asked for and there is none (or more than one). */
  code?: string;
  status?: number;
  details?: string | null;
  hint?: string | null;
}

/** What every backend call resolves to; it does not reject. */
export type BackendResult<Data> = { data: Data; error: BackendError | null };

/** An account that this device remembers, as the account menus list it. */
export interface RememberedAccountUser {
  id: string | null;
  sub: string | null;
  email: string;
  name: string;
  full_name: string;
  avatar_url?: string;
  picture?: string;
  user_metadata?: { avatar_url: string; picture: string };
}

export interface AccountTokens {
  access_token?: string;
  refresh_token?: string;
  expires_at?: number;
}

export interface ListedAccount {
  accountId: string;
  user: RememberedAccountUser;
  savedAt: number;
  isCurrent: boolean;
  /** Only when asked for. */
  token?: AccountTokens;
}

export interface PendingReauthentication {
  accountId: string;
  expectedEmail: string;
  createdAt: number;
}

export interface PendingAddAccount {
  createdAt: number;
}

export type AccountAuthAttempt =
  | { addAccount: true; createdAt: number }
  | {
      addAccount?: undefined;
      accountId: string;
      expectedEmail: string;
      rememberedUser?: RememberedAccountUser;
      createdAt: number;
    };

export interface OAuthOptions {
  provider?: Provider;
  /** Lets the user choose an account even when the provider knows one. */
  forceNew?: boolean;
  redirectTo?: string;
  queryParams?: Record<string, string>;
  skipBrowserRedirect?: boolean;
  scopes?: string;
}

export interface ReauthenticateOptions {
  /** The sign-in screen goes on after the local sign-out. */
  afterCentralLogout?: boolean;
  forceNew?: boolean;
}

export interface SessionOptions {
  force?: boolean;
  forceRefresh?: boolean;
  refreshIfNeeded?: boolean;
}

export type SessionResult = BackendResult<{ session: AuthSession | null }>;
export type SignInResult = BackendResult<{ session: AuthSession | null; user: AuthUser | null } | null>;
export interface BackendAuth {
  getSession(options?: SessionOptions): Promise<SessionResult>;
  getUser(): Promise<BackendResult<{ user: AuthUser | null }>>;
  refreshSession(): Promise<SessionResult>;
  /** The session, refreshed first when it is about to expire. Cheap: call it before each request. */
  ensureFreshSession(): Promise<SessionResult>;
  recoverNativeForegroundSession(): Promise<SessionResult>;
  signInWithPassword(credentials: { email: string; password: string }): Promise<SignInResult>;
  signInWithOAuth(options?: OAuthOptions): Promise<BackendResult<{ url: string | null; provider: string } | null>>;
  exchangeCodeForSession(code: string): Promise<SignInResult>;
  signUp(account: {
    email: string;
    password: string;
    options?: { emailRedirectTo?: string; data?: JsonRecord };
  }): Promise<SignInResult>;
  resetPasswordForEmail(email: string): Promise<BackendResult<unknown>>;
  /** An account that has a password changes it only with the current one, unless a reset link gave the session. */
  updatePassword(change: {
    password: string;
    currentPassword?: string;
  }): Promise<BackendResult<{ user: AuthUser | null; hadPassword: boolean } | null>>;
  updateUser(change: { data?: JsonRecord }): Promise<BackendResult<{ user: AuthUser | null } | null>>;
  signOut(): Promise<BackendResult<{ session: null; user: null } | null>>;
  switchAccount(): Promise<BackendResult<{ chooseAccount: true } | null>>;
  getRememberedAccounts(options?: {
    includeTokens?: boolean;
    refreshTokens?: boolean;
  }): Promise<BackendResult<{ accounts: ListedAccount[] }>>;
  switchToAccount(accountId: string, expectedEmail?: string | null): Promise<SignInResult>;
  reauthenticateAccount(
    accountId: string,
    expectedEmail?: string | null,
    options?: ReauthenticateOptions,
  ): Promise<BackendResult<{ reauthPending: true } | null>>;
  getPendingReauthentication(): Promise<BackendResult<{ pending: PendingReauthentication | null }>>;
  getPendingAddAccount(): Promise<BackendResult<{ pending: PendingAddAccount | null }>>;
  getLastAccountAuthAttempt(): Promise<BackendResult<{ attempt: AccountAuthAttempt | null }>>;
  addAccount(options?: {
    startOAuth?: boolean;
    forceNew?: boolean;
  }): Promise<BackendResult<{ addAccountPending: true; awaitUserChoice?: boolean } | null>>;
}

export interface QueryResult<Data> {
  data: Data | null;
  error: BackendError | null;
  /** How many rows match, when the query asked for it. */
  count?: number | null;
  status?: number;
}

type Column<Row> = (keyof Row & string) | (string & {});

/** A query on a table: filters first, then paging; awaiting it sends it. */
export interface RowQuery<Row, Data> extends PromiseLike<QueryResult<Data>> {
  /** Reads back the rows that a write touched. */
  select(columns?: string): RowQuery<Row, Row[]>;
  eq(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  neq(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  gt(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  gte(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  lt(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  lte(column: Column<Row>, value: unknown): RowQuery<Row, Data>;
  like(column: Column<Row>, pattern: string): RowQuery<Row, Data>;
  ilike(column: Column<Row>, pattern: string): RowQuery<Row, Data>;
  is(column: Column<Row>, value: boolean | null): RowQuery<Row, Data>;
  in(column: Column<Row>, values: readonly unknown[]): RowQuery<Row, Data>;
  contains(column: Column<Row>, value: string | readonly unknown[] | JsonRecord): RowQuery<Row, Data>;
  not(column: Column<Row>, operator: string, value: unknown): RowQuery<Row, Data>;
  /** Any of the filters, such as `archived.eq.false,archived.is.null`. Never build it from a user's text. */
  or(filters: string): RowQuery<Row, Data>;
  filter(column: Column<Row>, operator: string, value: unknown): RowQuery<Row, Data>;
  order(column: Column<Row>, options?: { ascending?: boolean; nullsFirst?: boolean }): RowQuery<Row, Data>;
  limit(count: number): RowQuery<Row, Data>;
  range(from: number, to: number): RowQuery<Row, Data>;
  abortSignal(signal: AbortSignal): RowQuery<Row, Data>;
  setHeader(name: string, value: string): RowQuery<Row, Data>;
  /** Exactly one row; otherwise an error with the code "PGRST116". */
  single(): PromiseLike<QueryResult<Row>>;
  /** One row, or null when there is none. */
  maybeSingle(): PromiseLike<QueryResult<Row>>;
}

export interface TableQuery<Row> {
  select(
    columns?: string,
    options?: { head?: boolean; count?: 'exact' | 'planned' | 'estimated' },
  ): RowQuery<Row, Row[]>;
  insert(rows: object | object[]): RowQuery<Row, null>;
  update(values: object): RowQuery<Row, null>;
  upsert(rows: object | object[], options?: { onConflict?: string; ignoreDuplicates?: boolean }): RowQuery<Row, null>;
  delete(): RowQuery<Row, null>;
}

export type StorageBucket = ReturnType<SupabaseClient['storage']['from']>;

/** Everything the app asks of the hosted backend. */
export interface Backend {
  auth: BackendAuth;
  /** A table of the app's schema; name the row's type where its fields are read. */
  from<Row = JsonRecord>(table: string): TableQuery<Row>;
  schema(name: string): { from<Row = JsonRecord>(table: string): TableQuery<Row> };
  channel(name: string, options?: RealtimeChannelOptions): RealtimeChannel;
  removeChannel(channel: RealtimeChannel): Promise<'ok' | 'timed out' | 'error'>;
  storage: { from(bucket: string): StorageBucket };
  functions: {
    invoke<Data = unknown>(name: string, options?: FunctionInvokeOptions): Promise<BackendResult<Data | null>>;
  };
  rpc<Data = unknown>(name: string, parameters?: JsonRecord): Promise<BackendResult<Data | null>>;
}
