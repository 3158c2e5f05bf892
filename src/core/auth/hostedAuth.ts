import { AuthClient } from '@supabase/supabase-js';
import { desktopShell } from '../../platform/desktop';
import { isDesktopShell } from '../../platform/shells';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { noteWait } from '../accountSaves';
import { changeHeaders } from '../backend/changeNames';
import { config } from '../config';
import { AUTH_TOKEN_KEY } from './keys';

interface SessionStorage {
  getItem(key: string): string | null | Promise<string | null>;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
}

const BACKEND_HOST = URL.canParse(config.backendUrl) ? new URL(config.backendUrl).host : null;

/** In the desktop shell the backend's own host is reached through the shell; everything else as usual. */
export const backendFetch: typeof fetch = async (input, init) => {
  const address = input instanceof Request ? input.url : String(input);
  if (isDesktopShell() && URL.canParse(address) && new URL(address).host === BACKEND_HOST) {
    return (await desktopShell()).fetch(input, init);
  }
  return fetch(input, init);
};

let isForgetting = false;

/** What a proxy answers for a server that is down, and the server itself while it starts or stops. */
const UNAVAILABLE = [502, 503, 504];
const FIRST_PAUSE_MS = 200;
const LONGEST_PAUSE_MS = 2000;
/** After this long the client gives up, too. */
const GIVE_UP_MS = 30_000;
/** A refresh can get lost with its connection. Its token may be sent again: the server takes it for another minute. */
const ANSWER_MS = 8000;

/**
 * Sends a refresh until the server can be reached. The client would do so as well, but with pauses that grow to 13
 * seconds, and every page waits for the refresh when its access token has expired.
 */
async function sendRefresh(send: (init: { signal: AbortSignal }) => Promise<Response>): Promise<Response> {
  const end = Date.now() + GIVE_UP_MS;
  for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(2 * pause, LONGEST_PAUSE_MS)) {
    const reply = await send({ signal: AbortSignal.timeout(ANSWER_MS) }).catch((error: unknown) => {
      if (Date.now() >= end) throw error;
    });
    if (reply && (!UNAVAILABLE.includes(reply.status) || Date.now() >= end)) return reply;
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/** Changes the account once: without an answer, the request is sent again under the same name until there is one. */
const sendChange: typeof fetch = async (input, init) => {
  const headers = new Headers(init?.headers);
  for (const [name, value] of Object.entries(changeHeaders(init?.method))) headers.set(name, value);
  let endWait: (() => void) | undefined;
  try {
    for (;;) {
      const reply = await backendFetch(input, { ...init, headers }).catch(() => null);
      if (reply && !UNAVAILABLE.includes(reply.status)) return reply;
      endWait ??= noteWait();
      await new Promise((resolve) => setTimeout(resolve, LONGEST_PAUSE_MS));
    }
  } finally {
    endWait?.();
  }
};

/**
 * The client compares the end of a session with the device's clock, which can be hours off. Where an answer names no moment
 * of the server's clock, it counts from `expires_in`.
 */
async function withoutServerTime(reply: Response): Promise<Response> {
  const body: unknown = await reply
    .clone()
    .json()
    .catch(() => null);
  const { expires_at: serverTime, ...session } = asRecord(body);
  return serverTime === undefined ? reply : new Response(JSON.stringify(session), reply);
}

const TEMPORARY_REFUSALS = [408, 425, 429, 500];

/**
 * The client drops the session on any refresh error that it does not recognize as temporary, so these errors are turned
 * into one that it does.
 */
const authFetch: typeof fetch = async (input, init) => {
  const address = input instanceof Request ? input.url : String(input);
  if (isForgetting && address.includes('/logout')) return new Response(null, { status: 204 });
  if (init?.method === 'PUT') return sendChange(input, init);
  if (!address.includes('grant_type=refresh_token')) return withoutServerTime(await backendFetch(input, init));
  const response = await sendRefresh((once) => backendFetch(input, { ...init, ...once }));
  if (!TEMPORARY_REFUSALS.includes(response.status)) return withoutServerTime(response);
  return new Response(response.body, { status: 503, headers: response.headers });
};

const AUTH_URL = `${config.backendUrl.replace(/\/+$/, '')}/auth/v1`;
const PUBLIC_HEADERS = { apikey: config.backendPublicKey, Authorization: `Bearer ${config.backendPublicKey}` };

export interface WaysIn {
  isSignUpClosed: boolean;
  hasGoogle: boolean;
}

/** How people can get in here. Where the backend does not say, everything is offered. */
export async function readWaysIn(): Promise<WaysIn> {
  try {
    const reply = await backendFetch(`${AUTH_URL}/settings`, { headers: PUBLIC_HEADERS });
    const { disable_signup, external } = asRecord(await reply.json());
    return { isSignUpClosed: disable_signup === true, hasGoogle: asRecord(external).google !== false };
  } catch (error) {
    logger.warn('[Auth] The sign-in settings could not be read:', error);
    return { isSignUpClosed: false, hasGoogle: true };
  }
}

function createClient(storageKey: string, storage: SessionStorage | null) {
  return new AuthClient({
    url: AUTH_URL,
    headers: PUBLIC_HEADERS,
    storageKey,
    persistSession: storage !== null,
    autoRefreshToken: storage !== null,
    ...(storage && { storage }),
    detectSessionInUrl: false,
    flowType: 'pkce',
    fetch: authFetch,
  });
}

/** The client that holds the page's session. */
export const createHostedAuth = (storage: SessionStorage) => createClient(AUTH_TOKEN_KEY, storage);

let passing = 0;

/** A client that stores nothing, so that an account can be checked without touching the page's session. */
export function createTemporaryAuth() {
  passing += 1;
  return createClient(`talvomindra.remembered-refresh.${passing}`, null);
}

export type HostedAuth = ReturnType<typeof createHostedAuth>;

/** Takes the session from the client, but does not end it: its remembered account can come back with it. */
export async function forgetSession(client: Pick<HostedAuth, 'signOut'>): Promise<void> {
  isForgetting = true;
  const { error } = await client.signOut({ scope: 'local' }).finally(() => {
    isForgetting = false;
  });
  if (error) throw error;
}
