import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type CSSProperties, type RefObject, useCallback, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { type Day, dateOfDay, today } from '../../engine/layouts/days';
import { computeCriticalPath, type DependencyEdge } from '../../engine/layouts/timeline';
import { toggleItem } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import { DragArea, useDragStore } from '../shared/DragArea';
import { useEditedRowId } from '../shared/RowTitle';
import { useIndexesOf } from '../shared/VirtualList';
import { DependencyLinks } from './DependencyLinks';
import { parseBarDragId, TimelineRow } from './TimelineRow';
import styles from './timeline.module.css';
import { buildAxis, buildTicks, openingDay } from './timelineAxis';
import { type Bar, type BarDrag, buildLines, type DaySpan, planBarDrop, type TimelineSettings } from './timelineModel';
import { useTimelineScroll } from './useTimelineScroll';

const AXIS_HEIGHT = 30;

interface TimelineChartProps {
  bars: readonly Bar[];
  edges: readonly DependencyEdge[];
  range: DaySpan;
  settings: TimelineSettings;
  width: number;
  /** A new number scrolls back to the focus day. */
  jumps: number;
  /** Receives the day in the middle of what is visible. */
  centerDay: RefObject<Day>;
}

function useCriticalPath(bars: readonly Bar[], edges: readonly DependencyEdge[], isOn: boolean): ReadonlySet<string> {
  return useMemo(() => {
    const entries = (isOn ? bars : []).map(({ row, start, end }) => ({
      row,
      startDate: dateOfDay(start, 'UTC'),
      endDate: dateOfDay(end, 'UTC'),
    }));
    return computeCriticalPath(entries, isOn ? edges : []);
  }, [bars, edges, isOn]);
}

export function TimelineChart({ bars, edges, range, settings, width, jumps, centerDay }: TimelineChartProps) {
  const { actions, paging } = useDatabaseSession();
  const { scale, focusDay } = settings;
  const scroller = useRef<HTMLDivElement>(null);
  const sideWidth = width < 640 ? 132 : Math.min(380, Math.round(width * 0.36));
  const visibleWidth = width - sideWidth;
  const axis = useMemo(() => buildAxis(range, scale, focusDay, visibleWidth), [range, scale, focusDay, visibleWidth]);
  const { firstDay, dayWidth } = axis;
  const visibleDays = visibleWidth / dayWidth;
  const isLoading = useStore(paging, (state) => state.isLoadingRest);
  const { leftDay, scrollToDay, onScroll } = useTimelineScroll(
    scroller,
    axis,
    openingDay(range, focusDay, visibleDays, bars[0] ?? range),
    `${scale} ${focusDay} ${jumps} ${isLoading}`,
  );
  const rightDay = Math.ceil(leftDay + visibleDays);
  useEffect(() => {
    centerDay.current = Math.round(leftDay + visibleDays / 2);
  });

  const lines = useMemo(() => buildLines(bars, settings), [bars, settings]);
  const criticalIds = useCriticalPath(bars, edges, settings.showCriticalPath);
  const drag = useDragStore<BarDrag>();
  const draggedId = useStore(drag, ({ id }) => (id === null ? null : parseBarDragId(id).rowId));
  const kept = useIndexesOf(lines, useEditedRowId(), draggedId);
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => lines[index]?.id ?? index, [lines]),
    estimateSize: (index) => lines[index]?.height ?? 0,
    scrollMargin: AXIS_HEIGHT,
    initialRect: { width, height: 600 },
    overscan: 2,
    rangeExtractor: (visible) =>
      [...new Set([...defaultRangeExtractor(visible), ...kept])].filter((index) => index >= 0).sort((a, b) => a - b),
  });
  const items = virtualizer.getVirtualItems();

  const store = (change: BarDrag) => {
    const updates = planBarDrop(change, bars, edges, settings);
    const [own] = updates;
    if (!own) return;
    const saving =
      updates.length > 1
        ? actions.shiftDependentRows(updates)
        : actions.updateScheduledRowDates(own.rowId, own.propertyUpdates);
    // The action has put the bars back and told the user.
    saving.catch(() => {});
  };
  // The memoized rows call the newest handlers through this.
  const handlers = useRef({ store, reveal: (_day: Day) => {} });
  useEffect(() => {
    handlers.current = { store, reveal: (day) => scrollToDay(day - visibleDays / 8) };
  });

  /** Where the bar was grabbed, in pixels of the track, so that scrolling during the drag counts too. */
  const grabbedAt = useRef(0);
  const trackX = (x: number) => x + (scroller.current?.scrollLeft ?? 0);
  const xOf = (day: Day) => (day - firstDay) * dayWidth;
  const ticks = buildTicks({ start: Math.max(firstDay, leftDay - 31), end: rightDay + 7 }, scale, dayWidth).filter(
    ({ day }) => xOf(day) < axis.width,
  );
  const sizes: CSSProperties & { '--side-width': string } = { '--side-width': `${sideWidth}px` };

  return (
    <DragArea
      store={drag}
      distance={3}
      onStart={(_id, { x }) => {
        grabbedAt.current = trackX(x);
      }}
      targetAt={(id, element, { x }) =>
        element && { ...parseBarDragId(id), days: Math.round((trackX(x) - grabbedAt.current) / dayWidth) }
      }
      describe={({ days }) => `${Math.abs(days)} days ${days < 0 ? 'earlier' : 'later'}`}
      onDrop={(_id, change) => store(change)}
    >
      <div ref={scroller} className={styles.scroller} style={sizes} onScroll={onScroll}>
        <div className={styles.canvas} style={{ width: sideWidth + axis.width }}>
          <div className={styles.axis} style={{ height: AXIS_HEIGHT }}>
            <div className={styles.corner}>{settings.title.property_name}</div>
            {ticks.map(({ day, label }) => (
              <span key={day} className={styles.tick} style={{ left: sideWidth + xOf(day) }}>
                {label}
              </span>
            ))}
          </div>
          <div className={styles.body} style={{ height: virtualizer.getTotalSize() }}>
            {ticks.map(({ day }) => (
              <span key={day} className={styles.gridLine} style={{ left: sideWidth + xOf(day) }} />
            ))}
            <span
              className={styles.today}
              role="img"
              aria-label="Today in timeline"
              style={{ left: sideWidth + xOf(today() + 0.5) }}
            />
            {settings.showDependencies && (
              <DependencyLinks
                edges={edges}
                lines={lines}
                shownIndexes={items.map(({ index }) => index)}
                criticalIds={criticalIds}
                xOf={(day) => sideWidth + xOf(day)}
              />
            )}
            {items.map(({ index, start }) => {
              const line = lines[index];
              if (!line) return null;
              return (
                <div key={line.id} className={styles.line} style={{ top: start - AXIS_HEIGHT, height: line.height }}>
                  {line.kind === 'group' ? (
                    <button
                      type="button"
                      className={styles.group}
                      aria-expanded={!line.isCollapsed}
                      onClick={() =>
                        void actions.queueViewFormatUpdate({
                          collapsed_timeline_groups: toggleItem(settings.collapsedGroups, line.key),
                        })
                      }
                    >
                      {line.isCollapsed ? (
                        <ChevronRight size={14} aria-hidden />
                      ) : (
                        <ChevronDown size={14} aria-hidden />
                      )}
                      <span>{line.label}</span>
                      <small>{line.count}</small>
                    </button>
                  ) : (
                    <TimelineRow
                      bar={line.bar}
                      settings={settings}
                      firstDay={firstDay}
                      dayWidth={dayWidth}
                      isCritical={criticalIds.has(line.id)}
                      hiddenSide={line.bar.end < leftDay ? 'left' : line.bar.start >= rightDay ? 'right' : null}
                      drag={drag}
                      handlers={handlers}
                    />
                  )}
                </div>
              );
            })}
          </div>
        </div>
      </div>
    </DragArea>
  );
}
