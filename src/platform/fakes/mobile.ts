/*
 * Stands in for the phone's shell in tests. `install` puts a Capacitor object on the window and
 * hands this object to `provideMobileShell`; `remove` undoes both. Requests from the app are kept
 * in public fields, several of which also decide what later calls answer. Events run through one
 * `Signal` apiece: the app subscribes by the shell's `on…` method, and the test calls `send` on
 * the signal behind it.
 */
import {
  type MobilePermission,
  type MobileShell,
  type NotificationData,
  type PushNotice,
  provideMobileShell,
  type ScreenRecordingResult,
  type ScreenRecordingStart,
  type WearCompanionContext,
  type WearRecordingStatus,
} from '../mobile';
import type { FileExportPayload } from '../types';

/** Listeners of one event of the shell. */
class Signal<Detail> {
  /**
   * A set, so the same function added twice is called once, and the first stop removes it.
   */
  private listeners = new Set<(detail: Detail) => void>();

  /**
   * An arrow function keeps its `this` when it is handed out alone, as the fields below do with
   * `listen`. The listener is added during the call itself, before the returned promise is
   * awaited.
   */
  listen = async (listener: (detail: Detail) => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /**
   * Nothing is stored for latecomers: a detail sent before anyone listens is lost.
   */
  send(detail: Detail): void {
    for (const listener of this.listeners) listener(detail);
  }
}

/** A phone that lives in the test: what it was asked for can be read, what it reports can be sent. */
export class FakeMobileShell implements MobileShell {
  constructor(readonly platform: 'android' | 'ios' = 'android') {}

  preferences = new Map<string, string>();
  launchedWith: string | null = null;
  /** The address that the in-app browser shows. */
  browserAddress: string | null = null;
  /**
   * Answers checks and requests alike, for local and push notifications. Asking does not change
   * it, so a test that wants a refusal sets it first.
   */
  permission: MobilePermission = 'granted';
  channels: unknown[] = [];
  files: FileExportPayload[] = [];
  authTraces: { message: string; detail: Record<string, unknown> }[] = [];
  wearContext: WearCompanionContext | null = null;
  wearStatus: WearRecordingStatus = { available: false };
  recordings: ScreenRecordingStart[] = [];
  minimized = 0;

  /**
   * The signals must stand above the `on…` fields, because class fields are set from top to bottom
   * and those read `listen` from them.
   */
  urlOpened = new Signal<string>();
  appState = new Signal<boolean>();
  browserFinished = new Signal<void>();
  localNotificationTapped = new Signal<NotificationData>();
  pushRegistered = new Signal<string>();
  pushRegistrationFailed = new Signal<string>();
  pushReceived = new Signal<PushNotice>();
  pushTapped = new Signal<PushNotice>();
  wearStatusChanged = new Signal<WearRecordingStatus>();
  recordingStopped = new Signal<ScreenRecordingResult>();

  /** Makes the page believe that it runs in the mobile shell, until `remove` is called. */
  install(): this {
    // The platform is read from this object through the arrow function, so it is the one given to
    // the constructor, by default `android`.
    Object.assign(window, { Capacitor: { isNativePlatform: () => true, getPlatform: () => this.platform } });
    provideMobileShell(this);
    return this;
  }

  remove(): void {
    Reflect.deleteProperty(window, 'Capacitor');
    provideMobileShell(null);
  }

  launchUrl = async () => this.launchedWith;
  onUrlOpen = this.urlOpened.listen;
  onAppState = this.appState.listen;
  appInfo = async () => ({ version: '1.0.0', build: '1' });
  minimizeApp = async () => {
    this.minimized += 1;
  };

  openBrowser = async (url: string) => {
    this.browserAddress = url;
  };
  /**
   * Closing only forgets the address. `browserFinished` stays silent until the test sends it.
   */
  closeBrowser = async () => {
    this.browserAddress = null;
  };
  onBrowserFinished = this.browserFinished.listen;

  /**
   * A key that was not set gives null, while a stored empty text is returned as it is.
   */
  getPreference = async (key: string): Promise<string | null> => this.preferences.get(key) ?? null;
  setPreference = async (key: string, value: string) => {
    this.preferences.set(key, value);
  };
  removePreference = async (key: string) => {
    this.preferences.delete(key);
  };

  checkLocalNotifications = async () => this.permission;
  requestLocalNotifications = async () => this.permission;
  createNotificationChannel = async (channel: unknown) => {
    this.channels.push(channel);
  };
  onLocalNotificationTap = this.localNotificationTapped.listen;

  checkPushNotifications = async () => this.permission;
  requestPushNotifications = async () => this.permission;
  /**
   * Registration succeeds at once: the token reaches the listeners before this promise resolves,
   * so they must be subscribed beforehand. A test plays a failure by sending
   * `pushRegistrationFailed` itself.
   */
  registerForPush = async () => this.pushRegistered.send('push-token');
  onPushRegistration = this.pushRegistered.listen;
  onPushRegistrationError = this.pushRegistrationFailed.listen;
  onPushReceived = this.pushReceived.listen;
  onPushTap = this.pushTapped.listen;

  saveFile = async (payload: FileExportPayload) => {
    this.files.push(payload);
    return { status: 'saved' as const, fileName: payload.fileName };
  };

  traceAuth = async (message: string, detail: Record<string, unknown>) => {
    this.authTraces.push({ message, detail });
  };
  syncWearContext = async (context: WearCompanionContext) => {
    this.wearContext = context;
    return { synced: true };
  };
  clearWearQuickTaskContext = async () => {
    this.wearContext = null;
  };
  /**
   * Reads the field only. Sending `wearStatusChanged` does not update it, so a test that needs
   * both to agree sets both.
   */
  getWearStatus = async () => this.wearStatus;
  onWearStatus = this.wearStatusChanged.listen;
  startScreenRecording = async (options: ScreenRecordingStart) => {
    this.recordings.push(options);
  };
  /**
   * The result goes to the caller alone; `recordingStopped` is a separate event that the test
   * sends.
   */
  stopScreenRecording = async (): Promise<ScreenRecordingResult> => ({ fileUri: 'file:///recording.mp4' });
  onScreenRecordingStopped = this.recordingStopped.listen;
}
