/*
 * Obtains permission for notifications in the browser, the mobile shell and the desktop shell, and
 * the subscription or token that push needs. Somebody is asked only where the answer is still
 * open, and in the browser and on mobile only if the configuration allows it. Failures to
 * subscribe or to reach a shell are logged and returned as a result, so that a registration can go
 * on without push.
 */
import { desktopShell } from '../../platform/desktop';
import { type MobileShell, mobileShell } from '../../platform/mobile';
import { isDesktopShell } from '../../platform/shells';
import { logger } from '../../shared/logger';
import { config } from '../config';
import type { PublicPushConfig } from './NotificationDeviceService';

const PUSH_TOKEN_WAIT_MS = 5000;

/**
 * `typeof` is needed, as reading a global that does not exist would throw.
 */
const browserPermission = () => (typeof Notification === 'undefined' ? 'unsupported' : Notification.permission);

export async function requestBrowserNotificationPermission(): Promise<string> {
  const current = browserPermission();
  // Only `default` means that nobody has decided. This also returns `unsupported` before
  // `Notification` is used below.
  if (current !== 'default' || !config.reminderAutoRequestPermission) return current;
  return Notification.requestPermission().catch(() => current);
}

/**
 * `atob` knows only the standard alphabet, so the two URL-safe signs are replaced first: `-_8`
 * becomes `+/8`, which gives the bytes 251 and 255.
 */
function decodeKey(base64url: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(base64url.replaceAll('-', '+').replaceAll('_', '/')), (byte) => byte.charCodeAt(0));
}

async function subscribeToPush(key: Uint8Array<ArrayBuffer>): Promise<PushSubscription> {
  await navigator.serviceWorker.register('/talvo-reminder-sw.js');
  const { pushManager } = await navigator.serviceWorker.ready;
  const existing = await pushManager.getSubscription();
  const existingKey = existing?.options.applicationServerKey;
  // Two arrays are never equal by `===`, so their bytes are compared as text. If the browser does
  // not tell the key, the subscription is kept.
  if (existing && (!existingKey || new Uint8Array(existingKey).join() === key.join())) return existing;
  // A subscription made with an earlier key of the server receives nothing.
  await existing?.unsubscribe();
  // The old subscription had to go first, as browsers refuse another key while one exists.
  return pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: key });
}

export async function registerWebPush({
  webPush,
}: PublicPushConfig): Promise<{ permission: string; subscription: PushSubscriptionJSON | null }> {
  // Checked before asking, so that nobody is asked for a permission that push could not use.
  const canPush = window.isSecureContext && 'serviceWorker' in navigator && 'PushManager' in window;
  if (!canPush || !webPush?.enabled || !webPush.vapidPublicKey) {
    return { permission: browserPermission(), subscription: null };
  }
  const permission = await requestBrowserNotificationPermission();
  if (permission !== 'granted') return { permission, subscription: null };
  try {
    return { permission, subscription: (await subscribeToPush(decodeKey(webPush.vapidPublicKey))).toJSON() };
  } catch (error) {
    // Private windows and browsers without a push service refuse; the device still gets in-app reminders.
    logger.warn('[ReminderNotifications] Push subscription failed:', error);
    return { permission, subscription: null };
  }
}

async function waitForPushToken(shell: MobileShell): Promise<string | null> {
  let settle: (token: string | null) => void = () => {};
  const token = new Promise<string | null>((resolve) => {
    settle = resolve;
  });
  // Both listeners are in place before the registration starts, so that a quick answer is not
  // missed.
  const stops = [await shell.onPushRegistration(settle), await shell.onPushRegistrationError(() => settle(null))];
  // The first of token, error and timeout decides, as a promise settles only once.
  const timer = setTimeout(() => settle(null), PUSH_TOKEN_WAIT_MS);
  try {
    await shell.registerForPush();
    // Without `await` here, `finally` would remove the listeners before the token arrives.
    return await token;
  } finally {
    clearTimeout(timer);
    for (const stop of stops) stop();
  }
}

/**
 * Local notifications come first: if they are refused, push is not asked for.
 */
export async function registerMobilePush(): Promise<{ permission: string; token: string | null }> {
  const mayAsk = (permission: string) => permission === 'prompt' && config.reminderAutoRequestPermission;
  try {
    const shell = await mobileShell();
    let local = await shell.checkLocalNotifications();
    if (mayAsk(local)) local = await shell.requestLocalNotifications();
    // The shell's `prompt` is the browser's `default`: still undecided. Anything else but
    // `granted` becomes `denied`.
    if (local !== 'granted') return { permission: local === 'prompt' ? 'default' : 'denied', token: null };

    await shell
      .createNotificationChannel({
        id: 'task_reminders',
        name: 'Task reminders',
        description: 'TalvoMindra task reminder alerts',
        importance: 5,
        visibility: 1,
      })
      // Only Android has channels.
      .catch(() => {});

    let push = await shell.checkPushNotifications();
    if (mayAsk(push)) push = await shell.requestPushNotifications();
    if (push !== 'granted') return { permission: push, token: null };
    const token = await waitForPushToken(shell);
    // Without a token in time, the permission is returned as `default`, although it was granted.
    return { permission: token ? 'granted' : 'default', token };
  } catch (error) {
    logger.warn('[ReminderNotifications] Mobile push is unavailable:', error);
    return { permission: 'unsupported', token: null };
  }
}

export async function requestDesktopNotificationPermission(): Promise<string> {
  if (!isDesktopShell()) return 'unsupported';
  try {
    const shell = await desktopShell();
    // Asks only if notifications are not permitted yet.
    return (await shell.isNotificationPermitted()) ? 'granted' : await shell.requestNotificationPermission();
  } catch (error) {
    logger.warn('[ReminderNotifications] Desktop notifications are unavailable:', error);
    return 'unsupported';
  }
}
