/*
 * Turns the displayed rows into bars, a date range and dependency edges, and shows them as a chart
 * below a bar of zoom and period buttons. The buttons keep no state here: they queue a change to
 * the view's format, which comes back through the props and leads to new settings, bars and range.
 * Without a range, just the notice and the button for a new page remain.
 */
import { ChevronLeft, ChevronRight, Minus, Plus } from 'lucide-react';
import { useDeferredValue, useMemo } from 'react';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { type Day, dayKey, today } from '../../engine/layouts/days';
import { buildDependencyEdges } from '../../engine/layouts/timeline';
import { TIMELINE_SCALES } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import type { DatabaseViewProps } from '../registry';
import { VirtualList } from '../scrolling/VirtualList';
import { NewOnDayButton } from '../shared/NewOnDayButton';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { BarButton, ColorLegend, ViewBar } from '../shared/ViewBar';
import { TimelineChart } from './TimelineChart';
import styles from './timeline.module.css';
import { buildRange, dayAtPercent, fittingScale, WINDOW_DAYS } from './timelineAxis';
import { createBarBuilder, readTimelineSettings } from './timelineModel';

/** The rows as bars along a time axis. */
export function TimelineView({ view: { format }, properties }: DatabaseViewProps) {
  const { actions } = useDatabaseSession();
  const rows = useDisplayedRows();
  const settings = useMemo(() => readTimelineSettings(format, properties), [format, properties]);
  // The builder lives as long as the settings do, so a change of rows alone runs the same builder
  // again.
  const buildBars = useMemo(() => createBarBuilder(settings), [settings]);
  const bars = useMemo(() => buildBars(rows), [buildBars, rows]);
  const { scale, focusDay } = settings;
  // Empty when no dates are configured; the controls, the legend and the chart all depend on it.
  const range = useMemo(() => buildRange(bars, scale, focusDay), [bars, scale, focusDay]);
  // The links may follow a moment after the bars.
  const linkedRows = useDeferredValue(rows, []);
  // The deferred rows start as an empty list, so the first render has no edges, and later ones may
  // briefly have edges of older rows beside newer bars.
  const edges = useMemo(() => buildDependencyEdges(linkedRows, properties), [linkedRows, properties]);
  // The list items need an id and labels may repeat, so the position serves as one.
  const dependencies = useMemo(() => edges.map(({ label }, index) => ({ id: String(index), label })), [edges]);

  const change = (patch: ViewFormat) => void actions.queueViewFormatUpdate(patch);
  // Stores the day as a key in the format, from which the settings then read the focus day.
  const focusOn = (day: Day) => change({ timeline_focus_date: dayKey(day) });
  // The scales run from the closest to the widest. At either end the index falls outside the list
  // and gives undefined, which marks the button as disabled. As aria-disabled does not block
  // clicks, the handlers check for it too.
  const closer = TIMELINE_SCALES[TIMELINE_SCALES.indexOf(scale) - 1];
  const wider = TIMELINE_SCALES[TIMELINE_SCALES.indexOf(scale) + 1];

  // The period buttons step from the day in the middle of the range by one window: with day 100 in
  // the middle and a window of 30 days, they focus on day 70 or 130. Auto fit writes nothing when
  // the fitting scale is already set.
  return (
    <div>
      <ViewBar
        detail={
          range
            ? `${settings.start?.property_name ?? 'Start'} · ${settings.end?.property_name ?? 'End'}`
            : 'No timeline dates configured'
        }
      >
        {range && (
          <>
            <BarButton
              aria-label="Zoom out timeline"
              aria-disabled={!wider}
              onClick={() => wider && change({ timeline_scale: wider })}
            >
              <Minus aria-hidden />
            </BarButton>
            <BarButton
              aria-label="Zoom in timeline"
              aria-disabled={!closer}
              onClick={() => closer && change({ timeline_scale: closer })}
            >
              <Plus aria-hidden />
            </BarButton>
            <BarButton
              title="Choose a scale that fits the visible dates"
              onClick={() => fittingScale(range) !== scale && change({ timeline_scale: fittingScale(range) })}
            >
              Auto fit
            </BarButton>
            <BarButton
              aria-label="Previous timeline period"
              onClick={() => focusOn(dayAtPercent(50, range) - WINDOW_DAYS[scale])}
            >
              <ChevronLeft aria-hidden />
            </BarButton>
            <BarButton onClick={() => focusOn(today())}>Today</BarButton>
            <BarButton
              aria-label="Next timeline period"
              onClick={() => focusOn(dayAtPercent(50, range) + WINDOW_DAYS[scale])}
            >
              <ChevronRight aria-hidden />
            </BarButton>
            <span className={styles.scale} aria-live="polite">
              {scale}
            </span>
          </>
        )}
        <NewOnDayButton dateProperty={settings.start} label="New timeline page" />
      </ViewBar>
      {range && <ColorLegend format={format} properties={properties} />}
      {range && <TimelineChart bars={bars} edges={edges} range={range} settings={settings} />}
      {range && edges.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls the list from here
        <section className={styles.dependencies} aria-label="Timeline dependencies" tabIndex={0}>
          <VirtualList items={dependencies} itemHeight={24}>
            {({ label }) => <p>{label}</p>}
          </VirtualList>
        </section>
      )}
    </div>
  );
}
