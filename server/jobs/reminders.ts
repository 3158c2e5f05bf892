/*
 * Holds the two jobs between a due reminder and the message on a device. `fireReminders` goes
 * through the accounts in rounds and then books its own next run for the earliest reminder still
 * ahead. `pushReminder` sends one notice to one device through `push`, whose outcome decides what
 * follows: true keeps the subscription, false clears it, and an error leaves it in place for
 * another try.
 */
import { generateRequestDetails, type PushSubscription, type RequestDetails } from 'web-push';
import {
  FIRE_REMINDERS_JOB,
  fireDueReminders,
  PUSH_REMINDER_JOB,
  type ReminderOwner,
} from '../api/reminders/dueReminders';
import { ensurePushKeys } from '../api/reminders/pushKeys';
import type { ServerContext } from '../context';
import { InnerAddressError, postToPublicUrl } from '../http/publicRequest';
import { type Job, wakeJob } from './job';

const PUSH_TIMEOUT_MS = 15_000;
const PUSH_LIFETIME_SECONDS = 24 * 60 * 60;
/** What push services answer for a subscription that has ended. */
const DEAD_STATUSES = [404, 410];
/** The subscription was made with another key. It works again when the server has its earlier secret back. */
const WRONG_KEY_STATUS = 403;

/** Fires reminders on time, also while no window is open. */
export const fireReminders: Job = {
  name: FIRE_REMINDERS_JOB,
  everyMs: 60_000,
  async run({ database, now, log }, { signal }) {
    const failures: unknown[] = [];
    // Kept outside the loop because the search for the next run starts where the last round
    // stopped looking.
    let until: Date;
    let lookedAt = '-infinity';
    let waiting: string[] = [];
    // Whoever has many comes again behind all the others, also behind those whose time has come meanwhile.
    do {
      until = now();
      const params = [until.toISOString(), lookedAt, waiting];
      // An account is in a round if something fell due since the last look or it still has work
      // waiting. With looks at 00:00:01 and 00:00:03, a reminder for 00:00:02 joins the second.
      // Reminders that stay scheduled do not bring their account back by themselves, so the loop
      // can end.
      const due = await database.asService((sql) =>
        sql.query<{ user_id: string }>(
          `select user_id from talvo_mindra.reminders where status = 'scheduled' and remind_at <= $1
           group by user_id having max(remind_at) > $2 or user_id = any($3::uuid[]) order by min(remind_at)`,
          params,
        ),
      );
      [lookedAt, waiting] = [until.toISOString(), []];
      for (const { user_id: userId } of due) {
        // Stands outside the `try`, so that an abort ends the run instead of being gathered as one
        // account's failure.
        signal.throwIfAborted();
        try {
          const owner: ReminderOwner = { userId, transact: (work) => database.asService(work) };
          if (await fireDueReminders(owner, until, now(), log)) waiting.push(userId);
        } catch (error) {
          // The account is not put in `waiting`, so the rounds go on without it until the whole
          // run is tried again.
          failures.push(error);
        }
      }
    } while (waiting.length > 0);
    // Comes before the throw below, so the next reminder is booked even when some accounts failed.
    // One that fell due after the last look is found too, and its time has then already passed.
    await database.asService(async (sql) => {
      const [next] = await sql.query<{ at: string | null }>(
        `select min(remind_at) as at from talvo_mindra.reminders where status = 'scheduled' and remind_at > $1`,
        [until.toISOString()],
      );
      if (next?.at) await wakeJob(sql, FIRE_REMINDERS_JOB, new Date(next.at));
    });
    if (failures.length > 0) throw new AggregateError(failures, 'The reminders of some accounts could not be fired.');
  },
};

/** Sends one message; false when the subscription is of no use any more. Throws when another try may help. */
async function push(context: ServerContext, subscription: PushSubscription, message: string, signal: AbortSignal) {
  const { PUSH_CONTACT, SITE_URL, PUSH_TRUSTED_HOSTS = '' } = context.settings;
  const subject = PUSH_CONTACT || (SITE_URL?.startsWith('https:') ? SITE_URL : 'mailto:push@example.com');
  // Outside the `try` below: a failure to get the keys must lead to another try, not cost the
  // device its subscription.
  const vapidDetails = { subject, ...(await ensurePushKeys(context)) };
  let request: RequestDetails;
  try {
    request = generateRequestDetails(subscription, message, {
      vapidDetails,
      TTL: PUSH_LIFETIME_SECONDS,
      urgency: 'high',
    });
  } catch {
    // Its address or keys are unusable, and stay so.
    return false;
  }
  const { endpoint, headers, body } = request;
  try {
    const status = await postToPublicUrl(endpoint, {
      headers,
      body,
      trustedHosts: PUSH_TRUSTED_HOSTS.split(',').map((host) => host.trim()),
      signal: AbortSignal.any([signal, AbortSignal.timeout(PUSH_TIMEOUT_MS)]),
    });
    if (DEAD_STATUSES.includes(status)) return false;
    // A 403 falls through to true: the subscription is kept and this message is not tried again.
    if (status >= 300 && status !== WRONG_KEY_STATUS) throw new Error(`The push service answered ${status}.`);
    return true;
  } catch (error) {
    if (error instanceof InnerAddressError) return false;
    throw error;
  }
}

export const pushReminder: Job = {
  name: PUSH_REMINDER_JOB,
  concurrency: 4,
  async run(context, { payload: { deviceId, notice }, signal }) {
    // Read when the run starts rather than carried in the payload, so a device switched off since
    // then gets nothing.
    const [device] = await context.database.asService((sql) =>
      sql.query<{ subscription: PushSubscription }>(
        `select push_subscription as subscription from talvo_mindra.notification_devices
         where id = $1 and enabled and push_subscription is not null`,
        [deviceId],
      ),
    );
    if (!device || (await push(context, device.subscription, JSON.stringify(notice), signal))) return;
    // Clears the subscription only if it is still the one that was tried. A device that has
    // subscribed anew in the meantime keeps its new one.
    await context.database.asService((sql) =>
      sql.query(
        `update talvo_mindra.notification_devices
         set push_subscription = null, capabilities = capabilities - 'browser_push', channels = channels - 'browser'
         where id = $1 and push_subscription = $2::jsonb`,
        [deviceId, JSON.stringify(device.subscription)],
      ),
    );
  },
};
