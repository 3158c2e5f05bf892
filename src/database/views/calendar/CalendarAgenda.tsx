import { useMemo } from 'react';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { type Day, formatDay, today } from '../../engine/layouts/days';
import { NewOnDayButton } from '../shared/NewOnDayButton';
import { RowButton } from '../shared/RowList';
import { RowTitle, useEditedRowId } from '../shared/RowTitle';
import { useIndexesOf, VirtualList } from '../shared/VirtualList';
import styles from './calendar.module.css';
import type { CalendarSettings } from './calendarDays';

interface CalendarAgendaProps {
  days: readonly Day[];
  events: ReadonlyMap<Day, readonly DatabaseRow[]>;
  settings: CalendarSettings;
}

type Line = { id: string; day: Day; row?: undefined } | { id: string; row: DatabaseRow };

/** Consecutive days, each with all of its events. */
export function CalendarAgenda({ days, events, settings }: CalendarAgendaProps) {
  const lines = useMemo(
    () =>
      days.flatMap((day): Line[] => [
        { id: `day ${day}`, day },
        ...(events.get(day) ?? []).map((row) => ({ id: row.id, row })),
      ]),
    [days, events],
  );
  const editedId = useEditedRowId();
  const kept = useIndexesOf(lines, editedId);
  return (
    <VirtualList items={lines} itemHeight={34} kept={kept}>
      {(line) => {
        if (line.row) {
          return (
            <div className={styles.agendaEvent}>
              {line.id === editedId ? (
                <RowTitle row={line.row} property={settings.title} className={styles.agendaEditor} />
              ) : (
                <RowButton row={line.row} titleProperty={settings.title} colorProperty={settings.color} />
              )}
            </div>
          );
        }
        const { day } = line;
        return (
          <div className={styles.agendaDay} aria-current={day === today() ? 'date' : undefined}>
            <h4>
              {formatDay(day, 'weekday')} <span>{formatDay(day, 'short')}</span>
            </h4>
            <p>{!events.has(day) && 'No events'}</p>
            <NewOnDayButton day={day} dateProperty={settings.date} label={`New page on ${formatDay(day, 'long')}`} />
          </div>
        );
      }}
    </VirtualList>
  );
}
