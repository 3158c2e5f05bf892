import { Fragment, type ReactNode, useCallback, useMemo, useRef } from 'react';
import { useIsFirstPaint } from './useIsFirstPaint';
import { useVirtualRows } from './useVirtualRows';

interface VirtualListProps<Item> {
  items: readonly Item[];
  /** About how high an item is; each is measured once it is rendered. */
  itemHeight: number;
  /** Indexes of items that stay mounted wherever they are, such as one being edited. */
  kept?: readonly number[];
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
  className,
  children,
}: VirtualListProps<Item>) {
  const body = useRef<HTMLDivElement>(null);
  const isFirstPaint = useIsFirstPaint();
  const virtual = useVirtualRows({
    body,
    count: items.length,
    keyOf: useCallback((index: number) => items[index]?.id ?? String(index), [items]),
    rowHeight: itemHeight,
    isMeasured: true,
    kept,
    threshold: Math.ceil(WHOLE_HEIGHT / itemHeight),
    overscan: isFirstPaint ? 0 : Math.ceil(OVERSCAN_HEIGHT / itemHeight),
  });
  const rows = virtual?.rows ?? items.map((_, index) => ({ index, gap: 0 }));
  return (
    <div ref={body} className={className} style={{ paddingBottom: virtual?.rest, overflowAnchor: 'none' }}>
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
