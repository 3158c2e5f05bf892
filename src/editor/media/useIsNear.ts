import { useEffect, useState } from 'react';

// The page scrolls inside its frame, where only `scrollMargin` counts; older browsers know only `rootMargin`.
const NEAR = { rootMargin: '800px', scrollMargin: '800px' };

/** True from the moment the element given to the returned ref has come near the viewport. */
export function useIsNear(): [isNear: boolean, ref: (element: Element | null) => void] {
  const [element, setElement] = useState<Element | null>(null);
  const [isNear, setNear] = useState(false);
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
