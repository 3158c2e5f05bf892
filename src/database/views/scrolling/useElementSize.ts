import { useCallback, useState } from 'react';

function useElementLength(side: 'clientWidth' | 'clientHeight') {
  const [length, setLength] = useState(0);
  const ref = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return;
      setLength(element[side]);
      const observer = new ResizeObserver(() => setLength(element[side]));
      observer.observe(element);
      return () => observer.disconnect();
    },
    [side],
  );
  return [ref, length] as const;
}

/** The inner width of the element that gets the returned ref; 0 until it is mounted. */
export const useElementWidth = () => useElementLength('clientWidth');

export const useElementHeight = () => useElementLength('clientHeight');
