import { useEffect, useState } from 'react';

const MINUTE_MS = 60_000;

/** Draws the component again every minute, so that a text such as "Just now" follows the clock. */
export function useMinutes(): void {
  const [, setMinute] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setMinute((minute) => minute + 1), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
}
