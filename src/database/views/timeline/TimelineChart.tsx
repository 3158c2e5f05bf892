/*
 * Lays bars out as lines along a day axis, next to a column of titles, and lets them be dragged to
 * other days. Bars and settings become lines, the virtualizer picks those near the screen, and a
 * line is drawn as a group header or a TimelineRow. Places are percentages of the track until xOf
 * turns them into pixels; percentAt goes the other way for the pointer. During a drag the pointer
 * becomes a BarDrag in the drag store, from which the dragged row and the links draw their
 * preview. Dates are planned and saved on the drop, or on a key press in a row.
 */
import { AutoScroller } from '@dnd-kit/dom';
import { useDragDropManager, useDragDropMonitor } from '@dnd-kit/react';
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type CSSProperties, useCallback, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { scaleWithText } from '../../../kit/scaleWithText';
import { useIsPrinting } from '../../../kit/useIsPrinting';
import { useMinutes } from '../../../kit/useMinutes';
import { MS_PER_DAY, toWallTime } from '../../engine/dates/calendar';
import { dateOfDay } from '../../engine/layouts/days';
import { computeCriticalPath, type DependencyEdge } from '../../engine/layouts/timeline';
import { toggleItem } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import { useEditedRowId } from '../cards/RowTitle';
import { DragArea, type Point, useDragStore } from '../dragging/DragArea';
import { useElementWidth } from '../scrolling/useElementSize';
import { useScrollMemory } from '../scrolling/useScrollMemory';
import { useIndexesOf } from '../scrolling/VirtualList';
import { useRevealNewRow } from '../shared/useNewRow';
import { DependencyLinks } from './DependencyLinks';
import { parseBarDragId, TimelineRow } from './TimelineRow';
import styles from './timeline.module.css';
import { buildTicks, MIN_BAR_WIDTHS, percentOf, placeSpan, type TimelineRange } from './timelineAxis';
import {
  type Bar,
  type BarDrag,
  buildLines,
  compileGroupKey,
  planBarDrop,
  type TimelineSettings,
} from './timelineModel';

const AXIS_HEIGHT = 30;
/** In pixels. On a narrower screen the tracks scroll sideways. */
const MIN_LANE_WIDTH = 480;
/**
 * In pixels, kept free on both sides of the track, which is why the width calculation takes it off
 * twice.
 */
const TRACK_INSET = 16;
/** Where the track ends, the last date is written behind it. */
const DATE_WIDTH = 56;

/** In pixels: how near the edge the pointer has to be for the chart to scroll on. */
const SCROLL_ZONE = 24;
const FRAMES_PER_SECOND = 60;
/** In pixels a frame; the browser rounds slower steps down to none. */
const MIN_SCROLL_STEP = 1.5;

interface ScrollPaceProps {
  width: number;
  /**
   * Pixels of track for one day, so the pace changes with the scale and the width.
   */
  dayWidth: number;
  /**
   * Gives x back unchanged within the chart, the nearest edge beside it, and null above or below
   * it. Scrolling stays on only in the first case.
   */
  heldAt: (pointer: Point) => number | null;
}

/**
 * Lets the chart scroll by about a day a second while a bar is held at its edge, so that one can stop at any day.
 * Beside the chart it rests: there it would scroll the faster, the further away the pointer is.
 */
function ScrollPace({ width, dayWidth, heldAt }: ScrollPaceProps) {
  // Both hooks find the drag manager through React context, so this is a component inside DragArea
  // and not a hook call in the chart.
  const manager = useDragDropManager();
  useDragDropMonitor({
    onDragMove({ to }, { registry }) {
      const autoScroller = registry.plugins.get(AutoScroller);
      if (to && heldAt(to) !== to.x) autoScroller?.disable();
      else autoScroller?.enable();
    },
  });
  useEffect(() => {
    // The speed counts per frame: a day of 120 pixels gives 120 / 60 = 2, while one of 30 would
    // give 0.5 and is raised to 1.5. The threshold is a share of the width, so 24 pixels of 960
    // are 0.025; the lower bound of 1 avoids dividing by zero before the width is measured. With y
    // at 0 there is no zone at the top and bottom.
    manager?.registry.plugins.get(AutoScroller)?.configure({
      acceleration: Math.max(MIN_SCROLL_STEP, dayWidth / FRAMES_PER_SECOND),
      threshold: { x: SCROLL_ZONE / Math.max(width, 1), y: 0 },
    });
  }, [manager, width, dayWidth]);
  return null;
}

/** `xOf` places a day with the time as its fraction. */
function TodayLine({ xOf }: { xOf: (day: number) => number }) {
  // The time is read while rendering, so the line moves only when this component renders again.
  // The hook is called for that, and its result is not used.
  useMinutes();
  const left = xOf(toWallTime(Date.now(), 'local') / MS_PER_DAY);
  return <span className={styles.today} role="img" aria-label="Today in timeline" style={{ left }} />;
}

interface TimelineChartProps {
  bars: readonly Bar[];
  /**
   * These can be a moment older than the bars. DependencyLinks leaves out an edge when either of
   * its rows has no bar line.
   */
  edges: readonly DependencyEdge[];
  range: TimelineRange;
  settings: TimelineSettings;
}

/**
 * Hooks cannot be called conditionally, so switching the path off passes empty lists instead of
 * skipping the call.
 */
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

export function TimelineChart({ bars, edges, range, settings }: TimelineChartProps) {
  const { actions } = useDatabaseSession();
  const scroller = useRef<HTMLDivElement>(null);
  const [gauge, width] = useElementWidth();
  // A width of 500 gives 160, 800 gives 240, and from 1000 on it stays at 300.
  const sideWidth = width < 640 ? 160 : Math.min(300, Math.round(width * 0.3));
  const laneWidth = Math.max(MIN_LANE_WIDTH, width - sideWidth);
  // In percent of the track, not in pixels. If it were 10, a lane of 700 would allow a track of
  // (700 - 32) / 1.1 = 607, and a shortest bar of 61 behind it still ends within the insets.
  const minBarWidth = MIN_BAR_WIDTHS[settings.scale];
  const trackLeft = sideWidth + TRACK_INSET;
  // The axis, the virtualizer's scroll margin and the top of the lines must all use this same
  // value, or the lines shift against the axis.
  const axisHeight = scaleWithText(AXIS_HEIGHT);
  // The latest bar may begin where the track ends, so there is room for one behind it.
  const trackWidth = Math.min(
    (laneWidth - 2 * TRACK_INSET) / (1 + minBarWidth / 100),
    laneWidth - TRACK_INSET - scaleWithText(DATE_WIDTH),
  );
  // From percent of the track to pixels from the left of the canvas. Values below 0 or above 100
  // are not clamped and land outside the track.
  const xOf = (percent: number) => trackLeft + (percent * trackWidth) / 100;

  useScrollMemory(scroller, 'timeline');
  const { focusDay } = settings;
  // What the canvas has beyond the visible width: 0 where the lane fits, and 160 + 480 - 500 = 140
  // on a screen of 500. Scrolling by half of it, 70, centers the canvas.
  const hiddenWidth = sideWidth + laneWidth - width;
  // Where the tracks scroll sideways, the focus day comes into sight.
  useEffect(() => {
    if (focusDay !== null) scroller.current?.scrollTo({ left: hiddenWidth / 2 });
  }, [focusDay, hiddenWidth]);

  const lines = useMemo(() => buildLines(bars, settings), [bars, settings]);
  useRevealNewRow((row) => {
    const { group, collapsedGroups } = settings;
    const key = group && compileGroupKey(group)(row);
    // The check has to come before the toggle, which would otherwise collapse a group that is
    // open.
    if (!key || !collapsedGroups.includes(key)) return undefined;
    return { collapsed_timeline_groups: toggleItem(collapsedGroups, key) };
  });
  const criticalIds = useCriticalPath(bars, edges, settings.showCriticalPath);
  const drag = useDragStore<BarDrag>();
  // Selects just the row id, so the chart renders when a drag starts or ends and not for each day
  // the bar passes.
  const draggedId = useStore(drag, ({ id }) => (id === null ? null : parseBarDragId(id).rowId));
  // The edited and the dragged row stay mounted even when scrolled out of sight; unmounting them
  // would take away the element in use.
  const kept = useIndexesOf(lines, useEditedRowId(), draggedId);
  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => lines[index]?.id ?? index, [lines]),
    // Heights come from the lines and are not measured in the page, so a line has to be drawn
    // exactly as high as it says.
    estimateSize: (index) => lines[index]?.height ?? 0,
    scrollMargin: axisHeight,
    initialRect: { width: 0, height: 600 },
    overscan: 2,
    rangeExtractor: (visible) =>
      [...new Set([...defaultRangeExtractor(visible), ...kept])].filter((index) => index >= 0).sort((a, b) => a - b),
  });
  const isPrinting = useIsPrinting();
  // The measurements hold all lines, also those out of sight.
  const items = isPrinting ? virtualizer.measurementsCache : virtualizer.getVirtualItems();

  // The first update belongs to the moved bar. Without one there is nothing to save; with more,
  // the dependent rows go along in a single action.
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
  // The memoized rows call the newest function through this.
  const save = useRef(store);
  // Without a dependency list this runs after every render, so a key press plans with the current
  // bars, edges and settings, while the ref itself stays the same and does not render the rows
  // again.
  useEffect(() => {
    save.current = store;
  });

  const percentAt = (clientX: number) => {
    const { left = 0 } = scroller.current?.getBoundingClientRect() ?? {};
    // Adding the scroll offset makes a resting pointer move on along the track while the chart
    // scrolls under it.
    return ((clientX - left + (scroller.current?.scrollLeft ?? 0) - trackLeft) / trackWidth) * 100;
  };
  /** Beside the chart, a bar stays at the nearest edge; above and below, it goes back to its place. */
  const heldAt = ({ x, y }: Point): number | null => {
    const box = scroller.current?.getBoundingClientRect();
    return box && y >= box.top && y <= box.bottom ? Math.min(box.right, Math.max(box.left, x)) : null;
  };
  // The percentage at which the drag began, set in onStart before dragTo subtracts it. With 30
  // days on a track of 600 pixels, a pull of 65 pixels is 10.83 percent, or 3.25 days, and rounds
  // to 3.
  const grabbedAt = useRef(0);
  /** A bar and its edges go as far as the pointer does. */
  const dragTo = (dragId: string, clientX: number): BarDrag => ({
    ...parseBarDragId(dragId),
    days: Math.round(((percentAt(clientX) - grabbedAt.current) * range.days) / 100),
  });

  const ticks = buildTicks(range, settings.scale);
  const sizes: CSSProperties & Record<`--${string}`, string> = {
    // While a bar is dragged there is room behind the track, into which the chart scrolls.
    '--canvas-width': `${sideWidth + laneWidth * (draggedId === null ? 1 : 2)}px`,
    '--side-width': `${sideWidth}px`,
    '--track-left': `${trackLeft}px`,
    '--track-width': `${trackWidth}px`,
  };

  return (
    <DragArea
      store={drag}
      draggedBy="bar"
      onStart={(_id, { x }) => {
        grabbedAt.current = percentAt(x);
      }}
      targetAt={(id, _element, point) => {
        const x = heldAt(point);
        return x === null ? null : dragTo(id, x);
      }}
      describe={({ days }) => `${Math.abs(days)} days ${days < 0 ? 'earlier' : 'later'}`}
      onDrop={(_id, change) => store(change)}
    >
      <ScrollPace width={width} dayWidth={trackWidth / range.days} heldAt={heldAt} />
      <div ref={scroller} className={styles.scroller} style={sizes}>
        <div ref={gauge} />
        <div className={styles.canvas}>
          <div className={styles.axis} style={{ height: axisHeight }}>
            <div className={styles.corner}>{settings.title.property_name}</div>
            {ticks.map(({ left, label }) => (
              <span key={left} className={styles.tick} style={{ left: xOf(left) }}>
                {label}
              </span>
            ))}
          </div>
          <div className={styles.body} style={{ minHeight: virtualizer.getTotalSize() }}>
            {ticks.map(({ left }) => (
              <span key={left} className={styles.gridLine} style={{ left: xOf(left) }} />
            ))}
            <TodayLine xOf={(day) => xOf(percentOf(day, range))} />
            {settings.showDependencies && (
              <DependencyLinks
                edges={edges}
                lines={lines}
                shownIndexes={items.map(({ index }) => index)}
                criticalIds={criticalIds}
                drag={drag}
                edgesOf={(span) => {
                  // Uses the same minimum width as the rows, so a link meets the drawn end of a
                  // very short bar and not the end its dates alone would give.
                  const place = placeSpan(span, range, minBarWidth);
                  return { left: xOf(place.left), right: xOf(place.left + place.width) };
                }}
              />
            )}
            {width > 0 &&
              items.map(({ index, start }) => {
                const line = lines[index];
                if (!line) return null;
                // The virtualizer's start includes the scroll margin, but the body begins below
                // the axis. With an axis of 30, the first line starts at 30 and gets a top of 0.
                return (
                  <div key={line.id} className={styles.line} style={{ top: start - axisHeight, height: line.height }}>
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
                        range={range}
                        trackWidth={trackWidth}
                        isCritical={criticalIds.has(line.id)}
                        drag={drag}
                        save={save}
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
