import { useEffect, useState } from 'react';

const MINUTE_MS = 60_000;

/** Calls every minute, until the returned function is called. */
export function onEachMinute(call: () => void): () => void {
  const timer = setInterval(call, MINUTE_MS);
  return () => clearInterval(timer);
}

/** Draws the component again every minute, so that a text such as "Just now" follows the clock. */
export function useMinutes(): void {
  const [, setMinute] = useState(0);
  useEffect(() => onEachMinute(() => setMinute((minute) => minute + 1)), []);
}
