/*
 * Flattens the days into one list of lines, so that a long agenda scrolls through VirtualList one
 * line at a time. A day's heading shares a line with its first event, and further events get lines
 * of their own. The row whose title is being edited shows an editor in place of its button.
 */
import { useMemo } from 'react';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { type Day, formatDay } from '../../engine/layouts/days';
import { RowButton } from '../cards/RowList';
import { RowTitle, useEditedRowId } from '../cards/RowTitle';
import { VirtualList } from '../scrolling/VirtualList';
import { NewOnDayButton } from '../shared/NewOnDayButton';
import { useToday } from '../shared/useToday';
import styles from './calendar.module.css';
import type { CalendarSettings } from './calendarDays';

interface CalendarAgendaProps {
  days: readonly Day[];
  events: ReadonlyMap<Day, readonly DatabaseRow[]>;
  settings: CalendarSettings;
}

interface Line {
  id: string;
  /** Only on the first line of a day, which its first event shares. */
  day?: Day;
  row?: DatabaseRow;
}

/** Consecutive days, each with all of its events. */
export function CalendarAgenda({ days, events, settings }: CalendarAgendaProps) {
  const lines = useMemo(
    () =>
      days.flatMap((day): Line[] => {
        const [first, ...others] = events.get(day) ?? [];
        // A day with three events gives three lines, the first with both `day` and `row`; a day
        // with none still gives one, with `row` undefined. The first line takes its id from the
        // day, so it stays the same line when another event becomes the first.
        return [{ id: `day ${day}`, day, row: first }, ...others.map((row) => ({ id: row.id, row }))];
      }),
    [days, events],
  );
  const today = useToday();
  const editedId = useEditedRowId();
  // The button of each day stays as well: it takes the focus after the name of a new event, for the next one.
  const kept = useMemo(
    () => lines.flatMap(({ day, row }, index) => (day !== undefined || row?.id === editedId ? [index] : [])),
    [lines, editedId],
  );
  return (
    <VirtualList items={lines} itemHeight={34} kept={kept}>
      {({ day, row }) => {
        // Undefined on a day without events, which lets the heading line fall back to "No events".
        // The key matters there: when the day's first event changes, its element is replaced, not
        // reused for another row.
        const event = row && (
          <div key={row.id} className={styles.agendaEvent}>
            {row.id === editedId ? (
              <RowTitle row={row} property={settings.title} className={styles.agendaEditor} />
            ) : (
              <RowButton
                row={row}
                titleProperty={settings.title}
                colorProperty={settings.color}
                time={settings.timeOf(row)}
              />
            )}
          </div>
        );
        if (day === undefined) return event;
        return (
          <div className={styles.agendaDay} aria-current={day === today ? 'date' : undefined}>
            <h4>
              {formatDay(day, 'weekday')} <span>{formatDay(day, 'short')}</span>
            </h4>
            {event ?? <p>No events</p>}
            <NewOnDayButton day={day} dateProperty={settings.date} label={`New page on ${formatDay(day, 'long')}`} />
          </div>
        );
      }}
    </VirtualList>
  );
}
