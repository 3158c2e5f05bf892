// Shows reminders that arrive by web push, also while no window is open. Served as it stands, so it imports nothing.
const LOGO = '/logo512.png';
const HOME = '/dashboard';

function readPayload(data) {
  if (!data) return {};
  try {
    return data.json() ?? {};
  } catch {
    return { body: data.text() };
  }
}

const listWindows = () => self.clients.matchAll({ type: 'window', includeUncontrolled: true });

async function showReminder(payload) {
  const title = payload.title || 'TalvoMindra reminder';
  const body = payload.body || 'A reminder is due now.';
  const reminderId = payload.reminderId || payload.reminder_id || null;
  const deepLink = payload.deepLink || payload.url || HOME;
  await self.registration.showNotification(title, {
    body,
    icon: payload.icon || LOGO,
    badge: payload.badge || LOGO,
    tag: reminderId ?? undefined,
    data: { deepLink, reminderId },
  });
  // With `remindAt`, a window recognizes the occurrence that its own poll has already shown.
  const toast = { type: 'TALVOMINDRA_REMINDER_TOAST', title, body, reminderId, deepLink, remindAt: payload.remindAt };
  for (const client of await listWindows()) client.postMessage(toast);
}

async function openReminder(deepLink) {
  const { origin } = self.location;
  const client = (await listWindows()).find((one) => new URL(one.url).origin === origin && 'focus' in one);
  if (!client) return self.clients.openWindow(new URL(deepLink, origin).href);
  await client.focus();
  client.postMessage({ type: 'TALVOMINDRA_REMINDER_OPEN', deepLink });
}

self.addEventListener('push', (event) => event.waitUntil(showReminder(readPayload(event.data))));

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(openReminder(event.notification.data?.deepLink || HOME));
});
