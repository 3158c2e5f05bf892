/*
 * Turns a task reading into the contents of a database row, whatever columns that database has.
 * buildTaskRow looks for a fitting column by type and, for most values, by name; a due date,
 * priority or notes without one become paragraphs for the page. toDateValue prepares the date: it
 * turns wall times into instants of the given zone and spreads the repeat over flat recurrence
 * fields.
 */
import { fromWallTime } from '../../../src/database/engine/dates/calendar';
import { toRichText } from '../../../src/database/engine/values/text';
import { getPropertyOptions } from '../../../src/database/engine/values/values';
import type { DateValue, RowProperties, SchemaProperty, Zone } from '../../../src/shared/databaseTypes';
import type { TaskReading } from './taskReading';

export function toDateValue({ due, end, reminder, repeat }: TaskReading, zone: Zone): DateValue | undefined {
  if (!due) return undefined;
  // With exactly one Z at its end the wall time is parsed as if it were UTC, independent of the
  // server's own zone; fromWallTime then moves it to the real instant.
  const toInstant = (text: string) => fromWallTime(Date.parse(`${text.replace(/Z$/, '')}Z`), zone);
  const start = toInstant(due);
  // A condition that fails spreads nothing, so its key is absent rather than null. An end that is
  // not later than the start is left out this way.
  return {
    start: new Date(start).toISOString(),
    ...(end && toInstant(end) > start && { end: new Date(toInstant(end)).toISOString() }),
    reminder: reminder ?? 'at_time',
    ...(repeat && { recurrence: repeat.preset }),
    ...(repeat?.until && { recurrence_end_type: 'on_date', recurrence_end_date: `${repeat.until}T23:59:59.000Z` }),
    ...(repeat?.preset === 'weekly_on_days' && { recurrence_days_of_week: repeat.days_of_week ?? [] }),
    ...(repeat?.days_of_month?.length && { recurrence_days_of_month: repeat.days_of_month }),
    ...(repeat?.preset === 'custom' && {
      recurrence_interval: repeat.interval ?? 1,
      recurrence_unit: repeat.unit ?? 'week',
    }),
  };
}

export interface TaskRow {
  properties: RowProperties;
  /** What counts where the database's template says nothing else. */
  defaults: RowProperties;
  /** The column that got the due date. */
  dateProperty: SchemaProperty | undefined;
  /** What has no column in this database; it goes into the row's page, so that nothing said is lost. */
  paragraphs: string[];
  /**
   * A due date or priority that moves to the page adds a warning; notes move there without one.
   */
  warnings: string[];
}

/**
 * Tested anywhere in an option's name, so an option called "Urgent" or "P1" can take a High
 * priority.
 */
const PRIORITY_NAMES = { High: /high|urgent|p1/i, Medium: /medium|normal|p2/i, Low: /low|p3/i };

/** Fills a row of any database by that database's own columns. */
export function buildTaskRow(reading: TaskReading, schema: readonly SchemaProperty[], zone: Zone): TaskRow {
  // The first match in schema order wins; the default pattern accepts any name.
  const column = (types: string[], name = /^/) =>
    schema.find(({ property_type, property_name }) => types.includes(property_type) && name.test(property_name));
  const row: TaskRow = { properties: {}, defaults: {}, dateProperty: undefined, paragraphs: [], warnings: [] };
  const keepInPage = (what: string, text: string) => {
    row.paragraphs.push(text);
    row.warnings.push(`This database has no place for the ${what}, so it is written into the task's page.`);
  };
  row.properties[column(['title'])?.property_id ?? 'title'] = toRichText(reading.title);

  const status = column(['status']);
  const firstStatus = status && getPropertyOptions(status)[0]?.id;
  if (status && typeof firstStatus === 'string') row.defaults[status.property_id] = firstStatus;

  const due = toDateValue(reading, zone);
  if (due) {
    // A date column named for a deadline wins over an earlier one called "Created"; without such a
    // name the first date column is used.
    row.dateProperty = column(['date'], /due|deadline/i) ?? column(['date']);
    if (row.dateProperty) row.properties[row.dateProperty.property_id] = due;
    else keepInPage('due date', `Due: ${reading.due?.replace('T', ' ')}`);
  }

  const { priority, notes } = reading;
  if (priority) {
    const property = column(['select'], /priority|importance/i);
    const option =
      property && getPropertyOptions(property).find(({ name }) => PRIORITY_NAMES[priority].test(String(name)));
    // Both the column and a fitting option are needed. If a Priority column offers just "A" and
    // "B", the value goes to the page.
    if (property && typeof option?.id === 'string') row.properties[property.property_id] = option.id;
    else keepInPage('priority', `Priority: ${priority}`);
  }

  if (notes) {
    const property = column(['text'], /note|description|detail/i);
    if (property) row.properties[property.property_id] = notes;
    else row.paragraphs.push(notes);
  }
  return row;
}
