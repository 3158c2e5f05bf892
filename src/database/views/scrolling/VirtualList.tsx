import { Fragment, type ReactNode, useCallback, useMemo, useRef } from 'react';
import { firstPaintCount, useIsFirstPaint } from './useIsFirstPaint';
import { useVirtualRows } from './useVirtualRows';

interface VirtualListProps<Item> {
  items: readonly Item[];
  /** About how high an item is; each is measured once it is rendered. */
  itemHeight: number;
  /** Indexes of items that stay mounted wherever they are, such as one being edited. */
  kept?: readonly number[];
  /** The items are the view's rows, and those in sight stay there when others above them come or go. */
  holdsPlace?: boolean;
  className?: string;
  children: (item: Item, index: number) => ReactNode;
}

const NONE: readonly number[] = [];
/** Pixels rendered beyond both edges of the visible part. */
const OVERSCAN_HEIGHT = 300;
/** A list up to this high is rendered whole. */
const WHOLE_HEIGHT = 2000;

/** A list that renders only the items near the visible part of whatever scrolls it. */
export function VirtualList<Item extends { id: string }>({
  items,
  itemHeight,
  kept = NONE,
  holdsPlace,
  className,
  children,
}: VirtualListProps<Item>) {
  const body = useRef<HTMLDivElement>(null);
  // The first paint shows the top of the list unmeasured: measuring would lay the page out once for each list.
  const isFirstPaint = useIsFirstPaint() && kept.length === 0;
  const virtual = useVirtualRows({
    body,
    count: isFirstPaint ? 0 : items.length,
    keyOf: useCallback((index: number) => items[index]?.id ?? String(index), [items]),
    rowHeight: itemHeight,
    isMeasured: true,
    kept,
    holdsPlace,
    threshold: Math.ceil(WHOLE_HEIGHT / itemHeight),
    overscan: Math.ceil(OVERSCAN_HEIGHT / itemHeight),
  });
  const count = isFirstPaint ? Math.min(items.length, firstPaintCount(itemHeight)) : items.length;
  const rows = virtual?.rows ?? Array.from({ length: count }, (_, index) => ({ index, gap: 0 }));
  const rest = virtual?.rest ?? (items.length - count) * itemHeight;
  return (
    <div ref={body} className={className} style={{ paddingBottom: rest, overflowAnchor: 'none' }}>
      {rows.map(({ index, gap }) => {
        const item = items[index];
        return (
          item && (
            <Fragment key={item.id}>
              {gap > 0 && <div style={{ height: gap }} />}
              <div ref={virtual?.measure} data-index={index} style={{ display: 'flow-root' }}>
                {children(item, index)}
              </div>
            </Fragment>
          )
        );
      })}
    </div>
  );
}

/** The indexes of the given items, for `kept`. */
export function useIndexesOf(items: ReadonlyArray<{ id: string }>, ...ids: Array<string | null | undefined>) {
  const key = [...new Set(ids)].filter(Boolean).join('\n');
  return useMemo(
    () => (key ? key.split('\n').map((id) => items.findIndex((item) => item.id === id)) : NONE),
    [items, key],
  );
}
