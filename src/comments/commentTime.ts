import { formatDateTimeForDisplay } from '../database/engine/values/format';
import { relativeTime } from '../shared/relativeTime';

const WEEK_MS = 7 * 86_400_000;

/** How long ago a comment was written; after a week, when it was. */
export function formatCommentTime(createdAt: string, now = Date.now()): string {
  const isRecent = now - Date.parse(createdAt) < WEEK_MS;
  return (isRecent && relativeTime(createdAt, now)) || formatDateTimeForDisplay(createdAt);
}
