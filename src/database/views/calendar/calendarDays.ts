import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { addMonths } from '../../cells/dates/calendarMonth';
import { MS_PER_DAY } from '../../engine/dates/calendar';
import { getColorProperty } from '../../engine/layouts/cards';
import {
  compileClockReader,
  compileDayReader,
  compileTextWithinDay,
  type Day,
  formatDay,
  partsOfDay,
} from '../../engine/layouts/days';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import { getCalendarShowWeekends } from '../../engine/layouts/viewFormats';
import { findPlacingDate } from '../../engine/values/propertyLists';
import { viewTitleProperty } from '../cards/rowText';

export const CALENDAR_MODES = ['month', 'week', 'agenda'] as const;

export function readCalendarSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  const date = findPlacingDate(schema, format.date_property);
  return {
    title: viewTitleProperty(schema),
    date,
    color: getColorProperty(schema, format),
    // An entry's day is told by its place, and its time has a line of its own.
    previews: getCardProperties('calendar', schema, format).filter((property) => property !== date),
    timeOf: compileTextWithinDay(date),
    mode: CALENDAR_MODES.find((mode) => mode === format.calendar_view_mode) ?? 'month',
    agendaDays: [7, 14, 30].find((days) => days === format.agenda_days) ?? 14,
    eventLimit: Math.max(1, Number(format.calendar_event_limit) || 3),
    showWeekends: getCalendarShowWeekends(format),
  };
}

export type CalendarSettings = ReturnType<typeof readCalendarSettings>;
type Period = Pick<CalendarSettings, 'mode' | 'agendaDays' | 'showWeekends'>;

const daysFrom = (first: Day, length: number) => Array.from({ length }, (_, index) => first + index);

/** Whole weeks from the one that holds `day`. They begin on Sunday, or on Monday without weekends. */
function weeksFrom(day: Day, count: number, showWeekends: boolean): Day[] {
  const { weekday } = partsOfDay(day);
  if (showWeekends) return daysFrom(day - weekday, 7 * count);
  return daysFrom(day - ((weekday + 6) % 7), 7 * count).filter((_, index) => index % 7 < 5);
}

/** The days that a calendar shows around its current one. */
export function buildCalendarDays(current: Day, { mode, agendaDays, showWeekends }: Period): Day[] {
  if (mode === 'agenda') return daysFrom(current, agendaDays);
  if (mode === 'week') return weeksFrom(current, 1, showWeekends);
  return weeksFrom(current - partsOfDay(current).date + 1, 6, showWeekends);
}

export function stepPeriod(current: Day, step: 1 | -1, { mode, agendaDays }: Period): Day {
  if (mode === 'month') return addMonths(current * MS_PER_DAY, step) / MS_PER_DAY;
  return current + step * (mode === 'week' ? 7 : agendaDays);
}

export function periodTitle(current: Day, period: Period): string {
  if (period.mode === 'month') return formatDay(current, 'month');
  const days = buildCalendarDays(current, period);
  return `${formatDay(days[0] ?? current, 'short')} - ${formatDay(days.at(-1) ?? current, 'shortWithYear')}`;
}

/** The rows by the day on which they start. */
export function groupByDay(rows: readonly DatabaseRow[], property: SchemaProperty | null): Map<Day, DatabaseRow[]> {
  const readDay = compileDayReader(property);
  const byDay = new Map<Day, DatabaseRow[]>();
  for (const row of rows) {
    const day = readDay(row);
    if (day === null) continue;
    const events = byDay.get(day);
    if (events) events.push(row);
    else byDay.set(day, [row]);
  }
  return byDay;
}

/** The rows of a day: those with a time follow the others, in the order of their times. */
export function inOrderOfDay(rows: readonly DatabaseRow[], property: SchemaProperty | null): readonly DatabaseRow[] {
  const clockOf = compileClockReader(property);
  return rows.toSorted((one, other) => clockOf(one) - clockOf(other));
}
