import { useEffect, useState } from 'react';
import { useIsPrinting } from '../../kit/useIsPrinting';

// The page scrolls inside its frame, where only `scrollMargin` counts; older browsers know only `rootMargin`.
const NEAR = { rootMargin: '800px', scrollMargin: '800px' };

/** True from the moment the element given to the returned ref has come near the viewport, or is printed. */
export function useIsNear(): [isNear: boolean, ref: (element: Element | null) => void] {
  const [element, setElement] = useState<Element | null>(null);
  const [isNear, setNear] = useState(false);
  if (useIsPrinting() && !isNear) setNear(true);
  useEffect(() => {
    if (isNear || !element) return;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some((entry) => entry.isIntersecting)) setNear(true);
    }, NEAR);
    observer.observe(element);
    return () => observer.disconnect();
  }, [isNear, element]);
  return [isNear, setElement];
}
