/*
 * Talks to the server about the devices on which a user can be reminded. Both calls of the service
 * go through one request function, which sets the common path and the message for a failure. What
 * a registration returns is then completed with defaults, so that callers need not check for
 * missing fields.
 */
import { asRecord, firstText, type JsonRecord } from '../../shared/json';
import { type ApiRequestOptions, apiRequest } from '../backend/apiRequest';

export interface NotificationDevice extends JsonRecord {
  user_id: string | null;
  device_id: string | null;
  platform: string;
  enabled: boolean;
  capabilities: string[];
  channels: string[];
  notification_permission: string;
  timezone: string;
}

export interface PublicPushConfig {
  webPush?: { enabled?: boolean; vapidPublicKey?: string };
}

/**
 * The received fields are spread first, so that the checked ones replace them and unknown ones are
 * kept. Only an explicit false disables a device. Empty channels become `in_app`, while empty
 * capabilities stay empty.
 */
export function normalizeNotificationDevice(received: unknown): NotificationDevice {
  const device = asRecord(received);
  return {
    ...device,
    user_id: firstText(device.user_id, device.userId),
    device_id: firstText(device.device_id, device.deviceId),
    platform: firstText(device.platform) ?? 'web',
    enabled: device.enabled !== false,
    capabilities: Array.isArray(device.capabilities) ? device.capabilities : [],
    channels: Array.isArray(device.channels) && device.channels.length > 0 ? device.channels : ['in_app'],
    notification_permission: firstText(device.notification_permission, device.notificationPermission) ?? 'default',
    timezone: firstText(device.timezone) ?? 'UTC',
  };
}

async function notificationDeviceRequest(path: string, options: ApiRequestOptions = {}): Promise<JsonRecord> {
  return asRecord(
    await apiRequest(`/v1/notification-devices${path}`, {
      ...options,
      // Stands after the options, so this message wins over one passed in.
      fallbackMessage: (status) => `Notification device request failed with status ${status}`,
    }),
  );
}

export const NotificationDeviceService = {
  getPublicConfig: (): Promise<PublicPushConfig> => notificationDeviceRequest('/public-config'),

  async registerDevice(device: JsonRecord): Promise<NotificationDevice> {
    return normalizeNotificationDevice((await notificationDeviceRequest('', { method: 'POST', body: device })).device);
  },
};
