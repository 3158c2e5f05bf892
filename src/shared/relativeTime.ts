const MINUTE_MS = 60_000;

/** How long ago something was, in one short word; null when the time is missing or unreadable. */
export function relativeTime(value: unknown, now = Date.now()): string | null {
  const time = typeof value === 'string' ? Date.parse(value) : Number(value ?? Number.NaN);
  if (!Number.isFinite(time) || time === 0) return null;
  const minutes = Math.floor((now - time) / MINUTE_MS);
  if (minutes < 1) return 'Just now';
  if (minutes < 60) return `${minutes}m ago`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h ago` : `${Math.floor(minutes / 1440)}d ago`;
}
