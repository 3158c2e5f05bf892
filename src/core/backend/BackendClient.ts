/*
 * Provides the app's single way to the backend: auth operations, tables, files, functions and live
 * channels. A data request passes through nested fetch wrappers: the outermost gives server
 * failures a readable message, the next adds headers and can renew the session, and the innermost
 * picks how to send by the kind of request. Auth is handled by the session modules, and the data
 * client only asks them for a token. Both therefore depend on the same session, and a refreshed
 * token is also passed on to open channels.
 */
import { createClient } from '@supabase/supabase-js';
import { isDesktopShell } from '../../platform/shells';
import { bucketName } from '../../shared/buckets';
import { UNAVAILABLE_TEXT } from '../../shared/errorText';
import { asRecord, nonEmptyText } from '../../shared/json';
import { accountHere, answerTo } from '../accountCaches';
import { getActiveSession } from '../auth/activeSession';
import { backendFetch } from '../auth/hostedAuth';
import {
  accounts,
  hostedAuth,
  readLastAccountAuthAttempt,
  readPendingAddAccount,
  readPendingReauthentication,
  sessions,
  signIn,
} from '../auth/sessionLayer';
import { asBackendError } from '../auth/sessions';
import { config } from '../config';
import { changeHeaders } from './changeNames';
import { connectionsReplaced } from './connections';
import { joinOnConnection, keepJoining, reconnectDelayMs, replaceDeadChannels } from './liveChannels';
import { resolveFunctionInvocation, schemaName, tableName } from './names';
import { sendRead } from './sendRead';
import { sendSave } from './sendSave';
import { sendWithProgress } from './sendWithProgress';
import { sendWithSession } from './sendWithSession';
import type { Backend, TableQuery } from './types';

/** Changes of table rows; files and functions may take long. */
const isRowChange = (input: RequestInfo | URL) => /\/rest\/v1\/(?!rpc\/)/.test(String(input));

/** The desktop shell sends by itself, and does not tell how much it has sent. */
const canWatchUploads = () => 'XMLHttpRequest' in globalThis && !isDesktopShell();

/**
 * Chooses the way of sending. Reads and row changes go through helpers that receive sendOnce and
 * decide how to call it, form uploads go where progress can be watched, and the rest is sent
 * directly.
 */
const send: typeof fetch = async (input, init) => {
  await connectionsReplaced();
  // What a helper passes in `more` wins over the original options, so it can set its own signal
  // for an attempt.
  const sendOnce = (more: RequestInit) => backendFetch(input, { ...init, ...more });
  // A request without a method is a GET by the fetch standard, so it must be treated as a read
  // here.
  if ((init?.method ?? 'GET') === 'GET') return sendRead(sendOnce, init?.signal);
  // A change to /rest/v1/notes takes this path, while /rest/v1/rpc/notes does not, as a database
  // function is no plain row change.
  if (isRowChange(input)) return sendSave(sendOnce, init?.body, init?.signal);
  const { method, headers, body, signal } = init ?? {};
  if (!(body instanceof FormData) || !canWatchUploads()) return backendFetch(input, init);
  const file = { method, headers: Object.fromEntries(new Headers(headers)), body, signal, isRepeatable: true };
  return sendWithProgress(new URL(String(input)), file);
};

const renewSession = () => sessions.resolveSession({ forceRefresh: true });

/**
 * Wraps one request with the session it starts under. The Headers object is shared by the
 * attempts, so a renewed token replaces the old one and the other headers stay.
 */
const fetchWithSession: typeof fetch = (input, init) => {
  const headers = new Headers(changeHeaders(init?.method));
  // Set after the change headers, so on a clash of names the caller's value wins.
  for (const [name, value] of new Headers(init?.headers)) headers.set(name, value);
  const reply = sendWithSession(getActiveSession(), renewSession, (newToken) => {
    if (newToken) headers.set('Authorization', `Bearer ${newToken}`);
    return send(input, { ...init, headers });
  });
  return answerTo(accountHere(), reply);
};

/** Gives a server's failure a sentence for the user when it comes without one: the client would make up its own. */
const fetchWithMessage: typeof fetch = async (input, init) => {
  const response = await fetchWithSession(input, init);
  if (response.status < 500) return response;
  // Reads a copy, because a body can be read only once and the original may still be returned
  // below. A body that is not JSON counts as null.
  const parsed: unknown = await response
    .clone()
    .json()
    .catch(() => null);
  const body = asRecord(parsed);
  if (nonEmptyText(body.message)) return response;
  const { status, headers } = response;
  // A 503 with { "error": "Busy" } gets the message "Busy" beside its other fields. An HTML error
  // page has no such field and gets the general text.
  const message = nonEmptyText(body.error) ?? UNAVAILABLE_TEXT;
  return new Response(JSON.stringify({ ...body, message }), { status, headers });
};

/** Tables, files, functions and channels, on behalf of whoever is signed in. */
const data = createClient(config.backendUrl, config.backendPublicKey, {
  db: { schema: config.backendAppSchema },
  global: { fetch: fetchWithMessage },
  realtime: { reconnectAfterMs: reconnectDelayMs },
  // Asked for a token whenever the client needs one, so a token about to end can be renewed first.
  // With null, the client falls back to the public key. A client given this option offers no auth
  // of its own, which is why auth goes through hostedAuth.
  accessToken: async () => {
    const { data } = await sessions.resolveSession({ refreshIfNeeded: true });
    return data.session?.access_token ?? null;
  },
});

// Channels that are open take the new token; without one they would be closed when the old token ends.
hostedAuth.onAuthStateChange((event) => {
  // Called without a token, setAuth fetches the current one through the accessToken function
  // above. A failure is dropped here, as nobody waits for this call.
  if (event === 'TOKEN_REFRESHED' || event === 'SIGNED_IN') void data.realtime.setAuth().catch(() => {});
});

joinOnConnection(data.realtime);

/** Keeps the channels connected until the returned function is called. */
export const keepConnected = () => replaceDeadChannels(data.realtime);

/** The caller names the row's type, because the compiler cannot check column lists given as strings. */
const table = <Row>(schema: string, name: string) =>
  data.schema(schemaName(schema)).from(tableName(name)) as unknown as TableQuery<Row>;

/**
 * Where a method below catches a thrown failure, it returns it as `error` beside empty data, in
 * the shape the backend's own replies have.
 */
export const BackendClient: Backend = {
  auth: {
    getSession: sessions.resolveSession,
    refreshSession: sessions.refreshOrRecoverSession,
    ensureFreshSession: () => sessions.resolveSession({ refreshIfNeeded: true }),
    recoverNativeForegroundSession: sessions.recoverNativeForegroundSession,
    async getUser() {
      try {
        const { data, error } = await hostedAuth.getUser();
        return { data: { user: data.user }, error };
      } catch (error) {
        // Keeps `data` an object even on failure, so callers can read data.user without checking
        // `data` first.
        return { data: { user: null }, error: asBackendError(error) };
      }
    },
    signInWithPassword: signIn.signInWithPassword,
    signInWithOAuth: signIn.signInWithOAuthRedirect,
    exchangeCodeForSession: signIn.exchangeCodeForSession,
    signUp: signIn.signUp,
    resetPasswordForEmail: signIn.resetPasswordForEmail,
    updatePassword: signIn.updatePassword,
    updateUser: signIn.updateUser,
    signOut: signIn.signOut,
    switchAccount: accounts.switchAccount,
    switchToAccount: accounts.switchToAccount,
    reauthenticateAccount: accounts.reauthenticateAccount,
    addAccount: accounts.addAccount,
    async getRememberedAccounts(options) {
      try {
        return { data: { accounts: await accounts.listRememberedAccounts(options) }, error: null };
      } catch (error) {
        // A failure gives an empty list along with the error, so an empty list alone does not
        // prove that no account is remembered.
        return { data: { accounts: [] }, error: asBackendError(error) };
      }
    },
    // The value is read at once from what is remembered; the promise and the null error only fit
    // it to the shape of the other auth calls.
    getPendingReauthentication: async () => ({
      data: { pending: readPendingReauthentication() },
      error: null,
    }),
    getPendingAddAccount: async () => ({ data: { pending: readPendingAddAccount() }, error: null }),
    getLastAccountAuthAttempt: async () => ({ data: { attempt: readLastAccountAuthAttempt() }, error: null }),
  },

  from: (name) => table(config.backendAppSchema, name),
  schema: (schema) => ({ from: (name) => table(schema, name) }),
  // Every channel handed out is registered with keepJoining, so code that needs a channel should
  // get it here and not from the data client.
  channel: (name, options) => keepJoining(data.channel(name, options)),
  removeChannel: (channel) => data.removeChannel(channel),
  storage: { from: (bucket) => data.storage.from(bucketName(bucket)) },
  functions: {
    async invoke(name, options) {
      const target = resolveFunctionInvocation(name, options);
      try {
        // Awaited inside the try, so that a rejection reaches the catch and becomes an `error`.
        return await data.functions.invoke(target.name, target.options);
      } catch (error) {
        return { data: null, error: asBackendError(error) };
      }
    },
  },
  async rpc(name, parameters) {
    try {
      // The client's query is sent only once it is awaited, so the `await` both starts the call
      // and brings its failure into this try.
      return await data.rpc(name, parameters);
    } catch (error) {
      return { data: null, error: asBackendError(error) };
    }
  },
};
