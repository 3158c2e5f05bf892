import { compileDateRangeFormat } from '../../../src/database/engine/values/format';
import { kindOf } from '../../../src/database/engine/values/propertyTypes';
import { compileAccessor } from '../../../src/database/engine/values/values';
import { compileValueText } from '../../../src/database/engine/values/valueText';
import type { DatabaseRow, PropertyValue, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { shownTexts } from '../../../src/shared/shownTexts';

const shownText = (value: PropertyValue): string => shownTexts(value).join('\n');

/** The text of one property; null for those that say nothing, or the same in every row. */
function compileText(property: SchemaProperty, time: TimeContext): ((row: DatabaseRow) => string) | null {
  const kind = kindOf(property.property_type);
  if (['checkbox', 'button', 'time', 'author'].includes(kind)) return null;
  const read = compileAccessor(property);
  if (!['number', 'date', 'result'].includes(kind)) return (row) => shownText(read(row));
  // Dates and figures are found as their cells show them, and also as people write them without looking.
  const shown = compileValueText(property, time);
  const days = ['full', 'day_month_year', 'year_month_day'].map((date_format) =>
    compileDateRangeFormat({ ...property.property_config, date_format, include_time: false }, time, true),
  );
  return (row) => {
    const value = read(row);
    return [shown, ...(kind === 'date' ? days : [shownText])].map((textOf) => textOf(value)).join('\n');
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
