import type { FileExportPayload, FileExportResult, StopListening } from './types';

export type UpdateProgress =
  | { event: 'Started'; data: { contentLength?: number } }
  | { event: 'Progress'; data: { chunkLength: number } }
  | { event: 'Finished' };

export interface DesktopUpdate {
  currentVersion: string;
  version: string;
  notes: string;
  downloadAndInstall(onProgress: (progress: UpdateProgress) => void): Promise<void>;
}

/** Everything the app asks of the desktop shell. */
export interface DesktopShell {
  /** The ids of the accounts that are signed in on this device, as the shell stored them; null before the first. */
  readAccountMembership(): Promise<unknown>;
  writeAccountMembership(accountIds: string[]): Promise<void>;
  currentDeepLinks(): Promise<string[]>;
  onDeepLinks(listener: (urls: string[]) => void): Promise<StopListening>;
  /** The shell's own HTTP transport, with the contract of `fetch`. */
  fetch: typeof fetch;
  /** Opens an address in the system's browser or the named application. */
  openUrlInDesktopShell(url: string, application?: string): Promise<void>;
  isNotificationPermitted(): Promise<boolean>;
  requestNotificationPermission(): Promise<NotificationPermission>;
  sendNotification(notification: { title: string; body: string }): Promise<void>;
  checkForUpdate(): Promise<DesktopUpdate | null>;
  relaunch(): Promise<void>;
  appVersion(): Promise<string>;
  /** The menu entry that looks for updates. */
  onCheckForUpdates(listener: () => void): Promise<StopListening>;
  saveExport(payload: FileExportPayload): Promise<FileExportResult>;
}

let provided: DesktopShell | null = null;

/** The desktop shell; its packages load on first use. Call it only when `isDesktopShell()`. */
export async function desktopShell(): Promise<DesktopShell> {
  return provided ?? (await import('./desktopPlugins')).desktopPlugins;
}

/** Puts another implementation in the shell's place; null takes it away. */
export function provideDesktopShell(shell: DesktopShell | null): void {
  provided = shell;
}
