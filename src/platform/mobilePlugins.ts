/*
 * Carries out the MobileShell interface with Capacitor plugins. Some come from packages, and four
 * are registered by name as soon as this module loads. The members forward their call and, where a
 * plugin wraps its answer in an object, take out the plain value that the interface promises.
 * Every listener goes through stoppable, which turns the plugin's handle into a stop function.
 * Both push events also go through pushNotice, so that an arrival and a tap reach the app in the
 * same shape.
 */
import { App } from '@capacitor/app';
import { Browser } from '@capacitor/browser';
import { type PluginListenerHandle, registerPlugin } from '@capacitor/core';
import { LocalNotifications } from '@capacitor/local-notifications';
import { Preferences } from '@capacitor/preferences';
import { type PushNotificationSchema, PushNotifications } from '@capacitor/push-notifications';
import type {
  MobileShell,
  PushNotice,
  ScreenRecordingResult,
  ScreenRecordingStart,
  WearCompanionContext,
  WearRecordingStatus,
} from './mobile';
import type { FileExportPayload, FileExportResult, StopListening } from './types';

/**
 * registerPlugin does not compare these interfaces with the native code. Method names, event names
 * and shapes have to be kept equal to it by hand, as the compiler cannot notice a difference.
 */
interface FileExportPlugin {
  save(payload: FileExportPayload): Promise<FileExportResult>;
}

interface AuthTracePlugin {
  log(line: { message: string; detail: Record<string, unknown> }): Promise<void>;
}

interface WearCompanionPlugin {
  syncContext(context: WearCompanionContext): Promise<unknown>;
  clearPhoneQuickTaskContext(): Promise<void>;
  getWatchStatus(): Promise<WearRecordingStatus>;
  addListener(
    event: 'watchStatusChanged',
    listener: (status: WearRecordingStatus) => void,
  ): Promise<PluginListenerHandle>;
}

interface AndroidScreenRecorderPlugin {
  start(options: ScreenRecordingStart): Promise<unknown>;
  stop(): Promise<ScreenRecordingResult>;
  /**
   * This event wraps the recording in an object, while stop() resolves with the recording itself.
   * onScreenRecordingStopped unwraps it, so callers see one shape.
   */
  addListener(
    event: 'androidScreenRecordingStopped',
    listener: (event: { recording: ScreenRecordingResult }) => void,
  ): Promise<PluginListenerHandle>;
}

/**
 * The string has to equal the name under which the native side registers its plugin. Registering
 * one that the platform lacks does not fail here; the calls to its methods do.
 */
const FileExport = registerPlugin<FileExportPlugin>('FileExport');
const AuthTrace = registerPlugin<AuthTracePlugin>('AuthTrace');
const WearCompanion = registerPlugin<WearCompanionPlugin>('WearCompanion');
const AndroidScreenRecorder = registerPlugin<AndroidScreenRecorderPlugin>('AndroidScreenRecorder');

/** A function that ends the subscription. */
async function stoppable(registration: Promise<PluginListenerHandle>): Promise<StopListening> {
  // A failed registration rejects here, so the caller gets the error and no stop function.
  const handle = await registration;
  // Removal is asynchronous, but its promise is dropped so that the result fits StopListening and
  // can be called from synchronous cleanup code.
  return () => void handle.remove();
}

/**
 * A push may carry data alone. One with only the id 'a' becomes { id: 'a', title: '', body: '',
 * data: {} }, so listeners can read the texts and look up data keys without checks.
 */
const pushNotice = (push: PushNotificationSchema): PushNotice => ({
  id: push.id,
  title: push.title ?? '',
  body: push.body ?? '',
  data: push.data ?? {},
});

export const mobilePlugins: MobileShell = {
  // The plugin answers with nothing when no address launched the app; the interface promises null
  // for that.
  launchUrl: async () => (await App.getLaunchUrl())?.url ?? null,
  onUrlOpen: (listener) => stoppable(App.addListener('appUrlOpen', ({ url }) => listener(url))),
  onAppState: (listener) => stoppable(App.addListener('appStateChange', ({ isActive }) => listener(isActive))),
  // getInfo resolves with more than the version and the build. The rest is passed along, but the
  // interface does not show it.
  appInfo: () => App.getInfo(),
  minimizeApp: () => App.minimizeApp(),

  openBrowser: (url) => Browser.open({ url, presentationStyle: 'fullscreen' }),
  closeBrowser: () => Browser.close(),
  onBrowserFinished: (listener) => stoppable(Browser.addListener('browserFinished', listener)),

  // The value is null for a key that was never set, which is what the interface passes on.
  getPreference: async (key) => (await Preferences.get({ key })).value,
  setPreference: (key, value) => Preferences.set({ key, value }),
  removePreference: (key) => Preferences.remove({ key }),

  // Each plugin names its permission differently: `display` for local notifications, `receive` for
  // push. Reading the wrong one would give undefined.
  checkLocalNotifications: async () => (await LocalNotifications.checkPermissions()).display,
  requestLocalNotifications: async () => (await LocalNotifications.requestPermissions()).display,
  createNotificationChannel: (channel) => LocalNotifications.createChannel(channel),
  // Passes on what the notification carries, not which action was chosen. A notification without
  // extras gives an empty object.
  onLocalNotificationTap: (listener) =>
    stoppable(
      LocalNotifications.addListener('localNotificationActionPerformed', ({ notification }) =>
        listener(notification.extra ?? {}),
      ),
    ),

  checkPushNotifications: async () => (await PushNotifications.checkPermissions()).receive,
  requestPushNotifications: async () => (await PushNotifications.requestPermissions()).receive,
  registerForPush: () => PushNotifications.register(),
  onPushRegistration: (listener) =>
    stoppable(PushNotifications.addListener('registration', ({ value }) => listener(value))),
  onPushRegistrationError: (listener) =>
    stoppable(PushNotifications.addListener('registrationError', ({ error }) => listener(error))),
  onPushReceived: (listener) =>
    stoppable(PushNotifications.addListener('pushNotificationReceived', (push) => listener(pushNotice(push)))),
  // The event holds the chosen action beside the notification. Only the notification is passed on,
  // in the shape that onPushReceived uses.
  onPushTap: (listener) =>
    stoppable(
      PushNotifications.addListener('pushNotificationActionPerformed', ({ notification }) =>
        listener(pushNotice(notification)),
      ),
    ),

  saveFile: (payload) => FileExport.save(payload),

  // Plugin methods take a single object, so the two arguments are packed into one.
  traceAuth: (message, detail) => AuthTrace.log({ message, detail }),
  syncWearContext: (context) => WearCompanion.syncContext(context),
  clearWearQuickTaskContext: () => WearCompanion.clearPhoneQuickTaskContext(),
  getWearStatus: () => WearCompanion.getWatchStatus(),
  onWearStatus: (listener) => stoppable(WearCompanion.addListener('watchStatusChanged', listener)),
  startScreenRecording: (options) => AndroidScreenRecorder.start(options),
  stopScreenRecording: () => AndroidScreenRecorder.stop(),
  onScreenRecordingStopped: (listener) =>
    stoppable(
      AndroidScreenRecorder.addListener('androidScreenRecordingStopped', ({ recording }) => listener(recording)),
    ),
};
