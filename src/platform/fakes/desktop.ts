/*
 * Stands in for the desktop shell in tests. `install` sets Tauri's marker on the window and hands
 * this object to `provideDesktopShell`, so that `desktopShell()` returns it instead of loading the
 * plugins. Calls from the app end up in public fields, some of which a test can also fill
 * beforehand to choose the answers; events go the other way, from the test through the listener
 * sets.
 */
import { type DesktopShell, type DesktopUpdate, provideDesktopShell } from '../desktop';
import type { FileExportPayload } from '../types';

/** A desktop shell that lives in the test: what it was asked for can be read, what it reports can be sent. */
export class FakeDesktopShell implements DesktopShell {
  /**
   * Null until something is written or the test sets it, like a device on which nobody has signed
   * in yet.
   */
  membership: unknown = null;
  deepLinks: string[] = [];
  opened: { url: string; application?: string }[] = [];
  notifications: { title: string; body: string }[] = [];
  exports: FileExportPayload[] = [];
  update: DesktopUpdate | null = null;
  relaunches = 0;

  private deepLinkListeners = new Set<(urls: string[]) => void>();
  private updateListeners = new Set<() => void>();

  /** Makes the page believe that it runs in the desktop shell, until `remove` is called. */
  install(): this {
    Object.assign(window, { __TAURI_INTERNALS__: {} });
    provideDesktopShell(this);
    return this;
  }

  remove(): void {
    // Both halves of `install` are undone, or later tests in the same window would still find a
    // shell. What was recorded stays readable.
    Reflect.deleteProperty(window, '__TAURI_INTERNALS__');
    provideDesktopShell(null);
  }

  sendDeepLinks(...urls: string[]): void {
    // Listeners run synchronously, before this method returns. It leaves `deepLinks` as it is, so
    // `currentDeepLinks` does not report these addresses.
    for (const listener of this.deepLinkListeners) listener(urls);
  }

  chooseCheckForUpdates(): void {
    for (const listener of this.updateListeners) listener();
  }

  readAccountMembership = async (): Promise<unknown> => this.membership;
  writeAccountMembership = async (accountIds: string[]) => {
    this.membership = accountIds;
  };
  currentDeepLinks = async () => this.deepLinks;
  onDeepLinks = async (listener: (urls: string[]) => void) => {
    this.deepLinkListeners.add(listener);
    return () => void this.deepLinkListeners.delete(listener);
  };
  /**
   * The global is looked up at the time of the call, so a `fetch` that a test replaces later is
   * used too.
   */
  fetch: typeof fetch = (input, init) => globalThis.fetch(input, init);
  openUrlInDesktopShell = async (url: string, application?: string) => {
    // Without an application the key is left out altogether, so the entry is just `{ url }`.
    this.opened.push(application ? { url, application } : { url });
  };
  isNotificationPermitted = async () => true;
  requestNotificationPermission = async (): Promise<NotificationPermission> => 'granted';
  sendNotification = async (notification: { title: string; body: string }) => {
    this.notifications.push(notification);
  };
  checkForUpdate = async () => this.update;
  relaunch = async () => {
    this.relaunches += 1;
  };
  appVersion = async () => '1.0.0';
  onCheckForUpdates = async (listener: () => void) => {
    this.updateListeners.add(listener);
    return () => void this.updateListeners.delete(listener);
  };
  saveExport = async (payload: FileExportPayload) => {
    this.exports.push(payload);
    return { status: 'saved' as const, fileName: payload.fileName };
  };
}
