import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type RefObject, useLayoutEffect, useState } from 'react';
import { useIsPrinting } from '../../../kit/useIsPrinting';
import { scrollParentOf } from './scrollParentOf';
import { useHeldRow } from './useHeldRow';

/** Up to this many entries all are drawn: the browser's own search finds them, and nothing has to be measured. */
export const VIRTUAL_FROM = 150;

/** Rows drawn beyond both edges of the window, so that a fast wheel finds them there. */
const OVERSCAN = 16;

interface VirtualRow {
  index: number;
  /** The height of the entries skipped before it. */
  gap: number;
}

interface VirtualRows {
  rows: VirtualRow[];
  /** The height of the entries after the last rendered one. */
  rest: number;
  measure: ((element: HTMLElement | null) => void) | undefined;
}

/** Which entries of a long list are in the window, and the height of the others; null when all are to be rendered. */
export function useVirtualRows({
  body,
  count,
  keyOf,
  rowHeight,
  isMeasured,
  kept,
  holdsPlace = false,
  threshold = VIRTUAL_FROM,
  overscan = OVERSCAN,
}: {
  body: RefObject<HTMLElement | null>;
  count: number;
  keyOf: (index: number) => string;
  rowHeight: number;
  /** Rows are of different heights. */
  isMeasured: boolean;
  /** Entries that stay in the document wherever they are. */
  kept: readonly number[];
  /** The entries are the view's rows, and those in sight stay there when others above them come or go. */
  holdsPlace?: boolean;
  threshold?: number;
  overscan?: number;
}): VirtualRows | null {
  const isOn = count > threshold;
  const isPrinting = useIsPrinting();
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [margin, setMargin] = useState(0);
  const held = useHeldRow(body, holdsPlace);

  useLayoutEffect(() => {
    const element = body.current;
    if (!isOn || !element) return;
    const found = scrollParentOf(element);
    setScroller(found);
    // What stands above the table may grow and shrink.
    const measureMargin = () => {
      const top = element.getBoundingClientRect().top - found.getBoundingClientRect().top;
      setMargin(Math.round(top + found.scrollTop));
    };
    measureMargin();
    const observer = new ResizeObserver(measureMargin);
    for (const child of found.children) observer.observe(child);
    return () => observer.disconnect();
  }, [body, isOn]);

  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count: isOn ? count : 0,
    enabled: isOn,
    getScrollElement: () => scroller,
    estimateSize: () => rowHeight,
    getItemKey: keyOf,
    overscan,
    scrollMargin: margin,
    initialRect: { width: 0, height: 800 },
    rangeExtractor: (range) => {
      const shown = defaultRangeExtractor(range);
      const heldId = held.current?.id;
      const heldIndex = heldId ? Array.from({ length: range.count }, (_, index) => keyOf(index)).indexOf(heldId) : -1;
      const wanted = new Set([...kept, heldIndex]);
      const added = [...wanted].filter((index) => index >= 0 && index < range.count && !shown.includes(index));
      return added.length > 0 ? [...shown, ...added].sort((one, other) => one - other) : shown;
    },
  });
  useLayoutEffect(() => {
    // A new row height invalidates the measurements.
    if (rowHeight > 0) virtualizer.measure();
  }, [virtualizer, rowHeight]);

  if (!isOn || isPrinting) return null;
  let end = margin;
  const rows = virtualizer.getVirtualItems().map((item): VirtualRow => {
    const gap = item.start - end;
    end = item.end;
    return { index: item.index, gap };
  });
  return {
    rows,
    rest: virtualizer.getTotalSize() + margin - end,
    measure: isMeasured ? virtualizer.measureElement : undefined,
  };
}
