import { networkInterfaces } from 'node:os';

const LOOPBACK = new Set(['localhost', '127.0.0.1', '[::1]']);
/** The hosts that the pages of the desktop and mobile shells have. */
const SHELLS = new Set(['localhost', 'tauri.localhost']);
const SHELL_SCHEMES = new Set(['talvomindra:', 'com.orrinwell.talvomindra:']);

export interface Addresses {
  /** The address that the start-up line prints and that emails lead to by default. */
  readonly own: string;
  /** The origin that a request was sent to, when it is one of this server's; the main one otherwise. */
  originOf(requestUrl: string): string;
  /** Whether a page of this origin may call the server. */
  isClient(origin: string): boolean;
  /** Whether sign-in may send a browser, with a code, to this address. */
  isReturn(address: string, requestUrl: string): boolean;
}

export function createAddresses({ host, port, site, desktopCallback }: AddressSettings): Addresses {
  const wildcard = host === '0.0.0.0' || host === '::';
  const printed = wildcard ? 'localhost' : host.includes(':') ? `[${host}]` : host;
  const own = site ? new URL(site).origin : `http://${printed}:${port}`;
  const names = new Set([...LOOPBACK, printed, ...(wildcard ? machineAddresses() : [])]);

  // A forged Host header must not lead anybody elsewhere, so a request's own word counts only for known names.
  const isOwn = (url: URL) =>
    url.origin === own || (url.protocol === 'http:' && names.has(url.hostname) && Number(url.port || 80) === port);
  const originOf = (requestUrl: string) => {
    const url = new URL(requestUrl);
    // Any port on the loopback address: a development server that passes requests on.
    return isOwn(url) || LOOPBACK.has(url.hostname) ? url.origin : own;
  };

  return {
    own,
    originOf,
    isClient(origin) {
      const url = parse(origin);
      return url !== null && (isOwn(url) || LOOPBACK.has(url.hostname) || SHELLS.has(url.hostname));
    },
    isReturn(address, requestUrl) {
      const url = parse(address);
      if (!url || url.username || url.password) return false;
      if (SHELL_SCHEMES.has(url.protocol)) return url.hostname === 'login';
      if (desktopCallback && address.split(/[?#]/)[0] === desktopCallback) return true;
      const known = isOwn(url) || url.origin === originOf(requestUrl);
      return known && (url.pathname === '/login' || url.pathname === '/auth/desktop-callback');
    },
  };
}

export interface AddressSettings {
  host: string;
  port: number;
  /** The address under which people reach the server, when it stands behind another one. */
  site?: string | undefined;
  desktopCallback?: string | undefined;
}

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null);

const machineAddresses = () =>
  Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .map(({ address, family }) => (family === 'IPv6' ? `[${address}]` : address));
