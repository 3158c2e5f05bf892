import { UNAVAILABLE_TEXT } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { asRecord, firstText, type JsonRecord } from '../../shared/json';
import { accountHere, answerTo } from '../accountCaches';
import { buildApiUrl } from '../config';
import { BackendClient } from './BackendClient';
import { changeHeaders, type NamedChange } from './changeNames';
import { connectionsReplaced } from './connections';
import { sendRead } from './sendRead';
import { sendSave } from './sendSave';
import { sendWithProgress } from './sendWithProgress';
import { sendWithSession } from './sendWithSession';

/** A REST reply outside 2xx, or no session to ask with. */
export class ApiError extends Error {
  override name = 'ApiError';

  constructor(
    message: string,
    /** The HTTP status; 0 when nothing was sent. */
    readonly status: number,
    readonly code: string | null = null,
    /** The reply's body; empty when it was no JSON object. */
    readonly body: JsonRecord = {},
  ) {
    super(message);
  }
}

export interface ApiFetchOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON, except form data and files, which go as they are. */
  body?: unknown;
  /** Entries without a value are left out. */
  query?: Record<string, string | number | boolean | null | undefined>;
  headers?: Record<string, string>;
  /** Given by whoever sends the change until it is answered. Over a dead connection it fails, to be sent again. */
  change?: NamedChange;
  /** What the user reads when nobody is signed in. */
  noSessionMessage?: string;
  /** Sends the request without a token when nobody is signed in, and leaves the decision to the server. */
  isSessionOptional?: boolean;
  /** Sends the request as the account of this token, which need not be the one that is signed in. */
  accessToken?: string;
  cache?: RequestCache;
  /** Goes on when the window closes, unless `outlivesWindow` says that it is too long for that. */
  keepalive?: boolean;
  signal?: AbortSignal;
  /** Whether it may be sent again when no answer comes. By default every GET. */
  isRepeatable?: boolean;
  /** A small change: it may fail when no answer comes, and whoever made it sends it again. */
  isSave?: boolean;
  /** Called with the share of the body that has been sent, from 0 to 1. */
  onUploadProgress?: (fraction: number) => void;
}

/** What the user reads when the server refuses without a sentence; `text` is what it sent instead. */
type FallbackMessage = string | ((status: number, text: string) => string);

export interface ApiRequestOptions extends ApiFetchOptions {
  fallbackMessage?: FallbackMessage;
  as?: 'json' | 'text' | 'blob';
}

const LONG_BODY = 100_000;

/** The server tells a window's own changes from those of others. */
const OWN_WINDOW = { 'X-TalvoMindra-Window': generateUuid() };

/** Browsers send only 64 kB at a time on behalf of windows that are gone, and refuse more. */
const MOST_KEPT_ALIVE = 60_000;
let keptAlive = 0;
const sizeOf = (body: unknown) => new Blob([JSON.stringify(body) ?? '']).size;

/** Whether a request with this body would still arrive from a window that is gone. */
export const outlivesWindow = (body: unknown): boolean => keptAlive + sizeOf(body) < MOST_KEPT_ALIVE;

const askerOf = ({ accessToken }: ApiFetchOptions) => (accessToken ? undefined : accountHere());

/** The raw reply to a call of the REST API as the signed-in user; `path` lies below `/api`. */
export const apiFetch = (path: string, options: ApiFetchOptions = {}): Promise<Response> =>
  answerTo(askerOf(options), sendWithinLimit(path, options));

async function sendWithinLimit(path: string, options: ApiFetchOptions): Promise<Response> {
  if (!options.keepalive || !outlivesWindow(options.body)) return sendAsUser(path, { ...options, keepalive: false });
  const size = sizeOf(options.body);
  keptAlive += size;
  try {
    return await sendAsUser(path, options);
  } finally {
    keptAlive -= size;
  }
}

async function sendAsUser(path: string, options: ApiFetchOptions): Promise<Response> {
  const {
    body,
    query = {},
    headers,
    change,
    noSessionMessage = 'User not authenticated',
    isSessionOptional,
    accessToken,
    onUploadProgress,
    signal,
    isRepeatable = (options.method ?? 'GET') === 'GET',
    isSave,
    ...rest
  } = options;
  const url = new URL(buildApiUrl(path));
  for (const [key, value] of Object.entries(query)) {
    if (value !== null && value !== undefined) url.searchParams.set(key, String(value));
  }
  const isRaw = body instanceof FormData || body instanceof Blob;
  const named = { ...OWN_WINDOW, ...changeHeaders(rest.method, change), ...headers };
  const send = async (token: string | undefined) => {
    const request = {
      ...rest,
      headers: {
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(!isRaw && { 'Content-Type': 'application/json' }),
        ...named,
      },
      body: isRaw ? body : body === undefined ? undefined : JSON.stringify(body),
    };
    const length = typeof request.body === 'string' ? request.body.length : 0;
    // A window that closes has no time to wait.
    if (!rest.keepalive) await connectionsReplaced();
    if (onUploadProgress) return sendWithProgress(url, { ...request, signal, isRepeatable }, onUploadProgress);
    const sendOnce = (init: RequestInit) => fetch(url, { credentials: 'include', ...request, ...init });
    if (isSave) return sendSave(sendOnce, request.body, signal);
    // On a slow network, sending a long body once more would only delay it.
    if (isRepeatable && length < LONG_BODY) return sendRead(sendOnce, signal);
    return change ? sendSave(sendOnce, request.body, signal, true) : sendOnce({ signal });
  };

  if (accessToken) return send(accessToken);
  const sender = accountHere();
  const { session } = (await BackendClient.auth.getSession({ refreshIfNeeded: true })).data;
  if (!session?.access_token && !isSessionOptional) throw new ApiError(noSessionMessage, 0);
  // Another window may have changed the account: nobody else may ask for this.
  if (sender && session && session.user.id !== sender) throw new ApiError(noSessionMessage, 0);
  const renew = () => BackendClient.auth.getSession({ forceRefresh: true });
  return sendWithSession(session, renew, (token = session?.access_token) => send(token));
}

/** The value of a JSON text; null when it is none. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The error that a failed reply stands for. The server sends `{ error, code? }`; those before it may nest it. */
export async function readApiError(
  response: Response,
  fallbackMessage: FallbackMessage = (status) => (status >= 500 ? UNAVAILABLE_TEXT : `The request failed (${status}).`),
): Promise<ApiError> {
  const { status } = response;
  const text = await response.text().catch(() => '');
  const body = asRecord(parseJson(text));
  const [error, details] = [asRecord(body.error), asRecord(body.details)];
  const fallback = typeof fallbackMessage === 'string' ? fallbackMessage : fallbackMessage(status, text.trim());
  const message = firstText(error.message, body.error, body.message, body.details) ?? fallback;
  return new ApiError(message, status, firstText(body.code, error.code, details.code), body);
}

/** Calls the REST API as the signed-in user and gives the reply's body; a failure is an `ApiError`. */
export async function apiRequest<Body>(path: string, options: ApiRequestOptions = {}): Promise<Body> {
  const { fallbackMessage, as = 'json', ...request } = options;
  const response = await apiFetch(path, request);
  if (!response.ok) throw await readApiError(response, fallbackMessage);
  const body = await answerTo(askerOf(options), as === 'json' ? response.text().then(parseJson) : response[as]());
  // The caller states the type of the response.
  return body as Body;
}
