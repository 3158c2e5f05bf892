import { areFilesReachable } from '../../../kit/lazyComponent';
import { deployment } from '../../deployment';
import { tabStore } from '../../safeStorage';

const RELOADED_AT_KEY = 'talvo_mindra_stale_asset_reload_at';
const RELOAD_PAUSE_MS = 60_000;

const FAILURES =
  /Failed to fetch dynamically imported module|error loading dynamically imported module|Importing a module script failed|Unable to preload CSS|MIME type .*text\/html.*stylesheet MIME type|Loading CSS chunk .* failed|ChunkLoadError/i;
const ASSET_PATH = /^\/assets\/[^/]+\.(css|[cm]?js)$/;
const ASSET_TEXT = /\/assets\/[^/\s]+\.(css|[cm]?js)([?#]|$)/;

const reloaded = new WeakSet<Window>();

function isAssetAddress(address: string): boolean {
  if (!URL.canParse(address, deployment.webOrigin)) return ASSET_TEXT.test(address);
  return ASSET_PATH.test(new URL(address, deployment.webOrigin).pathname);
}

/** Every text that a failure carries, however deep. */
function textsOf(value: unknown, depth = 0): string[] {
  if (typeof value === 'string') return [value];
  if (typeof value !== 'object' || value === null || depth > 4) return [];
  return ['message', 'reason', 'error', 'filename', 'href', 'src'].flatMap((key) =>
    textsOf(Reflect.get(value, key), depth + 1),
  );
}

function isStaleAsset(event: Event): boolean {
  const { target } = event;
  if (target instanceof HTMLScriptElement && isAssetAddress(target.src)) return true;
  if (target instanceof HTMLLinkElement && isAssetAddress(target.href)) return true;
  const text = textsOf(event).filter(Boolean).join(' ');
  return FAILURES.test(text) || (text !== '' && isAssetAddress(text));
}

/** At most one reload a minute in a tab, and one for each window. */
function claimReload(page: Window): boolean {
  if (reloaded.has(page)) return false;
  const last = Number(tabStore.getText(RELOADED_AT_KEY) ?? 0);
  if (Number.isFinite(last) && Date.now() - last < RELOAD_PAUSE_MS) return false;
  tabStore.setText(RELOADED_AT_KEY, String(Date.now()));
  reloaded.add(page);
  return true;
}

/** While the server is away, a reload would end on the browser's error page. */
async function reloadIfReachable(page: Window): Promise<void> {
  if (await areFilesReachable()) page.location.reload();
  else reloaded.delete(page);
}

/** Loads the page anew when its own files are gone, as they are after a deployment. Returns its remover. */
export function installStaleAssetReloadGuard(
  page: Window = window,
  reload = (): unknown => reloadIfReachable(page),
): () => void {
  const onFailure = (event: Event) => {
    // Without a network nothing can be loaded anew, and what is not saved yet would be lost.
    if (!navigator.onLine || !isStaleAsset(event) || !claimReload(page)) return;
    event.preventDefault();
    reload();
  };
  page.addEventListener('error', onFailure, true);
  page.addEventListener('unhandledrejection', onFailure);
  return () => {
    page.removeEventListener('error', onFailure, true);
    page.removeEventListener('unhandledrejection', onFailure);
  };
}
