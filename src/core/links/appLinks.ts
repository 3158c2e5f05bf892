import { deployment } from '../deployment';

/** What a link's address says about the app. */
export interface AppLinkInfo {
  isTalvoMindra: boolean;
  isUserAppRoute: boolean;
  pageId: string | null;
  webPath: string | null;
  absoluteUrl: string | null;
}

const outside: AppLinkInfo = {
  isTalvoMindra: false,
  isUserAppRoute: false,
  pageId: null,
  webPath: null,
  absoluteUrl: null,
};

const routes = [
  '/files/editor',
  '/files',
  '/talvodocs',
  '/dashboard',
  '/trash',
  '/imports',
  '/settings',
  '/admin',
  '/profile',
  '/ai-chat',
  '/screen-record',
  '/remote-support',
  '/support',
  '/resource',
  '/login',
];
/** Older links name a page in other ways than the address at which it opens. */
export const pagePath = /^\/(?:files\/editor|files|pages|page)\/([\w-]+)/i;
const customScheme = new RegExp(
  `^(?:${deployment.schemes.map((name) => name.replaceAll('.', '\\.')).join('|')})://`,
  'i',
);

const { host } = new URL(deployment.webOrigin);
const bareHost = host.replace(/^(?:www|app)\./, '');
const appHosts = [host, bareHost, `www.${bareHost}`, 'tauri.localhost'];
const desktopPageScheme = 'tauri:';

/** Other programs on this machine have these names, too: only the port tells them apart. */
const localNames = ['localhost', '127.0.0.1'];

function isAppAddress(url: URL, pageOrigin: string): boolean {
  if (url.protocol === desktopPageScheme) return true;
  if (!/^https?:$/.test(url.protocol)) return false;
  const hasPortOf = ({ port, hostname, protocol }: URL) =>
    // All web sites share the usual ones.
    url.port === port && (port !== '' || (localNames.includes(hostname) && url.protocol === protocol));
  const isLocalApp = () => [deployment.webOrigin, pageOrigin].some((address) => hasPortOf(new URL(address)));
  return appHosts.includes(url.host) || (localNames.includes(url.hostname) && isLocalApp());
}

function describePath(path: string): Pick<AppLinkInfo, 'isTalvoMindra' | 'isUserAppRoute' | 'pageId'> {
  return {
    isTalvoMindra: true,
    isUserAppRoute: routes.some((route) => path === route || path.startsWith(`${route}/`)),
    pageId: pagePath.exec(path)?.[1] ?? null,
  };
}

/** The trimmed address, with a scheme in front of "www."; empty when there is none. */
export function normalizeLink(text: unknown): string {
  const link = typeof text === 'string' ? text.trim() : '';
  return /^www\./i.test(link) ? `https://${link}` : link;
}

/** Tells the app's own links from others, and which page or route they name. */
export function classifyAppLink(text: unknown): AppLinkInfo {
  const link = normalizeLink(text);
  if (!link) return outside;
  if (link.startsWith('#')) return { ...outside, isTalvoMindra: true, webPath: link };
  if (customScheme.test(link)) return classifyAppLink(`/${link.replace(customScheme, '').replace(/^[/\\]+/, '')}`);
  // "//host" and "/\host" name another host, not a path of the app.
  if (/^\/(?![/\\])/.test(link)) {
    return {
      ...describePath(link.replace(/[?#].*$/s, '')),
      webPath: link,
      absoluteUrl: `${deployment.webOrigin}${link}`,
    };
  }
  const base = typeof window === 'undefined' ? deployment.webOrigin : window.location.origin;
  if (!URL.canParse(link, base)) return { ...outside, absoluteUrl: link };
  const url = new URL(link, base);
  if (!isAppAddress(url, base)) return { ...outside, absoluteUrl: link };
  return { ...describePath(url.pathname), webPath: `${url.pathname}${url.search}${url.hash}`, absoluteUrl: link };
}
