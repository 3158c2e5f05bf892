import { ArrowLeft, ArrowRight } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, memo, type RefObject } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { getRowDescriptionText, getRowOptionColor } from '../../engine/layouts/cards';
import { type Day, formatDay } from '../../engine/layouts/days';
import { getPropertyValue } from '../../engine/values/values';
import cards from '../shared/cards.module.css';
import type { DragStore } from '../shared/DragArea';
import { PropertyLines } from '../shared/PropertyLines';
import { RowCard } from '../shared/RowCard';
import { RowTitle } from '../shared/RowTitle';
import { titleOf } from '../shared/rowText';
import styles from './timeline.module.css';
import {
  BAR_DRAG_MODES,
  type Bar,
  type BarDrag,
  type DaySpan,
  draggedSpan,
  type TimelineSettings,
} from './timelineModel';

const VALUE_LIMIT = 36;
const MIN_BAR_WIDTH = 10;
const MAX_LABEL_WIDTH = 280;
const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

export function parseBarDragId(dragId: string): Omit<BarDrag, 'days'> {
  const mode = BAR_DRAG_MODES.find((candidate) => dragId.startsWith(`${candidate}:`)) ?? 'move';
  return { mode, rowId: dragId.slice(mode.length + 1) };
}

interface TimelineRowProps {
  bar: Bar;
  settings: TimelineSettings;
  firstDay: Day;
  dayWidth: number;
  isCritical: boolean;
  /** The side on which the bar is out of sight. */
  hiddenSide: 'left' | 'right' | null;
  drag: DragStore<BarDrag>;
  handlers: RefObject<{ store(change: BarDrag): void; reveal(day: Day): void }>;
}

/** A row's title and values, and its bar beside them. */
export const TimelineRow = memo(function TimelineRow(props: TimelineRowProps) {
  const { bar, settings, firstDay, dayWidth, isCritical, hiddenSide, drag, handlers } = props;
  const { row } = bar;
  const change = useStore(drag, ({ target }) => (target?.rowId === row.id ? target : null));
  const span = change ? draggedSpan(bar, change) : bar;
  const title = titleOf(row, settings.title);
  const description = getRowDescriptionText(row);
  const dates = `${formatDay(span.start, 'numeric')} - ${formatDay(span.end, 'numeric')}`;
  const place = ({ start, end }: DaySpan): CSSProperties => ({
    left: `calc(var(--side-width) + ${(start - firstDay) * dayWidth}px)`,
    width: Math.max(MIN_BAR_WIDTH, (end - start + 1) * dayWidth),
  });
  const look: CSSProperties & { '--bar-color'?: string } = {
    ...place(span),
    '--bar-color': getRowOptionColor(row, settings.color) ?? undefined,
  };

  const label = change ? `${formatDay(span.start, 'short')} - ${formatDay(span.end, 'short')}` : title;
  const fitsLabel = (span.end - span.start + 1) * dayWidth >= Math.min(MAX_LABEL_WIDTH, label.length * 6.5 + 28);

  const moveByKey = (event: KeyboardEvent) => {
    const days = event.shiftKey && settings.canMove ? STEPS[event.key] : undefined;
    if (!days) return;
    event.preventDefault();
    handlers.current.store({ rowId: row.id, mode: event.altKey ? 'resize-end' : 'move', days });
  };

  return (
    <>
      <RowCard row={row} label={`Open ${title}`} className={styles.side}>
        <div className={styles.heading}>
          <RowTitle row={row} property={settings.title} className={styles.title} />
          <span className={styles.dates}>{dates}</span>
        </div>
        {description && <p className={cards.description}>{description}</p>}
        <PropertyLines
          isInline
          row={row}
          properties={settings.previews}
          limit={VALUE_LIMIT}
          className={styles.previews}
        />
      </RowCard>
      {bar.baseline && (
        <span className={styles.baseline} role="img" aria-label={`Baseline for ${title}`} style={place(bar.baseline)} />
      )}
      <RowCard
        row={row}
        label={`Open timeline bar for ${title}`}
        className={cx(styles.bar, isCritical && 'is-critical', change && styles.moving)}
        style={look}
        title={settings.canMove ? 'Drag to move. Drag either edge to resize.' : undefined}
        aria-keyshortcuts="Shift+ArrowLeft Shift+ArrowRight Alt+Shift+ArrowLeft Alt+Shift+ArrowRight"
        data-drag-id={settings.canMove ? `move:${row.id}` : undefined}
        onKeyDownCapture={moveByKey}
      >
        <span className={cx(styles.barLabel, !fitsLabel && styles.labelOutside)}>
          {Boolean(getPropertyValue(row, settings.milestone)) && (
            <span className={styles.milestone} role="img" aria-label="Milestone" />
          )}
          <span>{label}</span>
        </span>
        {settings.canMove && <span className={styles.startHandle} data-drag-id={`resize-start:${row.id}`} />}
        {settings.canMove && <span className={styles.endHandle} data-drag-id={`resize-end:${row.id}`} />}
      </RowCard>
      {hiddenSide && !change && (
        <button
          type="button"
          className={cx(styles.reveal, hiddenSide === 'right' && styles.revealRight)}
          title={dates}
          aria-label={`Scroll to the bar of ${title}`}
          onClick={() => handlers.current.reveal(bar.start)}
        >
          {hiddenSide === 'left' ? <ArrowLeft size={12} aria-hidden /> : <ArrowRight size={12} aria-hidden />}
        </button>
      )}
    </>
  );
});
