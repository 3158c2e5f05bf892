/*
 * Describes the mobile shell as one typed interface, so that callers depend on these shapes and
 * not on the packages behind them. A caller awaits mobileShell(), which answers with the
 * implementation held in a module variable or else imports the one built on plugins.
 * provideMobileShell changes that variable, and the choice is made anew on each call, so a shell
 * obtained earlier stays the one it was. Subscriptions resolve to a function that ends them, which
 * the caller has to keep.
 */
import type { FileExportPayload, FileExportResult, StopListening } from './types';

export type MobilePermission = 'prompt' | 'prompt-with-rationale' | 'granted' | 'denied';

/** What a reminder notification carries back to the app. */
export type NotificationData = Record<string, unknown>;

/** One account as the watch knows it. */
export interface WearAccount {
  accountId: string;
  userId: string;
  email: string;
  displayName: string;
  avatarUrl: string;
  authToken: string;
  contextTitle: string;
  contextPageId: string;
  isCurrent: boolean;
}

/**
 * The account fields at the top have the same names as those of an `accounts` entry. The type does
 * not check that the two agree, so whoever builds a context has to see to that.
 */
export interface WearCompanionContext {
  apiUrl: string;
  authToken: string;
  accountId: string;
  userId: string;
  contextTitle: string;
  contextPageId: string;
  quickTaskSkipPreview: boolean;
  quickTaskDatabaseId: string | null;
  accounts: WearAccount[];
}

/**
 * Only `available` is certain to be there. A reader needs a fallback for each of the other fields,
 * `status` included.
 */
export interface WearRecordingStatus {
  available: boolean;
  status?: 'recording' | 'saved' | 'queued' | 'error';
  queuedCount?: number;
  message?: string;
  taskTitle?: string;
  lastPageId?: string;
  lastDatabaseId?: string;
  lastAccountId?: string;
  skipped?: string;
}

export interface ScreenRecordingStart {
  includeMicrophone: boolean;
  quality: string;
  format: 'mp4';
  nativeAndroid: true;
  apiUrl: string;
  authToken: string;
  userId: string;
  /** The options above as JSON text. */
  recordingOptions: string;
  recordedAt: string;
  recordedAtTimeZone: string;
  recordedAtLabel: string;
}

/**
 * Every field is optional, so a recording can arrive without a file: check `fileUri` or `webPath`
 * before using it. stopScreenRecording and onScreenRecordingStopped both deliver this shape.
 */
export interface ScreenRecordingResult {
  fileUri?: string;
  webPath?: string;
  fileName?: string;
  duration?: number;
  mimeType?: string;
  reason?: string;
  backgroundSaveStatus?: string;
  pageId?: string;
  signedUrl?: string;
}

/** Everything the app asks of the mobile shell. */
export interface MobileShell {
  /**
   * Null when no address opened the app. Addresses that arrive while it runs come through
   * onUrlOpen instead, so a caller who wants both needs both.
   */
  launchUrl(): Promise<string | null>;
  onUrlOpen(listener: (url: string) => void): Promise<StopListening>;
  onAppState(listener: (isActive: boolean) => void): Promise<StopListening>;
  appInfo(): Promise<{ version: string; build: string }>;
  minimizeApp(): Promise<void>;

  /** Shows an address in the in-app browser, in full screen. */
  openBrowser(url: string): Promise<void>;
  closeBrowser(): Promise<void>;
  onBrowserFinished(listener: () => void): Promise<StopListening>;

  getPreference(key: string): Promise<string | null>;
  setPreference(key: string, value: string): Promise<void>;
  removePreference(key: string): Promise<void>;

  /**
   * Reads the permission without asking the user; the request below may show the system's prompt.
   */
  checkLocalNotifications(): Promise<MobilePermission>;
  requestLocalNotifications(): Promise<MobilePermission>;
  createNotificationChannel(channel: {
    id: string;
    name: string;
    description: string;
    importance: 1 | 2 | 3 | 4 | 5;
    visibility: -1 | 0 | 1;
  }): Promise<void>;
  onLocalNotificationTap(listener: (extra: NotificationData) => void): Promise<StopListening>;

  checkPushNotifications(): Promise<MobilePermission>;
  requestPushNotifications(): Promise<MobilePermission>;
  /**
   * Resolves without the token. That comes through onPushRegistration, or a failure through
   * onPushRegistrationError, so subscribe to both before calling this.
   */
  registerForPush(): Promise<void>;
  onPushRegistration(listener: (token: string) => void): Promise<StopListening>;
  onPushRegistrationError(listener: (message: string) => void): Promise<StopListening>;
  onPushReceived(listener: (push: PushNotice) => void): Promise<StopListening>;
  onPushTap(listener: (push: PushNotice) => void): Promise<StopListening>;

  saveFile(payload: FileExportPayload): Promise<FileExportResult>;

  /** Android only. */
  traceAuth(message: string, detail: Record<string, unknown>): Promise<void>;
  syncWearContext(context: WearCompanionContext): Promise<unknown>;
  clearWearQuickTaskContext(): Promise<void>;
  getWearStatus(): Promise<WearRecordingStatus>;
  onWearStatus(listener: (status: WearRecordingStatus) => void): Promise<StopListening>;
  startScreenRecording(options: ScreenRecordingStart): Promise<unknown>;
  stopScreenRecording(): Promise<ScreenRecordingResult>;
  onScreenRecordingStopped(listener: (recording: ScreenRecordingResult) => void): Promise<StopListening>;
}

/**
 * The plugin implementation fills a missing title or body with an empty string and missing data
 * with an empty object, so only `id` needs a check.
 */
export interface PushNotice {
  id?: string;
  title: string;
  body: string;
  data: NotificationData;
}

/**
 * Shared by the whole module: a replacement stays in force for every later caller until null is
 * provided.
 */
let provided: MobileShell | null = null;

/** The mobile shell; its packages load on first use. Call it only when `isMobileNativeShell()`. */
export async function mobileShell(): Promise<MobileShell> {
  // A static import would load the plugin packages together with this module, in browsers too.
  // When a shell was provided, the import does not run at all.
  return provided ?? (await import('./mobilePlugins')).mobilePlugins;
}

/** Puts another implementation in the shell's place; null takes it away. */
export function provideMobileShell(shell: MobileShell | null): void {
  provided = shell;
}
