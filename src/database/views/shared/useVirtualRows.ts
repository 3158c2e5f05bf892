import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type RefObject, useLayoutEffect, useState } from 'react';
import { useIsPrinting } from '../../../kit/useIsPrinting';

/** Up to this many entries all are drawn: the browser's own search finds them, and nothing has to be measured. */
export const VIRTUAL_FROM = 150;

/** Rows drawn beyond both edges of the window, so that a fast wheel finds them there. */
const OVERSCAN = 16;

function scrollParentOf(element: Element): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const { overflowY } = getComputedStyle(parent);
    // The table's own frame scrolls sideways only.
    if ((overflowY === 'auto' || overflowY === 'scroll') && parent.dataset.tableFrame === undefined) return parent;
  }
  return document.documentElement;
}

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
  threshold?: number;
  overscan?: number;
}): VirtualRows | null {
  const isOn = count > threshold;
  const isPrinting = useIsPrinting();
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [margin, setMargin] = useState(0);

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
      const added = kept.filter((index) => index >= 0 && index < range.count && !shown.includes(index));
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
