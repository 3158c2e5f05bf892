import { type RefObject, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { useIsPrinting } from '../../../kit/useIsPrinting';
import { useDatabaseSession } from '../../session/session';
import { type DrawnColumn, MAX_WHOLE_COLUMNS, pickDrawnColumns } from './drawnColumns';

/** In pixels: the drawn columns reach at least this far beyond both edges, and follow the scrolling in such steps. */
const STEP = 400;

const rangeAround = (scrollLeft: number, width: number) => ({
  left: (Math.floor(scrollLeft / STEP) - 1) * STEP,
  right: (Math.ceil((scrollLeft + width) / STEP) + 1) * STEP,
});

/** The columns that the rows draw: of very many, those near the screen. Wrapped rows need all, for their height. */
export function useDrawnColumns(
  frame: RefObject<HTMLElement | null>,
  ids: readonly string[],
  widths: readonly number[],
  isWrapped: boolean,
): readonly DrawnColumn[] {
  const { edit } = useDatabaseSession();
  const isPrinting = useIsPrinting();
  const isOn = ids.length > MAX_WHOLE_COLUMNS && !isWrapped && !isPrinting;
  const [range, setRange] = useState(() => rangeAround(0, window.innerWidth));

  useEffect(() => {
    const element = frame.current;
    if (!isOn || !element) return;
    const follow = () => {
      const next = rangeAround(element.scrollLeft, element.clientWidth);
      setRange((before) => (before.left === next.left && before.right === next.right ? before : next));
    };
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    element.addEventListener('scroll', follow, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', follow);
    };
  }, [frame, isOn]);

  return useStore(
    edit,
    useShallow(({ cell }) => (isOn ? pickDrawnColumns(ids, widths, range, cell?.propertyId) : ids)),
  );
}
