/*
 * Brings due reminders to the user from a timed poll of the server, from messages of the service
 * worker and, on phones, from push and local notification events. The sources share one stored
 * record of shown occurrences: the poll and the worker skip what is in it, and the phone's events
 * add to it. The poll and the worker's toasts also need this window to be the one that currently
 * shows reminders. Starting returns a single function that stops all the sources.
 */
import { desktopShell } from '../../platform/desktop';
import { mobileShell, type NotificationData } from '../../platform/mobile';
import { stopWhenReady } from '../../platform/subscriptions';
import type { StopListening } from '../../platform/types';
import { errorMessage } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { asRecord, firstText } from '../../shared/json';
import { logger } from '../../shared/logger';
import {
  DEFAULT_REMINDER_BODY,
  DEFAULT_REMINDER_TITLE,
  type ReminderNotice,
  toReminderNotice,
} from '../../shared/reminderNotice';
import { singleFlight } from '../../shared/singleFlight';
import { navigateHistory } from '../app/historyNavigation';
import { config } from '../config';
import type { NoticeAction, TextNotice } from '../notices/NotificationProvider';
import {
  detectReminderPlatform,
  getNotificationDeviceId,
  type ReminderPlatform,
  registerNotificationDevice,
} from './deviceRegistration';
import { NotificationDeviceService } from './NotificationDeviceService';
import { RecentReminderNotices } from './recentReminderNotices';
import { dismissReminder, listDueReminders, type TaskReminder } from './reminderApi';
import { isReminderWindow } from './reminderWindow';

const FIRST_POLL_MS = 1500;
const NOTICE_MS = 10_000;
/** As many notices as a small screen shows, and a person reads, at once. */
const NOTICES_AT_ONCE = 3;

type Notify = (notice: TextNotice) => void;

/**
 * Made anew at each page load. A reloaded window without the focus therefore has to wait until the
 * claim under its old id has run out.
 */
const windowId = generateUuid();
/** One missed poll, with a little room for late timers, means that the other window is closed or hidden. */
const PATIENCE_MS = 1.1 * config.reminderPollIntervalMs;
/**
 * Asking is also claiming: a true answer renews this window's hold on the reminders, so call it
 * only when the window could really show something.
 */
const showsReminders = () => isReminderWindow(windowId, document.hasFocus(), PATIENCE_MS);

const recent = new RecentReminderNotices();
const warn = (what: string) => (error: unknown) => logger.warn(`[ReminderNotifications] ${what}:`, errorMessage(error));

export function openReminderDeepLink(path: string | null): void {
  if (!path) return;
  window.focus();
  navigateHistory(path);
}

/**
 * Only a path with exactly one segment after /files/editor/ gets a button; a query or hash may
 * follow. "/files/editor/p1?x=2" passes, "/files/editor/p1/x" and a full web address do not.
 */
export function reminderToastAction(path: string | null): NoticeAction | undefined {
  if (!path || !/^\/files\/editor\/[^/?#]+(?:[?#].*)?$/.test(path)) return undefined;
  return { label: 'Open task', onClick: () => openReminderDeepLink(path) };
}

function toToast(title: unknown, body: unknown, deepLink: string | null): TextNotice {
  return {
    type: 'info',
    message: `${firstText(title) ?? DEFAULT_REMINDER_TITLE}: ${firstText(body) ?? DEFAULT_REMINDER_BODY}`,
    action: reminderToastAction(deepLink),
    duration: NOTICE_MS,
  };
}

/**
 * A failure is logged and swallowed, so a poll goes on to its next reminder.
 */
export async function acknowledgeReminder(reminderId: string): Promise<void> {
  if (reminderId) await dismissReminder(reminderId, 'series').catch(warn('Failed to acknowledge reminder'));
}

/** A system notification of the desktop shell; returns whether one was sent. */
export async function showLocalReminder({ title, body }: ReminderNotice): Promise<boolean> {
  // Loading the shell, asking for permission and sending can each fail. All of that ends as false,
  // so the caller's remaining steps still run.
  try {
    const shell = await desktopShell();
    if (!(await shell.isNotificationPermitted())) return false;
    await shell.sendNotification({ title, body });
    return true;
  } catch (error) {
    warn('System notification failed')(error);
    return false;
  }
}

async function deliver(reminder: TaskReminder, platform: ReminderPlatform, notify: Notify): Promise<void> {
  const notice = toReminderNotice(reminder);
  const { reminderId, remindAt } = notice;
  const isInApp = reminder.channel === 'in_app';
  // On a phone, reminders of other channels arrive by push.
  if (!reminderId || (!isInApp && (platform === 'android' || platform === 'ios'))) return;
  if (!recent.hasRecentlyShown(reminderId, remindAt)) {
    notify(toToast(notice.title, notice.body, notice.deepLink));
    // Marked before the system notification is awaited, so another window that checks in the
    // meantime already finds the occurrence.
    recent.markShown(reminderId, remindAt);
    // In-app reminders get a system notification only while the window is hidden, when the toast
    // alone would go unseen. Other channels get one in either case.
    if (platform === 'desktop' && (!isInApp || document.hidden)) await showLocalReminder(notice);
  }
  // Stands outside the check above, so a reminder that was shown but could not be acknowledged is
  // tried again when a later poll returns it.
  if (isInApp && reminder.metadata.automation_run_id) await acknowledgeReminder(reminderId);
}

/** A notice in a hidden window would be gone, and count as shown, before anybody has seen it. */
async function canReachUser(platform: ReminderPlatform): Promise<boolean> {
  return !document.hidden || (platform === 'desktop' && (await desktopShell()).isNotificationPermitted());
}

function pollDueReminders(platform: ReminderPlatform, notify: Notify): StopListening {
  // Stopping does not cancel a request under way; this flag keeps its reminders from being shown
  // afterwards.
  let isStopped = false;
  const poll = singleFlight(async () => {
    // The order matters: showsReminders() claims the role, and a hidden window that cannot notify
    // anybody must not take it from a visible one.
    if (!(await canReachUser(platform)) || !showsReminders()) return;
    const due = await listDueReminders(new Date().toISOString(), false, getNotificationDeviceId(platform));
    // With five due, the first two stay 20 seconds (5/3 and 4/3 both round up to 2) and the last
    // three stay 10.
    for (const [index, reminder] of due.entries()) {
      // Later notices push this one out of sight, so it stays until they have gone.
      const duration = NOTICE_MS * Math.ceil((due.length - index) / NOTICES_AT_ONCE);
      if (!isStopped) await deliver(reminder, platform, (notice) => notify({ ...notice, duration }));
    }
  });
  const run = () => void poll().catch(warn('Due reminder poll failed'));
  const first = setTimeout(run, FIRST_POLL_MS);
  const later = setInterval(run, config.reminderPollIntervalMs);
  // Coming back to the window polls at once instead of waiting for the next interval.
  document.addEventListener('visibilitychange', run);
  window.addEventListener('focus', run);
  return () => {
    isStopped = true;
    clearTimeout(first);
    clearInterval(later);
    document.removeEventListener('visibilitychange', run);
    window.removeEventListener('focus', run);
  };
}

function listenToWorker(notify: Notify): StopListening {
  const receive = (event: MessageEvent) => {
    const message = asRecord(event.data);
    const deepLink = firstText(message.deepLink);
    // An open message is followed even in a hidden window; the conditions on the next line concern
    // toasts only.
    if (message.type === 'TALVOMINDRA_REMINDER_OPEN') openReminderDeepLink(deepLink);
    if (message.type !== 'TALVOMINDRA_REMINDER_TOAST' || document.hidden || !showsReminders()) return;
    const [reminderId, remindAt] = [firstText(message.reminderId), firstText(message.remindAt)];
    if (reminderId && recent.hasRecentlyShown(reminderId, remindAt)) return;
    // A toast without an id could not be recognised later, so it is shown but not recorded.
    if (reminderId) recent.markShown(reminderId, remindAt);
    notify(toToast(message.title, message.body, deepLink));
  };
  navigator.serviceWorker?.addEventListener('message', receive);
  return () => navigator.serviceWorker?.removeEventListener('message', receive);
}

async function listenToPhone(notify: Notify): Promise<StopListening> {
  const shell = await mobileShell();
  const linkOf = (data: NotificationData) => firstText(data.deepLink, data.url);
  // Push data may lack a reminder id; the notification's own id then takes its place. Without
  // either, nothing is recorded.
  const markShown = (data: NotificationData, fallbackId?: string) => {
    const reminderId = firstText(data.reminderId, fallbackId);
    if (reminderId) recent.markShown(reminderId, firstText(data.remindAt));
  };
  // A tapped notification has been seen, so it is recorded before the app navigates, and a later
  // poll can skip that occurrence.
  const open = (data: NotificationData) => {
    markShown(data);
    openReminderDeepLink(linkOf(data));
  };
  const stops = await Promise.all([
    shell.onPushTap(({ data }) => open(data)),
    shell.onLocalNotificationTap(open),
    shell.onPushReceived(({ id, title, body, data }) => {
      markShown(data, id);
      notify(toToast(title, body, linkOf(data)));
    }),
  ]);
  return () => {
    for (const stop of stops) stop();
  };
}

/** Registers this device and shows the signed-in user's reminders until the returned function is called. */
export function startReminderDelivery(notify: Notify): StopListening {
  const platform = detectReminderPlatform();
  let isStopped = false;
  // Not awaited, so reminders are shown even while registration is slow or has failed. If delivery
  // stops before the config arrives, the device is not registered.
  NotificationDeviceService.getPublicConfig()
    .then((publicConfig) => (isStopped ? null : registerNotificationDevice(platform, publicConfig)))
    .catch(warn('Device registration failed'));

  const stops = [pollDueReminders(platform, notify), listenToWorker(notify)];
  if (platform === 'android' || platform === 'ios') {
    // The phone's listeners exist only once the shell has loaded, yet the list needs a stop
    // function now.
    stops.push(stopWhenReady(listenToPhone(notify), warn('Push listeners failed')));
  }
  return () => {
    isStopped = true;
    for (const stop of stops) stop();
  };
}
