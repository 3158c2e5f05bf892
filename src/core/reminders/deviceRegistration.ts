/*
 * Registers this device for reminders, or switches it off, under an id that is kept for each
 * platform. Registering first fetches the public configuration, then asks for the permission that
 * fits the platform, and sends the outcome as capabilities and channels. Silencing uses the same
 * id, but neither fetches the configuration nor asks for permission.
 */
import { deviceTimeZone } from '../../platform/deviceZone';
import { isDesktopShell, mobilePlatform } from '../../platform/shells';
import { generateUuid } from '../../shared/ids';
import { config } from '../config';
import { localStore } from '../safeStorage';
import { type NotificationDevice, NotificationDeviceService, type PublicPushConfig } from './NotificationDeviceService';
import { registerMobilePush, registerWebPush, requestDesktopNotificationPermission } from './pushPermissions';

export type ReminderPlatform = 'web' | 'android' | 'ios' | 'desktop';

export const detectReminderPlatform = (): ReminderPlatform =>
  mobilePlatform() ?? (isDesktopShell() ? 'desktop' : 'web');

/**
 * Keeps an id the same while the page lives, even if the store did not keep it.
 */
const deviceIds = new Map<ReminderPlatform, string>();

/**
 * Looks in memory, then in the store, and makes a new id last, such as `web-` followed by a UUID.
 * An empty text counts as missing.
 */
export function getNotificationDeviceId(platform: ReminderPlatform): string {
  const key = `talvomindra.notificationDeviceId.${platform}`;
  const id = deviceIds.get(platform) || localStore.getText(key) || `${platform}-${generateUuid()}`;
  // Written once for each platform and page, before the map knows the id.
  if (!deviceIds.has(platform)) localStore.setText(key, id);
  deviceIds.set(platform, id);
  return id;
}

/** Asks for the platform's permission, and describes the ways in which reminders can reach it. */
async function describeDelivery(platform: ReminderPlatform, publicConfig: PublicPushConfig) {
  if (platform === 'desktop') {
    return {
      notification_permission: await requestDesktopNotificationPermission(),
      capabilities: ['open_app', 'desktop_notification'],
      channels: ['in_app', 'desktop'],
    };
  }
  if (platform === 'web') {
    // Without a subscription the device is still registered, with `in_app` as its only channel.
    const { permission, subscription } = await registerWebPush(publicConfig);
    return {
      notification_permission: permission,
      capabilities: subscription ? ['open_app', 'browser_push'] : ['open_app'],
      channels: subscription ? ['in_app', 'browser'] : ['in_app'],
      push_subscription: subscription,
    };
  }
  // Only Android and iOS get here. Without a token the push channel is left out, but local
  // notifications remain a capability.
  const { permission, token } = await registerMobilePush();
  return {
    notification_permission: permission,
    capabilities: token ? ['open_app', 'fcm', 'local_notifications'] : ['open_app', 'local_notifications'],
    channels: token ? ['in_app', 'push'] : ['in_app'],
    push_token: token,
  };
}

export async function registerNotificationDevice(
  platform: ReminderPlatform,
  publicConfig: PublicPushConfig,
): Promise<NotificationDevice> {
  // The delivery is described before the request is sent, so the device is not registered until
  // the question of permission has been answered.
  return NotificationDeviceService.registerDevice({
    device_id: getNotificationDeviceId(platform),
    platform,
    enabled: true,
    timezone: deviceTimeZone(),
    app_version: config.appVersion,
    user_agent: navigator.userAgent || null,
    metadata: { source: 'reminder_notification_runtime' },
    ...(await describeDelivery(platform, publicConfig)),
  });
}

/** Lets the signed-in user be reminded on this device. */
export async function registerThisDevice(): Promise<void> {
  // The configuration is fetched first: if that fails, nobody is asked for permission and nothing
  // is registered.
  await registerNotificationDevice(detectReminderPlatform(), await NotificationDeviceService.getPublicConfig());
}

/** Stops the signed-in user's notifications on this device until they sign in here again. */
export async function silenceNotificationDevice(): Promise<void> {
  const platform = detectReminderPlatform();
  const device_id = getNotificationDeviceId(platform);
  // `enabled` has to be sent as false, since a device without the field is read as enabled.
  await NotificationDeviceService.registerDevice({ device_id, platform, enabled: false });
}
