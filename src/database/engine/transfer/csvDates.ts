import type { PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { memoizeByText } from '../../../shared/objects';
import { isBareDay, readInstant } from '../dates/calendar';
import { normalizeDateConfig, zoneOfConfig } from '../dates/dates';
import { type DayOrder, dayOrderOf, findDayOrder, readDate, withFullYears } from '../dates/writtenDates';
import { toDateInputValue } from '../values/format';
import { compileValueReader } from '../values/formValues';
import type { DecimalSign } from '../values/numberText';

/** What tells day and month, thousands and decimals apart where the texts of a file don't. */
export interface Language {
  /** The device's when left out. */
  locale?: string;
  /** What begins the decimals of the file by its form: a point for certain, or perhaps a comma. */
  decimalSign?: DecimalSign | undefined;
}
export type CsvContext = TimeContext & Language;

/** "03/04/2024", but not "04/04/2024", which is one day in either order. */
const AMBIGUOUS_DAY = /^(?!(\d+)[/-]\1[/-])\d{1,2}([/-])\d{1,2}\2\d{4}\b/;

type Configured = Pick<SchemaProperty, 'property_config'>;

/** A property that shows the month first may just never have been set. */
export const assumedOrder = ({ property_config }: Configured, language?: Language): DayOrder =>
  normalizeDateConfig(property_config).date_format === 'day_month_year' ? 'day first' : dayOrderOf(language?.locale);

/** What comes first in a column's dates, the day or the month. */
export function readDayOrder(property: Configured, texts: readonly string[], language?: Language): DayOrder {
  const order = findDayOrder(texts.map(withFullYears));
  return order === 'unknown' ? assumedOrder(property, language) : order;
}

/** Tells how a column's dates were read if nothing in it shows what comes first, the day or the month. */
export function describeAssumedOrder(
  column: string,
  property: SchemaProperty,
  texts: readonly string[],
  language?: Language,
): string | null {
  const dates = texts.map(withFullYears);
  const example = dates.findIndex((text) => AMBIGUOUS_DAY.test(text));
  if (example === -1 || findDayOrder(dates) !== 'unknown') return null;
  const order = assumedOrder(property, language) === 'day first' ? 'day/month/year' : 'month/day/year';
  return `Dates in ${column}, such as ${texts[example]}, were read as ${order}`;
}

/** Reads dates as exports hold them and as spreadsheets write them. `texts` gives the whole column. */
export function compileDateTextReader(
  property: SchemaProperty,
  texts: () => readonly string[],
  context: CsvContext,
): (text: string) => PropertyValue {
  const config = normalizeDateConfig(property.property_config);
  const zone = zoneOfConfig(config, context);
  const readOwn = compileValueReader(property, context);
  const toStored = (moment: string) => {
    if (config.include_time) return readOwn(moment);
    // Spreadsheets often give a day the time of midnight.
    const day = toDateInputValue(moment, config, context);
    return isBareDay(moment) || readInstant(day, zone) === readInstant(moment, zone) ? day : moment;
  };
  let order: DayOrder | undefined;
  const readWritten = memoizeByText((text) => {
    order ??= readDayOrder(property, texts(), context);
    const date = readDate(withFullYears(text), order, zone);
    if (!date) return undefined;
    return date.end ? { start: toStored(date.start), end: toStored(date.end) } : toStored(date.start);
  });
  return (text) => readOwn(text) ?? (text.trim() === '' ? undefined : readWritten(text));
}
