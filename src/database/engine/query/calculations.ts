/*
 * Computes the figure in the footer of a table column, along with its label and, where values had
 * to be left out, a note. The list of calculations decides which ids exist and which types they
 * are offered for. Totals of numbers take one path, which reads amounts and feeds them to a Tally;
 * counts, percentages and dates take the other, through calculate. Both read cells with an
 * accessor compiled once per property.
 */
import type { DatabaseRow, KnownPropertyType, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { compileDateReader } from '../dates/dates';
import { readAmounts, uncountedText } from '../values/amounts';
import { Tally } from '../values/figures';
import { compileDateFormat, formatResult } from '../values/format';
import { CHECKBOX_TYPES, DATE_TYPES, measureOf, NUMBER_TYPES } from '../values/propertyTypes';
import { compileAccessor, isEmptyValue, toNumberValue } from '../values/values';

interface ColumnCalculation {
  id: string;
  label: string;
  /** Left out when the calculation is offered for every type. */
  types?: readonly KnownPropertyType[];
}

/**
 * Stands apart because it is also the answer for an unknown id.
 */
const NONE = { id: 'none', label: 'None' } as const;

/** What the footer of a table column can show. */
export const COLUMN_CALCULATIONS = [
  NONE,
  { id: 'count_all', label: 'Count all' },
  { id: 'count_values', label: 'Count values' },
  { id: 'count_empty', label: 'Count empty' },
  { id: 'percent_not_empty', label: 'Percent not empty' },
  { id: 'sum', label: 'Sum', types: NUMBER_TYPES },
  { id: 'average', label: 'Average', types: NUMBER_TYPES },
  { id: 'min', label: 'Min', types: NUMBER_TYPES },
  { id: 'max', label: 'Max', types: NUMBER_TYPES },
  { id: 'range', label: 'Range', types: NUMBER_TYPES },
  { id: 'checked', label: 'Checked', types: CHECKBOX_TYPES },
  { id: 'unchecked', label: 'Unchecked', types: CHECKBOX_TYPES },
  { id: 'percent_checked', label: 'Percent checked', types: CHECKBOX_TYPES },
  { id: 'earliest', label: 'Earliest', types: DATE_TYPES },
  { id: 'latest', label: 'Latest', types: DATE_TYPES },
  { id: 'date_range', label: 'Date range', types: DATE_TYPES },
] as const satisfies readonly ColumnCalculation[];

export type ColumnCalculationId = (typeof COLUMN_CALCULATIONS)[number]['id'];

export function getColumnCalculation(id: string | null | undefined): (typeof COLUMN_CALCULATIONS)[number] {
  // Comparing the ids of the entries makes null, an outdated id or a name like constructor end at
  // NONE.
  return COLUMN_CALCULATIONS.find((calculation) => calculation.id === id) ?? NONE;
}

export function getCalculationOptions(property: SchemaProperty): Array<(typeof COLUMN_CALCULATIONS)[number]> {
  const type = property.property_type;
  // The wider parameter type is needed because some of the literal entries have no types field to
  // ask for.
  return COLUMN_CALCULATIONS.filter((calculation: ColumnCalculation) => {
    return !calculation.types || calculation.types.some((known) => known === type);
  });
}

export interface ColumnCalculationResult {
  label: string;
  /** Display text; empty when the column has nothing to calculate with. */
  value: string;
  /** What the value leaves out. */
  note?: string;
}

export function computeColumnCalculation(
  rows: readonly DatabaseRow[],
  property: SchemaProperty,
  calculationId: string | null | undefined = 'none',
  context: TimeContext,
): ColumnCalculationResult | null {
  // Null as a result means that no calculation is chosen; a result with an empty value means that
  // one is chosen but found nothing.
  const { id, label } = getColumnCalculation(calculationId);
  if (id === 'none') return null;
  // The check also narrows the id: calculate gets the ids that are no totals, and the lines below
  // can use the id as the name of a Tally field.
  if (!isOneOf(TOTALS, id)) return { label, value: calculate(id, rows, property, context) };
  const { numbers, uncounted } = readAmounts(rows.map(compileAccessor(property)));
  // The single numbers go along for an average alone, as its decimals depend on how fine they are.
  const averaged = id === 'average' ? numbers : undefined;
  // Without a number the value is empty, so a column of blanks does not claim a sum of 0.
  const value = numbers.length === 0 ? '' : formatResult(Tally.of(numbers)[id], property, averaged);
  // Spreading false adds nothing, so the note is absent when every value was counted.
  return { label, value, ...(uncounted > 0 && { note: uncountedText(uncounted) }) };
}

/**
 * These ids double as field names of a Tally, so a new one needs a field of that name. The
 * constant may stand below its use because it is read when the function runs, after the module has
 * loaded.
 */
const TOTALS = ['sum', 'average', 'min', 'max', 'range'] as const;

/**
 * The id type leaves out what the caller has handled, so the switch covers the rest. An id added
 * to the list without a case here ends in a path without a return value, which strict null checks
 * report.
 */
function calculate(
  id: Exclude<ColumnCalculationId, 'none' | (typeof TOTALS)[number]>,
  rows: readonly DatabaseRow[],
  property: SchemaProperty,
  context: TimeContext,
): string {
  const type = property.property_type;
  const readTyped = compileAccessor(property);
  const isFilled = (row: DatabaseRow) => !isEmptyValue(readTyped(row));
  const isChecked = (row: DatabaseRow) => Boolean(readTyped(row));
  // Any filled text would pass as checked, so the three checkbox calculations give an empty text
  // for other types.
  const isCheckbox = measureOf(type) === 'checkbox';
  switch (id) {
    case 'count_all':
      return String(rows.length);
    case 'count_values':
      return String(countWhere(rows, isFilled));
    case 'count_empty':
      // Counted as the remainder, so that filled and empty rows add up to all rows.
      return String(rows.length - countWhere(rows, isFilled));
    case 'percent_not_empty':
      return percent(countWhere(rows, isFilled), rows.length);
    case 'checked':
      return isCheckbox ? String(countWhere(rows, isChecked)) : '';
    case 'unchecked':
      // A missing value counts as unchecked: true, false and null give 2 here and 33% checked.
      return isCheckbox ? String(rows.length - countWhere(rows, isChecked)) : '';
    case 'percent_checked':
      return isCheckbox ? percent(countWhere(rows, isChecked), rows.length) : '';
    case 'earliest':
    case 'latest':
    case 'date_range': {
      const { count, min, max } = tallyDates(rows, property, context);
      if (count === 0) return '';
      // The overrides come after the spread and win, while other settings of the property, such as
      // its time zone, stay in force.
      const format = compileDateFormat(
        { ...property.property_config, date_format: 'full', include_time: false },
        context,
      );
      const earliest = format(new Date(min));
      const latest = format(new Date(max));
      // The texts are compared, not the instants, so two times on one day show a single date.
      if (id === 'date_range') return earliest === latest ? earliest : `${earliest} - ${latest}`;
      return id === 'earliest' ? earliest : latest;
    }
  }
}

function countWhere(rows: readonly DatabaseRow[], matches: (row: DatabaseRow) => boolean): number {
  let count = 0;
  for (const row of rows) if (matches(row)) count += 1;
  return count;
}

function percent(part: number, whole: number): string {
  // Without the check, no rows would give 0 / 0 and show NaN%.
  return `${whole === 0 ? 0 : Math.round((part / whole) * 100)}%`;
}

/** From the earliest start to the latest end. */
function tallyDates(rows: readonly DatabaseRow[], property: SchemaProperty, context: TimeContext): Tally {
  const read = compileAccessor(property);
  const toInstant = compileDateReader(property, context);
  const tally = new Tally();
  const add = (edge: unknown) => {
    // A number would parse as a timestamp, but is not a date.
    const instant = toNumberValue(edge) === null ? toInstant(edge) : Number.NaN;
    // Text that is no date, such as 'soon', gives NaN and stays out of the count as well.
    if (!Number.isNaN(instant)) tally.add(instant);
  };
  for (const row of rows) {
    const value = read(row);
    // A range is added twice, by its start and by its end: January 2 to 9 next to January 5 makes
    // January 9 the latest. The count is thus one of edges, not rows, which is enough to see
    // whether there are any.
    add(value);
    if (isRecord(value) && value.end) add(value.end);
  }
  return tally;
}
