import { compileDateFormat } from '../../../src/database/engine/values/format';
import { kindOf } from '../../../src/database/engine/values/propertyTypes';
import { compileAccessor, formatUniqueIdValue } from '../../../src/database/engine/values/values';
import type { DatabaseRow, PropertyValue, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { isRecord } from '../../../src/shared/objects';

/** The keys that hold a record's visible text. Ids, URLs and settings are not searched. */
const SHOWN_KEYS = ['plain_text', 'name', 'email', 'address', 'title'];

function shownText(value: PropertyValue): string {
  if (Array.isArray(value)) return value.map(shownText).join(' ');
  if (!isRecord(value)) return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  if (value.type === 'unique_id') return formatUniqueIdValue(value);
  return SHOWN_KEYS.map((key) => shownText(value[key])).join(' ');
}

/** The text of one property; null for those that say nothing, or the same in every row. */
function compileText(property: SchemaProperty, time: TimeContext): ((row: DatabaseRow) => string) | null {
  const type = property.property_type;
  if (['checkbox', 'button', 'time', 'author'].includes(kindOf(type))) return null;
  const read = compileAccessor(property);
  if (type !== 'date') return (row) => shownText(read(row));
  const formats = ['full', 'year_month_day'].map((date_format) =>
    compileDateFormat({ ...property.property_config, date_format, include_time: false }, time),
  );
  return (row) => {
    const value = read(row);
    const ends = isRecord(value) ? [value.start, value.end] : [value];
    return ends.flatMap((end) => formats.map((format) => format(end))).join(' ');
  };
}

/** Whether a row shows the searched text in any of its properties, in any letter case. */
export function compileRowSearch(
  search: string,
  schema: SchemaProperty[],
  time: TimeContext,
): ((row: DatabaseRow) => boolean) | null {
  const wanted = search.trim().toLowerCase();
  if (wanted === '') return null;
  const texts = schema.map((property) => compileText(property, time)).filter((text) => text !== null);
  return (row) => texts.some((text) => text(row).toLowerCase().includes(wanted));
}
