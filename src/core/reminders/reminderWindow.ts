import { asRecord } from '../../shared/json';
import { localStore } from '../safeStorage';

const WINDOW_KEY = 'talvomindra.reminders.window';

/**
 * Whether a window is the one that shows this browser's reminders: each shows once, so it should be where the user is
 * looking. It is the window that had the focus last, until it has not asked for as long as `patience`.
 */
export function isReminderWindow(windowId: string, hasFocus: boolean, patience: number, now = Date.now()): boolean {
  const last = asRecord(localStore.getJson(WINDOW_KEY));
  const isOther = last.windowId !== windowId && now - Number(last.askedAt) < patience;
  if (isOther && !hasFocus) return false;
  localStore.setJson(WINDOW_KEY, { windowId, askedAt: now });
  return true;
}
