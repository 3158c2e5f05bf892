/*
 * Turns the displayed rows and the view's format into a calendar. The format gives the settings,
 * the settings and the current day give the days in sight, and the rows are grouped by day before
 * either the grid or the agenda draws them. The mode is no local state: its buttons queue a change
 * of the format, which comes back as new settings. The grid can open one day in a panel, which
 * reads its events from the same map.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { compileDayReader, type Day, formatDay, partsOfDay } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import { RowPanel } from '../cards/RowList';
import { titleOf } from '../cards/rowText';
import type { DatabaseViewProps } from '../registry';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { useRevealNewRow } from '../shared/useNewRow';
import { BarButton, ColorLegend, ViewBar } from '../shared/ViewBar';
import { CalendarAgenda } from './CalendarAgenda';
import { CalendarGrid } from './CalendarGrid';
import styles from './calendar.module.css';
import { CALENDAR_MODES, groupByDay, inOrderOfDay, periodTitle, readCalendarSettings } from './calendarDays';
import { useCalendarNavigation } from './useCalendarNavigation';

/**
 * Indexed by the entries of `CALENDAR_MODES`, so a new mode needs a label here too.
 */
const MODE_LABELS = { month: 'Month', week: 'Week', agenda: 'Agenda' };

/** The rows on the days of a month, a week or an agenda. */
export function CalendarView({ view: { format }, properties }: DatabaseViewProps) {
  const { actions } = useDatabaseSession();
  const rows = useDisplayedRows();
  // Keeps its identity while format and properties do. The days, the sorted events and the
  // memoized cards of the grid all depend on this object, and a new one at each render would redo
  // them.
  const settings = useMemo(() => readCalendarSettings(format, properties), [format, properties]);
  const { mode } = settings;
  const { currentDate, navigateCalendar, generateCalendarDays } = useCalendarNavigation(settings);
  // The function itself changes with the current day or the settings, so it is dependency enough.
  const days = useMemo(generateCalendarDays, [generateCalendarDays]);
  // Outlives a change of period or mode. In the agenda the panel is hidden, not removed, so it is
  // there again on the way back to the grid.
  const [openDay, setOpenDay] = useState<Day | null>(null);
  // Kept apart from the sorting below, so that going to another period does not group all rows
  // again.
  const byDay = useMemo(() => groupByDay(rows, settings.date), [rows, settings.date]);
  // Of thousands of events, only those in sight are put in order.
  const events = useMemo(() => {
    // `flat` drops the empty array that stands for no open day. The open day is added because it
    // can lie outside the period after navigating; if it is within, it comes twice and the Map
    // keeps one entry. Days without rows are left out.
    const shown = [...days, openDay ?? []].flat().filter((day) => byDay.has(day));
    return new Map(shown.map((day) => [day, inOrderOfDay(byDay.get(day) ?? [], settings.date)]));
  }, [byDay, days, openDay, settings.date]);
  const findHiddenDay = (row: DatabaseRow) => {
    const day = compileDayReader(settings.date)(row);
    // Null has two meanings here: the row has no day, or its day is already in sight. Neither
    // needs a message.
    return day === null || days.includes(day) ? null : day;
  };
  useRevealNewRow(
    (row) => {
      const day = findHiddenDay(row);
      // Weekday 0 is Sunday and 6 is Saturday, the two that leave 0 when divided by 6; Wednesday,
      // 3, leaves 3. A hidden row on one of them asks for weekends to be shown.
      return day !== null && partsOfDay(day).weekday % 6 === 0 ? { show_weekends: true } : undefined;
    },
    // A template can date it on another day than the one where it was added.
    (row) => {
      // Still finds a day when the row lies in another period, which showing the weekends cannot
      // bring into sight; the message then names the date.
      const day = findHiddenDay(row);
      if (day === null) return undefined;
      return { message: `"${titleOf(row, settings.title)}" is on ${formatDay(day, 'long')}.`, type: 'info' };
    },
  );

  return (
    <div className={styles.calendar}>
      <ViewBar
        heading={
          <div className={styles.period}>
            <BarButton aria-label={`Previous ${mode}`} onClick={() => navigateCalendar('prev')}>
              <ChevronLeft aria-hidden />
            </BarButton>
            <h3 aria-live="polite">{periodTitle(currentDate, settings)}</h3>
            <BarButton onClick={() => navigateCalendar('today')}>Today</BarButton>
            <BarButton aria-label={`Next ${mode}`} onClick={() => navigateCalendar('next')}>
              <ChevronRight aria-hidden />
            </BarButton>
          </div>
        }
        detail={settings.date?.property_type !== 'date' && 'Add a Date property to place pages on days.'}
      >
        <fieldset className={styles.modes} aria-label="Calendar view mode">
          {CALENDAR_MODES.map((choice) => (
            <BarButton
              key={choice}
              aria-pressed={choice === mode}
              onClick={() => void actions.queueViewFormatUpdate({ calendar_view_mode: choice })}
            >
              {MODE_LABELS[choice]}
            </BarButton>
          ))}
        </fieldset>
      </ViewBar>
      <ColorLegend format={format} properties={properties} />
      {mode === 'agenda' ? (
        <CalendarAgenda days={days} events={events} settings={settings} />
      ) : (
        <CalendarGrid days={days} currentDay={currentDate} events={events} settings={settings} onOpenDay={setOpenDay} />
      )}
      {openDay !== null && (
        <div hidden={mode === 'agenda'}>
          <RowPanel
            key={openDay}
            label={`Agenda for ${formatDay(openDay, 'long')}`}
            heading={formatDay(openDay, 'long')}
            closeLabel="Close day agenda"
            closeText="Close"
            emptyText="No events"
            rows={events.get(openDay) ?? []}
            timeOf={settings.timeOf}
            titleProperty={settings.title}
            colorProperty={settings.color}
            onClose={() => setOpenDay(null)}
          />
        </div>
      )}
    </div>
  );
}
