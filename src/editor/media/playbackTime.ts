const isLength = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0;

/** Recordings made in a browser often report no duration; then the one stored at recording time counts. */
export function effectiveDuration(time: number, reported: number, stored: unknown): number {
  if (isLength(reported) && reported >= time) return reported;
  return Math.max(time, isLength(stored) ? stored : 0);
}

export function formatPlaybackTime(seconds: number): string {
  const whole = isLength(seconds) ? Math.floor(seconds) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
