/*
 * Draws one row of the timeline: a card with title, dates and values, and a bar on the track that
 * can be moved or resized. The bar's span comes from the row, or from the drag store while this
 * row is dragged, and from it follow the dates, the place and the label. Pointer drags are told
 * apart by the drag ids on the bar and its handles, which parseBarDragId reads back. Arrow keys
 * skip the drag store and call the chart's save function directly.
 */
import { type CSSProperties, type KeyboardEvent, type MouseEvent, memo, type RefObject, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { VALUE_WAY } from '../../../kit/hand/dragSensors';
import { getRowDescriptionText, getRowOptionColor } from '../../engine/layouts/cards';
import { formatDay } from '../../engine/layouts/days';
import { getPropertyValue } from '../../engine/values/values';
import cards from '../cards/cards.module.css';
import { PropertyLines } from '../cards/PropertyLines';
import { RowCard } from '../cards/RowCard';
import { RowTitle } from '../cards/RowTitle';
import { titleOf } from '../cards/rowText';
import type { DragStore } from '../dragging/DragArea';
import styles from './timeline.module.css';
import { MIN_BAR_WIDTHS, placeSpan, type TimelineRange } from './timelineAxis';
import { BAR_DRAG_MODES, type Bar, type BarDrag, draggedSpan, type TimelineSettings } from './timelineModel';

const VALUE_LIMIT = 36;
/**
 * In pixels. Limits the estimated label width, which a text of 39 characters or more would exceed.
 */
const MAX_LABEL_WIDTH = 280;
const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

/**
 * Takes apart the ids set below: "resize-end:ab" gives the mode resize-end and the row id "ab". An
 * id has to start with a mode and a colon, as the cut is made by the length of the mode plus one.
 */
export function parseBarDragId(dragId: string): Omit<BarDrag, 'days'> {
  const mode = BAR_DRAG_MODES.find((candidate) => dragId.startsWith(`${candidate}:`)) ?? 'move';
  return { mode, rowId: dragId.slice(mode.length + 1) };
}

interface TimelineRowProps {
  bar: Bar;
  settings: TimelineSettings;
  range: TimelineRange;
  /** In pixels. */
  trackWidth: number;
  isCritical: boolean;
  drag: DragStore<BarDrag>;
  /**
   * A ref, as a function made anew in each render of the chart would defeat the memo.
   */
  save: RefObject<(change: BarDrag) => void>;
}

const inPercent = ({ left, width }: { left: number; width: number }) => ({ left: `${left}%`, width: `${width}%` });

/** A row's title and values, and its bar beside them. */
export const TimelineRow = memo(function TimelineRow(props: TimelineRowProps) {
  const { bar, settings, range, trackWidth, isCritical, drag, save } = props;
  const { row } = bar;
  // For the other rows this stays null while the pointer moves, so only the dragged row renders
  // again.
  const change = useStore(drag, ({ target }) => (target?.rowId === row.id ? target : null));
  const span = change ? draggedSpan(bar, change) : bar;
  const title = titleOf(row, settings.title);
  const description = getRowDescriptionText(row);
  const dates = `${formatDay(span.start, 'numeric')} - ${formatDay(span.end, 'numeric')}`;
  // In percent of the track. A bar that starts before the window has a negative left.
  const { left, width } = placeSpan(span, range, MIN_BAR_WIDTHS[settings.scale]);
  const look: CSSProperties & { '--bar-color'?: string } = {
    ...inPercent({ left, width }),
    '--bar-color': getRowOptionColor(row, settings.color) ?? undefined,
  };

  const label = change ? `${formatDay(span.start, 'short')} - ${formatDay(span.end, 'short')}` : title;
  // A bar that begins before the window has its label at the window's edge.
  const hiddenWidth = (Math.min(width, Math.max(0, -left)) * trackWidth) / 100;
  // With left -10, width 30 and a track of 600, 60 pixels are hidden and 120 remain. A label of 14
  // characters is taken as 14 * 6.5 + 28 = 119 and fits; one of 20 needs 158 and goes outside the
  // bar.
  const fitsLabel = (width * trackWidth) / 100 - hiddenWidth >= Math.min(MAX_LABEL_WIDTH, label.length * 6.5 + 28);
  const isInWindow = left <= 100 && left + width >= 0;
  // A label that does not fit goes to the side with more room: before a bar that starts in the
  // right half, otherwise after it. A bar outside the window gets neither class.
  const labelClass = !fitsLabel && isInWindow && (left > 50 ? styles.labelBefore : styles.labelAfter);

  const moveByKey = (event: KeyboardEvent) => {
    // Keys without a step, a missing Shift or a view that cannot be moved give undefined, and the
    // event goes on to the card.
    const days = event.shiftKey && settings.canMove ? STEPS[event.key] : undefined;
    if (!days) return;
    event.preventDefault();
    // Alt moves the end by a day and leaves the start; there is no key for the start.
    save.current({ rowId: row.id, mode: event.altKey ? 'resize-end' : 'move', days });
  };

  /** Where an edge was pressed. */
  const edgeX = useRef<number | null>(null);
  const noteEdge = ({ target, currentTarget, clientX }: MouseEvent) => {
    // In a movable row the nearest drag id above a pressed handle is the handle's own, while a
    // press elsewhere on the bar finds the bar itself.
    const isEdge = target instanceof Element && target.closest('[data-drag-id]') !== currentTarget;
    edgeX.current = isEdge ? clientX : null;
  };
  /** Whoever pulls an edge too little for a day does not ask for the page. */
  const ignoreShortPull = (event: MouseEvent) => {
    // Runs in the capture phase, so stopping here keeps the click from the handlers that would
    // open the page. A press that moved no further than VALUE_WAY still opens it.
    if (edgeX.current !== null && Math.abs(event.clientX - edgeX.current) > VALUE_WAY) event.stopPropagation();
  };

  return (
    <>
      <RowCard row={row} label={`Open ${title}`} className={styles.side}>
        <RowTitle row={row} property={settings.title} />
        <p className={styles.dates}>{dates}</p>
        {description && <p className={cards.description}>{description}</p>}
        <PropertyLines row={row} properties={settings.previews} limit={VALUE_LIMIT} className={styles.previews} />
      </RowCard>
      <div className={styles.track}>
        {bar.baseline && (
          <span
            className={styles.baseline}
            role="img"
            aria-label={`Baseline for ${title}`}
            style={inPercent(placeSpan(bar.baseline, range))}
          />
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
          onMouseDownCapture={noteEdge}
          onClickCapture={ignoreShortPull}
        >
          <span className={cx(styles.barLabel, labelClass)} style={{ marginLeft: fitsLabel ? hiddenWidth : 0 }}>
            {Boolean(getPropertyValue(row, settings.milestone)) && (
              <span className={styles.milestone} role="img" aria-label="Milestone" />
            )}
            <span>{label}</span>
          </span>
          {settings.canMove && <span className={styles.startHandle} data-drag-id={`resize-start:${row.id}`} />}
          {settings.canMove && <span className={styles.endHandle} data-drag-id={`resize-end:${row.id}`} />}
        </RowCard>
      </div>
    </>
  );
});
