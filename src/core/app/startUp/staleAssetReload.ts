import { areFilesReachable, DOWNLOAD_FAILURE, fetchRequestedFiles, waitForRetry } from '../../../kit/appFiles';
import { singleFlight } from '../../../shared/singleFlight';
import { deployment } from '../../deployment';
import { tabStore } from '../../safeStorage';

const RELOADED_AT_KEY = 'talvo_mindra_stale_asset_reload_at';
const RELOAD_PAUSE_MS = 60_000;

const ASSET_PATH = /^\/assets\/[^/]+\.(css|[cm]?js)$/;
const ASSET_TEXT = /\/assets\/[^/\s]+\.(css|[cm]?js)([?#]|$)/;

const reloading = new WeakSet<Window>();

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

const isAssetElement = (target: EventTarget | null) =>
  (target instanceof HTMLScriptElement && isAssetAddress(target.src)) ||
  (target instanceof HTMLLinkElement && isAssetAddress(target.href));

function tellsOfStaleAsset(event: Event): boolean {
  const text = textsOf(event).filter(Boolean).join(' ');
  return DOWNLOAD_FAILURE.test(text) || (text !== '' && isAssetAddress(text));
}

/** At most one reload a minute in a tab. Where the time cannot be stored, a reload could repeat for ever. */
function claimReload(): boolean {
  const last = Number(tabStore.getText(RELOADED_AT_KEY) ?? 0);
  if (Number.isFinite(last) && Date.now() - last < RELOAD_PAUSE_MS) return false;
  return tabStore.setText(RELOADED_AT_KEY, String(Date.now()));
}

/** Whoever holds something unsaved objects to leaving. */
const hasUnsavedWork = (page: Window) => !page.dispatchEvent(new Event('beforeunload', { cancelable: true }));

const TEXT_FIELDS =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type="checkbox"], [type="radio"])';

/** What a dialog holds is nowhere else yet. Whoever stands in a text may go on at any moment, but not in a hidden window. */
const isWriting = ({ document }: Window) =>
  document.querySelector('[role="dialog"]') !== null ||
  (!document.hidden && document.activeElement?.matches(TEXT_FIELDS) === true);

/** Waits until all is saved, nobody writes, and the server is back: a reload would otherwise end on an error page. */
async function reloadWhenSafe(page: Window): Promise<void> {
  for (let attempt = 0; !(await areFilesReachable()) || isWriting(page) || hasUnsavedWork(page); attempt += 1)
    await waitForRetry(attempt);
  tabStore.setText(RELOADED_AT_KEY, String(Date.now()));
  page.location.reload();
}

/** Loads the page anew when its own files are gone, as they are after a deployment. Returns its remover. */
export function installStaleAssetReloadGuard(
  page: Window = window,
  reload = (): unknown => reloadWhenSafe(page),
): () => void {
  const reloadOnce = (event: Event) => {
    if (!reloading.has(page) && claimReload()) {
      reloading.add(page);
      reload();
    }
    if (reloading.has(page)) event.preventDefault();
  };
  // An element does not say why it failed, and a request that was merely lost is repeated by whoever made it.
  const reloadIfGone = singleFlight(
    async (event: Event) => {
      if ((await fetchRequestedFiles('')) === 'gone') reloadOnce(event);
    },
    () => 'files',
  );
  const onFailure = (event: Event) => {
    if (isAssetElement(event.target)) void reloadIfGone(event);
    else if (navigator.onLine && tellsOfStaleAsset(event)) reloadOnce(event);
  };
  page.addEventListener('error', onFailure, true);
  page.addEventListener('unhandledrejection', onFailure);
  return () => {
    page.removeEventListener('error', onFailure, true);
    page.removeEventListener('unhandledrejection', onFailure);
  };
}
