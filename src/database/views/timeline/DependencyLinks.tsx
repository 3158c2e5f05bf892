import { useMemo } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DaySpan } from '../../engine/layouts/days';
import type { DependencyEdge } from '../../engine/layouts/timeline';
import type { DragStore } from '../dragging/DragArea';
import styles from './timeline.module.css';
import { type Bar, type BarDrag, draggedSpan, type TimelineLine } from './timelineModel';

/** How far a link runs straight before it turns. */
const STUB = 8;
/** From the middle of a bar to the lane in which a link doubles back. */
const LANE = 17;

/** An arrow from the end of one bar to the start of another. */
function linkPath(x1: number, y1: number, x2: number, y2: number): string {
  const head = `m-4,-3.5 l4,3.5 l-4,3.5`;
  if (x2 - x1 >= 2 * STUB) return `M${x1},${y1} H${x1 + STUB} V${y2} H${x2} ${head}`;
  const lane = y2 - Math.sign(y2 - y1) * LANE;
  return `M${x1},${y1} H${x1 + STUB} V${lane} H${x2 - STUB - 2} V${y2} H${x2} ${head}`;
}

interface DependencyLinksProps {
  edges: readonly DependencyEdge[];
  lines: readonly TimelineLine[];
  /** Only the links of rendered lines are drawn. */
  shownIndexes: readonly number[];
  criticalIds: ReadonlySet<string>;
  /** Where a bar begins and ends, in pixels. */
  edgesOf: (span: DaySpan) => { left: number; right: number };
  drag: DragStore<BarDrag>;
}

export function DependencyLinks({ edges, lines, shownIndexes, criticalIds, edgesOf, drag }: DependencyLinksProps) {
  const change = useStore(drag, ({ target }) => target);
  const spanOf = (bar: Bar) => (change?.rowId === bar.row.id ? draggedSpan(bar, change) : bar);
  const places = useMemo(() => {
    const found = new Map<string, { bar: Bar; y: number }>();
    let top = 0;
    for (const line of edges.length > 0 ? lines : []) {
      if (line.kind === 'bar') found.set(line.id, { bar: line.bar, y: top + line.height / 2 });
      top += line.height;
    }
    return found;
  }, [edges, lines]);
  const shownIds = new Set(shownIndexes.map((index) => lines[index]?.id));
  const shown = edges.filter(({ fromRowId, toRowId }) => shownIds.has(fromRowId) || shownIds.has(toRowId));
  return (
    // biome-ignore lint/a11y/noSvgWithoutTitle: each link has its own
    <svg className={styles.links}>
      {shown.map(({ fromRowId, toRowId, label }) => {
        const [from, to] = [places.get(fromRowId), places.get(toRowId)];
        if (!from || !to) return null;
        const isCritical = criticalIds.has(fromRowId) && criticalIds.has(toRowId);
        const [fromSpan, toSpan] = [spanOf(from.bar), spanOf(to.bar)];
        const [startX, endX] = [edgesOf(fromSpan).right, edgesOf(toSpan).left];
        return (
          // biome-ignore lint/a11y/noInteractiveElementToNoninteractiveRole: a path is not interactive
          <path
            key={`${fromRowId} ${toRowId}`}
            role="img"
            aria-label={label}
            className={cx(fromSpan.end > toSpan.start && 'is-reversed', isCritical && 'is-critical')}
            d={linkPath(startX, from.y, endX - 1, to.y)}
          >
            <title>{label}</title>
          </path>
        );
      })}
    </svg>
  );
}
