import { hostname, networkInterfaces } from 'node:os';

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]'];
/** The origins that the pages of the desktop and mobile shells have. */
const SHELL_ORIGINS = [
  'capacitor://localhost',
  'http://localhost',
  'https://localhost',
  'tauri://localhost',
  'http://tauri.localhost',
  'https://tauri.localhost',
];
const SHELL_SCHEMES = new Set(['talvomindra:', 'com.orrinwell.talvomindra:']);

export interface Addresses {
  /** The address that the start-up line prints and that links lead to by default. */
  readonly own: string;
  /** Where links for the sender of a request lead: the configured address, else the server's own that was asked. */
  originOf(requestUrl: string): string;
  /** Whether a `Host` header names this server. A page that points its own name at it must get no answer. */
  isHost(host: string): boolean;
  /** Whether a page of this origin may call the server. */
  isClient(origin: string): boolean;
  /** Whether sign-in may send a browser, with a code, to this address. */
  isReturn(address: string): boolean;
}

export interface AddressSettings {
  host: string;
  port: number;
  /** The address under which people reach the server, when it stands behind another one. */
  site?: string | undefined;
  desktopCallback?: string | undefined;
}

export function createAddresses({ host, port, site, desktopCallback }: AddressSettings): Addresses {
  const wildcard = host === '0.0.0.0' || host === '::';
  const printed = wildcard ? 'localhost' : host.includes(':') ? `[${host}]` : host;
  const own = new URL(site || `http://${printed}:${port}`);

  // The machine's addresses are read each time, because a laptop changes its network.
  const isOwnName = (name: string) =>
    LOOPBACK.includes(name) || name === printed || (wildcard && machineNames().includes(name));
  const isOwn = (url: URL) =>
    url.origin === own.origin ||
    (url.protocol === 'http:' && Number(url.port || 80) === port && isOwnName(url.hostname));

  return {
    own: own.origin,
    originOf(requestUrl) {
      const url = new URL(requestUrl);
      return !site && isOwn(url) ? url.origin : own.origin;
    },
    isHost(header) {
      const url = parse(`http://${header}`);
      return url !== null && (parse(`${own.protocol}//${header}`)?.host === own.host || isOwn(url));
    },
    isClient(origin) {
      const url = parse(origin);
      return SHELL_ORIGINS.includes(origin) || (url !== null && isOwn(url));
    },
    isReturn(address) {
      const url = parse(address);
      if (!url || url.username || url.password) return false;
      if (SHELL_SCHEMES.has(url.protocol)) return url.hostname === 'login';
      if (desktopCallback && address.split(/[?#]/)[0] === desktopCallback) return true;
      return isOwn(url) && (url.pathname === '/login' || url.pathname === '/auth/desktop-callback');
    },
  };
}

const parse = (address: string) => (URL.canParse(address) ? new URL(address) : null);

function machineNames(): string[] {
  const name = hostname().toLowerCase();
  const addresses = Object.values(networkInterfaces())
    .flatMap((list) => list ?? [])
    .map(({ address, family }) => (family === 'IPv6' ? `[${address}]` : address));
  return [name, `${name}.local`, ...addresses];
}
