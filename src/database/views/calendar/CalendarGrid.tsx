/*
 * Lays the days out as a grid of cells, with the events of each as cards that can be dragged to
 * another day. One drag store is shared by the DragArea, the cells and the cards; each cell and
 * card reads a single yes or no from it, so a moving pointer redraws just those whose answer
 * changes. A drop turns the target day into a new value for the row's date property and sends it
 * through the session's actions. A cell shows a limited number of events and leaves the rest to
 * `onOpenDay`.
 */
import { type CSSProperties, memo, useState } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { getRowOptionColor } from '../../engine/layouts/cards';
import { compileDayReader, type Day, formatDay, moveDateToDay, partsOfDay } from '../../engine/layouts/days';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import { PropertyLines } from '../cards/PropertyLines';
import { RowCard } from '../cards/RowCard';
import { RowTitle, useEditedRowId } from '../cards/RowTitle';
import { titleOf } from '../cards/rowText';
import { DragArea, DragHandle, type DragStore, useDragStore } from '../dragging/DragArea';
import { useIsFirstPaint } from '../scrolling/useIsFirstPaint';
import { NewOnDayButton } from '../shared/NewOnDayButton';
import { useToday } from '../shared/useToday';
import styles from './calendar.module.css';
import type { CalendarSettings } from './calendarDays';

const VALUE_LIMIT = 40;
const NO_EVENTS: readonly DatabaseRow[] = [];

interface EventProps {
  row: DatabaseRow;
  settings: CalendarSettings;
}

/**
 * Without an option color the variable is undefined, and React then leaves it out of the style.
 * The card and its drag preview both take their tint from here.
 */
const tintOf = ({ row, settings }: EventProps): CSSProperties & { '--event-color'?: string } => ({
  '--event-color': getRowOptionColor(row, settings.color) ?? undefined,
});

/**
 * The memo holds while `row`, `settings` and `drag` are the same objects, so a cell that redraws
 * as a drop target does not redraw its cards.
 */
const CalendarEvent = memo(function CalendarEvent({ drag, ...event }: EventProps & { drag: DragStore<Day> }) {
  const { row, settings } = event;
  const isDragged = useStore(drag, (state) => state.id === row.id);
  // A property of another type can still place events on days, but its cards get neither a drag id
  // nor a handle.
  const canMove = settings.date?.property_type === 'date';
  const title = titleOf(row, settings.title);
  const time = settings.timeOf(row);
  return (
    <RowCard
      row={row}
      label={title}
      className={cx(styles.event, isDragged && cards.dragging)}
      style={tintOf(event)}
      title={canMove ? 'Drag to move this event to another day' : undefined}
      data-drag-id={canMove ? row.id : undefined}
    >
      <RowTitle row={row} property={settings.title} className={styles.title} />
      {settings.date && time && (
        <PropertyLines
          row={row}
          properties={[settings.date]}
          limit={VALUE_LIMIT}
          textOf={() => time}
          className={cx(styles.previews, styles.time)}
        />
      )}
      <PropertyLines row={row} properties={settings.previews} limit={VALUE_LIMIT} className={styles.previews} />
      {canMove && <DragHandle label={`Drag ${title}`} />}
    </RowCard>
  );
});

interface DayCellProps {
  day: Day;
  isOutside: boolean;
  /**
   * At the first paint this can be fewer than the day really has, as CalendarGrid shortens the
   * list.
   */
  events: readonly DatabaseRow[];
  settings: CalendarSettings;
  drag: DragStore<Day>;
  onOpenDay: (day: Day) => void;
}

function DayCell({ day, isOutside, events, settings, drag, onOpenDay }: DayCellProps) {
  const today = useToday();
  const isTarget = useStore(drag, (state) => state.target === day);
  const editedId = useEditedRowId();
  // A new page on a full day is shown while its title is typed, and does not vanish when that is done.
  const [extraId, setExtraId] = useState<string>();
  // An edited row of another day gives index -1, which is below any limit, so just the cell that
  // holds the row can answer yes. With a limit of 3, the fourth event has index 3 and counts as
  // beyond it.
  const isEditedBeyondLimit = editedId && events.findIndex(({ id }) => id === editedId) >= settings.eventLimit;
  // Setting state while rendering makes React render this cell again at once, before its children.
  // The comparison with `extraId` ends that after one round. The id is not cleared when the
  // editing stops, which keeps the card in place.
  if (isEditedBeyondLimit && editedId !== extraId) setExtraId(editedId);
  // One filter for both reasons keeps the order and shows no card twice. Of five events with a
  // limit of 3 and the last one as extra, indexes 0, 1, 2 and 4 are shown and `moreCount` is 1.
  const shown = events.filter(({ id }, index) => index < settings.eventLimit || id === extraId);
  const moreCount = events.length - shown.length;
  const { date } = partsOfDay(day);
  const longDate = formatDay(day, 'long');
  return (
    <div
      className={cx(styles.day, isOutside && styles.outside)}
      data-day={day}
      data-drop={isTarget ? 'inside' : undefined}
      aria-current={day === today ? 'date' : undefined}
    >
      <div className={styles.dayHeader}>
        <span className={styles.number} title={longDate}>
          {date === 1 && <span className={styles.monthName}>{formatDay(day, 'monthName')} </span>}
          {date}
        </span>
        <NewOnDayButton
          day={day}
          dateProperty={settings.date}
          label={`New page on ${longDate}`}
          className={styles.add}
        />
      </div>
      {shown.map((row) => (
        <CalendarEvent key={row.id} row={row} settings={settings} drag={drag} />
      ))}
      {moreCount > 0 && (
        <button
          type="button"
          className={styles.more}
          aria-label={`Show ${moreCount} more events on ${longDate}`}
          onClick={() => onOpenDay(day)}
        >
          + {moreCount} <span>more</span>
        </button>
      )}
    </div>
  );
}

interface CalendarGridProps extends Pick<DayCellProps, 'settings' | 'onOpenDay'> {
  days: readonly Day[];
  currentDay: Day;
  /**
   * Days without events have no entry; the count of busy days below relies on that.
   */
  events: ReadonlyMap<Day, readonly DatabaseRow[]>;
}

export function CalendarGrid({ days, currentDay, events, settings, onOpenDay }: CalendarGridProps) {
  const { rows, actions } = useDatabaseSession();
  const drag = useDragStore<Day>();
  // Has to equal the number of days per week in `days`: the weekday headings, the styles and the
  // vertical keyboard steps all count with it.
  const columnCount = settings.showWeekends ? 7 : 5;
  const { month } = partsOfDay(currentDay);
  const columns: CSSProperties & { '--calendar-day-count': number } = { '--calendar-day-count': columnCount };
  // A full week and the beginning of the next fill the screen; the other events follow a moment later.
  const isFirstPaint = useIsFirstPaint();
  // The first paint is rationed by days that have events, not by position in the grid. With 7
  // columns, the first 7 busy days get all their events, the next 7 get one each and later ones
  // none. An empty day has index -1 and passes through with its empty list.
  const busyDays = days.filter((day) => events.has(day));
  const eventsOf = (day: Day) => {
    const all = events.get(day) ?? NO_EVENTS;
    const at = busyDays.indexOf(day);
    return isFirstPaint && at >= columnCount ? all.slice(0, at < 2 * columnCount ? 1 : 0) : all;
  };
  // Null when the row is gone or has no day.
  const dayOfRow = (rowId: string) => {
    const row = rows.getRow(rowId);
    return row ? compileDayReader(settings.date)(row) : null;
  };

  // A key step starts from the current target, else from the row's own day, else from the current
  // day. With 7 columns, one step down from index 3 leads to index 10, and a step right from the
  // end of a week leads to the start of the next. Past either end of `days` the target is null.
  return (
    <DragArea
      store={drag}
      draggedBy="entry"
      targetAt={(_rowId, element) => {
        // Any element within a cell counts as its day, cards and buttons included. The attribute
        // holds text, so it is turned back into a number to compare equal to a `Day`.
        const cell = element?.closest<HTMLElement>('[data-day]');
        return cell ? Number(cell.dataset.day) : null;
      }}
      scrollerAt={() => null}
      targetAfterKey={(rowId, target, { x, y }) =>
        days[days.indexOf(target ?? dayOfRow(rowId) ?? currentDay) + x + y * columnCount] ?? null
      }
      describe={(day) => formatDay(day, 'long')}
      onDrop={(rowId, day) => {
        const row = rows.getRow(rowId);
        // The row is read again at the drop, since it can have gone during the drag. A drop on the
        // day it already has writes nothing.
        if (!row || !settings.date || day === dayOfRow(rowId)) return;
        const value = moveDateToDay(row, settings.date, day);
        // Just the date cell is changed; no place among the rows is passed, as order within a day
        // comes from the times.
        void actions.moveRow(rowId, { cell: { propertyId: settings.date.property_id, value } });
      }}
      renderPreview={(rowId) => {
        // The preview is built from the row, not copied from the card, so it shows the title
        // alone, without time or other properties.
        const row = rows.getRow(rowId);
        return (
          row && (
            <div className={cx(styles.event, styles.carried)} style={tintOf({ row, settings })}>
              <RowTitle row={row} property={settings.title} isEditable={false} className={styles.title} />
            </div>
          )
        );
      }}
    >
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls the days from here */}
      <section aria-label="Calendar dates" tabIndex={0} style={columns}>
        <div className={styles.weekdays}>
          {days.slice(0, columnCount).map((day) => (
            <span key={day}>{formatDay(day, 'weekday')}</span>
          ))}
        </div>
        <div className={cx(styles.days, settings.mode === 'week' && styles.week)}>
          {days.map((day) => (
            <DayCell
              key={day}
              day={day}
              isOutside={partsOfDay(day).month !== month}
              events={eventsOf(day)}
              settings={settings}
              drag={drag}
              onOpenDay={onOpenDay}
            />
          ))}
        </div>
      </section>
    </DragArea>
  );
}
