import { type RefObject, useEffect, useState } from 'react';

/** Widths are fractions of a pixel, so a child that just fits may measure a little less than whole. */
const WHOLE = 0.98;

/** Counts the children that a box cuts off, and marks them `data-clipped`. `contents` changes when the children do. */
export function useClippedCount(box: RefObject<HTMLElement | null>, contents: string): number {
  const [count, setCount] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other children need another observer
  useEffect(() => {
    const root = box.current;
    // Quiet children only show under the pointer.
    const children = [...(root?.querySelectorAll(':scope > :not([data-quiet])') ?? [])];
    if (children.length < 2) return;
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, intersectionRatio } of entries)
          target.toggleAttribute('data-clipped', intersectionRatio < WHOLE);
        setCount(children.filter((child) => child.hasAttribute('data-clipped')).length);
      },
      { root, threshold: WHOLE },
    );
    for (const child of children) observer.observe(child);
    return () => {
      observer.disconnect();
      setCount(0);
    };
  }, [box, contents]);
  return count;
}
