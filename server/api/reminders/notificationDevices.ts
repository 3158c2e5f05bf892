/*
 * Registers the devices that remind a user and gives browsers the public key they need to
 * subscribe to web push. A registration is checked first, then stored under the caller's account,
 * one row per user and device id. Firing a reminder later reads the row's subscription, enabled
 * flag and time zone, while `updated_at` decides which devices come first and whose zone
 * `latestTimezone` returns.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { ensurePushKeys } from './pushKeys';

/**
 * Null or no subscription passes too: such a device is stored, but `queuePushes` skips it. Fields
 * beyond these are kept.
 */
const subscriptionSchema = z
  .looseObject({ endpoint: z.url({ protocol: /^https?$/ }), keys: z.object({ p256dh: z.string(), auth: z.string() }) })
  .nullish();

/** The devices on which a user is reminded. */
export function notificationDevices(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  // The first request may create the key pair, so this read can write.
  api.get('/v1/notification-devices/public-config', async (c) =>
    c.json({ webPush: { enabled: true, vapidPublicKey: (await ensurePushKeys(context)).publicKey } }),
  );

  api.post('/v1/notification-devices', async (c) => {
    const body = await readBody(c);
    const deviceId = nonEmptyText(body.device_id);
    if (!deviceId) throw new ApiFailure(400, 'The device has no id.', 'no_device_id');
    const subscription = subscriptionSchema.safeParse(body.push_subscription);
    if (!subscription.success)
      throw new ApiFailure(400, 'This push subscription cannot be used.', 'invalid_subscription');
    const list = (value: unknown) => storedJson(Array.isArray(value) ? value : []);
    // A repeated registration replaces the settings, so omitted fields fall back: a body with only
    // `device_id` sets the zone to UTC and drops the subscription. `nullif` turns a JSON null into
    // an SQL null, which `queuePushes` tests for. `created_at` stays out of the update because
    // `takeDueReminders` compares it with `fetched_at`.
    const [device] = await context.database.asUser(c.get('caller'), (sql) =>
      sql.query(
        `insert into talvo_mindra.notification_devices (device_id, platform, enabled, timezone, app_version, user_agent,
           capabilities, channels, notification_permission, metadata, push_subscription, push_token)
         values ($1, $2, $3, $4, $5, $6, $7::jsonb, $8::jsonb, $9, $10::jsonb, nullif($11::jsonb, 'null'), $12)
         on conflict (user_id, device_id) do update set platform = excluded.platform, enabled = excluded.enabled,
           timezone = excluded.timezone, app_version = excluded.app_version, user_agent = excluded.user_agent,
           capabilities = excluded.capabilities, channels = excluded.channels, metadata = excluded.metadata,
           notification_permission = excluded.notification_permission, push_subscription = excluded.push_subscription,
           push_token = excluded.push_token, updated_at = now()
         returning *`,
        [
          deviceId,
          nonEmptyText(body.platform) ?? 'web',
          body.enabled !== false,
          nonEmptyText(body.timezone) ?? 'UTC',
          nonEmptyText(body.app_version),
          nonEmptyText(body.user_agent),
          list(body.capabilities),
          list(body.channels),
          nonEmptyText(body.notification_permission) ?? 'default',
          storedJson(asRecord(body.metadata)),
          storedJson(subscription.data ?? null),
          nonEmptyText(body.push_token),
        ],
      ),
    );
    return c.json({ device });
  });

  return api;
}
