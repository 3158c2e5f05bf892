import { formatDateTimeForDisplay } from '../database/engine/values/format';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago a comment was written; after a week, when it was. */
export function formatCommentTime(createdAt: string, now = Date.now()): string {
  const age = now - Date.parse(createdAt);
  if (age < MINUTE) return 'Just now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m ago`;
  if (age < DAY) return `${Math.floor(age / HOUR)}h ago`;
  return age < 7 * DAY ? `${Math.floor(age / DAY)}d ago` : formatDateTimeForDisplay(createdAt);
}
