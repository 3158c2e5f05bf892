import { useEffect, useState } from 'react';

/**
 * Holds an image of unknown proportions in the frame that it had while loading, until it lies below the viewport,
 * where its own size moves nothing that is being read. Scroll anchoring does not reliably make up for one above.
 */
export function useFixedFrame() {
  const [held, setHeld] = useState<Element | null>(null);
  useEffect(() => {
    if (!held) return;
    const observer = new IntersectionObserver((entries) => {
      const entry = entries.at(-1);
      if (entry && !entry.isIntersecting && entry.boundingClientRect.bottom > innerHeight) setHeld(null);
    });
    observer.observe(held);
    return () => observer.disconnect();
  }, [held]);
  return { isHeld: held !== null, hold: setHeld, release: () => setHeld(null) };
}
