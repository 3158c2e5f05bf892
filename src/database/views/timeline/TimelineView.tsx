import { ChevronLeft, ChevronRight, Minus, Plus } from 'lucide-react';
import { useDeferredValue, useMemo, useRef, useState } from 'react';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { type Day, dayKey, today } from '../../engine/layouts/days';
import { buildDependencyEdges } from '../../engine/layouts/timeline';
import { TIMELINE_SCALES } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import type { DatabaseViewProps } from '../registry';
import cards from '../shared/cards.module.css';
import { NewOnDayButton } from '../shared/NewOnDayButton';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { useElementWidth } from '../shared/useElementWidth';
import { BarButton, ColorLegend, ViewBar } from '../shared/ViewBar';
import { VirtualList } from '../shared/VirtualList';
import { TimelineChart } from './TimelineChart';
import styles from './timeline.module.css';
import { fittingScale, rangeOf, WINDOW_DAYS } from './timelineAxis';
import { createBarBuilder, readTimelineSettings } from './timelineModel';

/** The rows as bars along a time axis. */
export function TimelineView({ view: { format }, properties }: DatabaseViewProps) {
  const { actions } = useDatabaseSession();
  const rows = useDisplayedRows();
  const settings = useMemo(() => readTimelineSettings(format, properties), [format, properties]);
  const buildBars = useMemo(() => createBarBuilder(settings), [settings]);
  const bars = useMemo(() => buildBars(rows), [buildBars, rows]);
  const range = useMemo(() => rangeOf(bars), [bars]);
  // The links may follow a moment after the bars.
  const linkedRows = useDeferredValue(rows, []);
  const edges = useMemo(() => buildDependencyEdges(linkedRows, properties), [linkedRows, properties]);
  const dependencies = useMemo(() => edges.map(({ label }, index) => ({ id: String(index), label })), [edges]);
  const [frame, width] = useElementWidth();
  const centerDay = useRef<Day>(today());
  // Counts the presses that must scroll even when the settings stay the same.
  const [jumps, setJumps] = useState(0);

  const { scale } = settings;
  const change = (patch: ViewFormat) => {
    setJumps(jumps + 1);
    void actions.queueViewFormatUpdate(patch);
  };
  const focusOn = (day: Day) => change({ timeline_focus_date: dayKey(day) });
  const closer = TIMELINE_SCALES[TIMELINE_SCALES.indexOf(scale) - 1];
  const wider = TIMELINE_SCALES[TIMELINE_SCALES.indexOf(scale) + 1];

  return (
    <div ref={frame}>
      <ViewBar detail={`${settings.start?.property_name ?? 'Start'} · ${settings.end?.property_name ?? 'End'}`}>
        {range && (
          <>
            <BarButton
              aria-label="Zoom out timeline"
              disabled={!wider}
              onClick={() => change({ timeline_scale: wider })}
            >
              <Minus aria-hidden />
            </BarButton>
            <span className={styles.scale} aria-live="polite">
              {scale}
            </span>
            <BarButton
              aria-label="Zoom in timeline"
              disabled={!closer}
              onClick={() => change({ timeline_scale: closer })}
            >
              <Plus aria-hidden />
            </BarButton>
            <BarButton
              title="Choose a scale that fits the visible dates"
              onClick={() => change({ timeline_scale: fittingScale(range), timeline_focus_date: null })}
            >
              Auto fit
            </BarButton>
            <BarButton
              aria-label="Previous timeline period"
              onClick={() => focusOn(centerDay.current - WINDOW_DAYS[scale])}
            >
              <ChevronLeft aria-hidden />
            </BarButton>
            <BarButton onClick={() => focusOn(today())}>Today</BarButton>
            <BarButton
              aria-label="Next timeline period"
              onClick={() => focusOn(centerDay.current + WINDOW_DAYS[scale])}
            >
              <ChevronRight aria-hidden />
            </BarButton>
          </>
        )}
      </ViewBar>
      {!range && <p className={cards.empty}>No timeline dates configured</p>}
      {range && <ColorLegend format={format} properties={properties} />}
      {range && width > 0 && (
        <TimelineChart
          bars={bars}
          edges={edges}
          range={range}
          settings={settings}
          width={width}
          jumps={jumps}
          centerDay={centerDay}
        />
      )}
      <NewOnDayButton day={today()} dateProperty={settings.start} label="New timeline page" className={styles.add} />
      {edges.length > 0 && (
        <details className={styles.dependencies}>
          <summary>Timeline dependencies ({edges.length.toLocaleString('en-US')})</summary>
          <section aria-label="Timeline dependencies">
            <VirtualList items={dependencies} itemHeight={24}>
              {({ label }) => <p>{label}</p>}
            </VirtualList>
          </section>
        </details>
      )}
    </div>
  );
}
