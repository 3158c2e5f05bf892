import { BackendClient } from '../../core/backend/BackendClient';
import { detectReminderPlatform, getNotificationDeviceId } from '../../core/reminders/deviceRegistration';

const BROWSERS = { Edg: 'Edge', OPR: 'Opera', Firefox: 'Firefox', Chrome: 'Chrome', Safari: 'Safari' };
const SYSTEMS = { Android: 'Android', iPhone: 'iPhone', iPad: 'iPad', Windows: 'Windows', Mac: 'Mac', Linux: 'Linux' };

/** "Firefox on Windows", from what a browser says of itself. Most name others as well, so the first match counts. */
function deviceName(userAgent: string | null): string {
  const nameIn = (names: Record<string, string>) =>
    Object.entries(names).find(([mark]) => userAgent?.includes(mark))?.[1];
  const system = nameIn(SYSTEMS);
  return `${nameIn(BROWSERS) ?? 'a browser'}${system ? ` on ${system}` : ''}`;
}

/** What a new password does not end: the keys of the account, and the other devices that its reminders reach. */
export async function listOpenAccess(): Promise<string[]> {
  const [keys, devices, providers] = await Promise.all([
    BackendClient.from<{ name: string; last_four: string }>('api_keys')
      .select('name, last_four')
      .is('revoked_at', null)
      .order('created_at'),
    BackendClient.from<{ user_agent: string | null }>('notification_devices')
      .select('user_agent')
      .eq('enabled', true)
      .not('push_subscription', 'is', null)
      .neq('device_id', getNotificationDeviceId(detectReminderPlatform()))
      .order('created_at'),
    BackendClient.from<{ provider: string }>('provider_credentials').select('provider'),
  ]);
  for (const { error } of [keys, devices, providers]) if (error) throw error;
  const entries = [
    ...(keys.data ?? []).map(({ name, last_four }) => `The API key “${name}” (••••${last_four})`),
    ...(devices.data ?? []).map(({ user_agent }) => `Reminders in ${deviceName(user_agent)}`),
    ...(providers.data?.length ? ['Your keys for AI providers'] : []),
  ];
  return [...new Set(entries)];
}
