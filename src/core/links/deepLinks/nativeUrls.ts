import { deployment } from '../../deployment';
import { QUICK_TASK_PATH } from '../quickTask';

const CALLBACK_KEYS = ['code', 'state', 'session_state', 'error', 'iss'];
const BRIDGE_KEYS = [...CALLBACK_KEYS, 'choose_account', 'reauth_account'];

/** Reads an absolute address, or a path of the app. */
export const parseUrl = (address: string): URL | null =>
  URL.canParse(address, deployment.webOrigin) ? new URL(address, deployment.webOrigin) : null;

const hasAny = (search: string, keys: readonly string[]) => {
  const query = new URLSearchParams(search);
  return keys.some((key) => query.has(key));
};

/** Whether a query ends a sign-in that began in another browser. */
export const isAuthCallbackSearch = (search: string) => hasAny(search, CALLBACK_KEYS);
export const hasNativeAuthCallbackSearch = (search: string) => hasAny(search, BRIDGE_KEYS);

/** The path of the app that an address handed over by a shell stands for; null when it is not the app's. */
export function nativeUrlToWebPath(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  if (url.protocol === 'https:' && url.hostname === deployment.appLinkHost) return url.pathname + url.search + url.hash;
  if (!deployment.schemes.some((scheme) => url.protocol === `${scheme}:`)) return null;

  const path = url.pathname === '/' ? '' : url.pathname;
  const candidate = url.host ? `/${url.host}${path}` : path;
  if (candidate === QUICK_TASK_PATH || candidate.startsWith(`${QUICK_TASK_PATH}/`)) {
    return QUICK_TASK_PATH + url.search + url.hash;
  }
  if (!candidate.startsWith('/login')) return null;
  const isCallback = hasAny(url.search, ['code', 'state', 'session_state', 'error']);
  return isCallback ? `/login${url.search}${url.hash}` : '/login';
}

/** What makes two deliveries of one sign-in callback the same; null when the address is none. */
export function authCallbackKey(address: string): string | null {
  const query = parseUrl(address)?.searchParams;
  const [state, code, error] = [query?.get('state'), query?.get('code'), query?.get('error')];
  if (state) return `state:${state}`;
  if (code) return `code:${code}`;
  return error ? `error:${error}:${query?.get('error_description') ?? ''}` : null;
}

/** What a trace may tell about an address: never a value of its query. */
export function describeUrl(address: string | null | undefined): object {
  if (!address) return { present: false };
  const url = parseUrl(address);
  if (!url) return { present: true, parseable: false, length: address.length };
  const has = (key: string) => url.searchParams.has(key);
  return {
    present: true,
    scheme: url.protocol.replace(':', ''),
    host: url.host,
    path: url.pathname,
    hasCode: has('code'),
    hasState: has('state'),
    hasSessionState: has('session_state'),
    hasIssuer: has('iss'),
    hasError: has('error'),
    length: address.length,
  };
}
