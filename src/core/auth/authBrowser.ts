import { desktopShell } from '../../platform/desktop';
import { mobileShell } from '../../platform/mobile';
import { isDesktopShell, isMobileNativeShell } from '../../platform/shells';
import { AUTH_BROWSER_FINISHED_EVENT } from './sessionEvents';

declare global {
  interface Window {
    __talvoMindraLastAuthBrowserFinishedAt?: number;
  }
}

/** The address that the sign-in browser shows; null when it is closed. */
let shown: string | null = null;
let finishedAt = 0;
let isListening = false;

const lastFinish = () => Math.max(finishedAt, Number(window.__talvoMindraLastAuthBrowserFinishedAt) || 0);

function setFinish(time: number): void {
  finishedAt = time;
  window.__talvoMindraLastAuthBrowserFinishedAt = time;
}

function markAuthBrowserFinished(): void {
  shown = null;
  setFinish(Date.now());
  window.dispatchEvent(new Event(AUTH_BROWSER_FINISHED_EVENT));
}

async function listenForFinish(): Promise<void> {
  if (isListening) return;
  isListening = true;
  try {
    await (await mobileShell()).onBrowserFinished(markAuthBrowserFinished);
  } catch {
    isListening = false;
  }
}

/** Shows the provider's page: in the system's browser, in the in-app browser, or in place of this page. */
export async function openAuthBrowser(address: string, force = false): Promise<void> {
  if (!isDesktopShell() && shown !== null) {
    if (shown === address && !force) return;
    if (isMobileNativeShell() || shown !== address) await closeAuthBrowser();
  }
  shown = address;
  try {
    if (isDesktopShell()) {
      await (await desktopShell()).openUrlInDesktopShell(address);
    } else if (isMobileNativeShell()) {
      await listenForFinish();
      await (await mobileShell()).openBrowser(address);
    } else {
      // A page restored from the back/forward cache is visible again.
      window.addEventListener('pageshow', () => (shown = null), { once: true });
      window.location.assign(address);
    }
  } catch (error) {
    shown = null;
    throw error;
  }
}

export async function closeAuthBrowser(): Promise<void> {
  shown = null;
  if (isDesktopShell()) {
    markAuthBrowserFinished();
    return;
  }
  setFinish(0);
  if (!isMobileNativeShell()) return;
  try {
    await (await mobileShell()).closeBrowser();
  } catch {
    // Nothing was open.
  }
}

export function isAuthBrowserOpen(): boolean {
  return shown !== null;
}

/** Whether the user has just come back from the sign-in browser. */
export function wasAuthBrowserRecentlyFinished(withinMs = 120_000): boolean {
  const finish = lastFinish();
  if (finish === 0) return false;
  if (Date.now() - finish <= withinMs) return true;
  setFinish(0);
  return false;
}
