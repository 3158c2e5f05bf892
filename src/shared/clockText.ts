/** Whole minutes and two-digit seconds: 75 gives "1:15", 3600 gives "60:00". */
export function formatRecorderClock(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
