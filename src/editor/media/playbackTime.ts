const isLength = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0;

/** Browsers often know no length of a recording, or only that of its first part. Then the stored one counts. */
export const effectiveDuration = (time: number, ...lengths: [reported: number, stored: unknown]): number =>
  Math.max(time, ...lengths.filter(isLength));

export function formatPlaybackTime(seconds: number): string {
  const whole = isLength(seconds) ? Math.floor(seconds) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
