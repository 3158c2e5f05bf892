import type {
  DatabaseRow,
  KnownPropertyType,
  PropertyValue,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { compileDateReader } from '../dates/dates';
import { compileDateFormat, formatNumberValue } from '../values/format';
import { kindOf, typesHolding } from '../values/propertyTypes';
import {
  type Accessor,
  compileAccessor,
  compileRawAccessor,
  isEmptyValue,
  isRowField,
  toNumberValue,
} from '../values/values';

interface ColumnCalculation {
  id: string;
  label: string;
  /** Left out when the calculation is offered for every type. */
  types?: readonly KnownPropertyType[];
}

const number = typesHolding('number');
const checkbox = typesHolding('checkbox');
const dates = typesHolding('date', 'time');
const NONE = { id: 'none', label: 'None' } as const;

/** What the footer of a table column can show. */
export const COLUMN_CALCULATIONS = [
  NONE,
  { id: 'count_all', label: 'Count all' },
  { id: 'count_values', label: 'Count values' },
  { id: 'count_empty', label: 'Count empty' },
  { id: 'percent_not_empty', label: 'Percent not empty' },
  { id: 'sum', label: 'Sum', types: number },
  { id: 'average', label: 'Average', types: number },
  { id: 'min', label: 'Min', types: number },
  { id: 'max', label: 'Max', types: number },
  { id: 'range', label: 'Range', types: number },
  { id: 'checked', label: 'Checked', types: checkbox },
  { id: 'unchecked', label: 'Unchecked', types: checkbox },
  { id: 'percent_checked', label: 'Percent checked', types: checkbox },
  { id: 'earliest', label: 'Earliest', types: dates },
  { id: 'latest', label: 'Latest', types: dates },
  { id: 'date_range', label: 'Date range', types: dates },
] as const satisfies readonly ColumnCalculation[];

export type ColumnCalculationId = (typeof COLUMN_CALCULATIONS)[number]['id'];

export function getColumnCalculation(id: string | null | undefined): (typeof COLUMN_CALCULATIONS)[number] {
  return COLUMN_CALCULATIONS.find((calculation) => calculation.id === id) ?? NONE;
}

export function getCalculationOptions(property: SchemaProperty): Array<(typeof COLUMN_CALCULATIONS)[number]> {
  const type = property.property_type;
  return COLUMN_CALCULATIONS.filter((calculation: ColumnCalculation) => {
    return !calculation.types || calculation.types.some((known) => known === type);
  });
}

export interface ColumnCalculationResult {
  label: string;
  /** Display text; empty when the column has nothing to calculate with. */
  value: string;
}

export function computeColumnCalculation(
  rows: readonly DatabaseRow[],
  property: SchemaProperty,
  calculationId: string | null | undefined = 'none',
  context?: TimeContext,
): ColumnCalculationResult | null {
  const { id, label } = getColumnCalculation(calculationId);
  if (id === 'none') return null;
  return { label, value: calculate(id, rows, property, context) };
}

function calculate(
  id: Exclude<ColumnCalculationId, 'none'>,
  rows: readonly DatabaseRow[],
  property: SchemaProperty,
  context: TimeContext | undefined,
): string {
  const type = property.property_type;
  const readTyped = compileAccessor(property);
  const isFilled = (row: DatabaseRow) => !isEmptyValue(readTyped(row));
  const isChecked = (row: DatabaseRow) => Boolean(readTyped(row));
  const read = isRowField(type) ? readTyped : compileRawAccessor(property);
  const isCheckbox = kindOf(type) === 'checkbox';
  switch (id) {
    case 'count_all':
      return String(rows.length);
    case 'count_values':
      return String(countWhere(rows, isFilled));
    case 'count_empty':
      return String(rows.length - countWhere(rows, isFilled));
    case 'percent_not_empty':
      return percent(countWhere(rows, isFilled), rows.length);
    case 'checked':
      return isCheckbox ? String(countWhere(rows, isChecked)) : '';
    case 'unchecked':
      return isCheckbox ? String(rows.length - countWhere(rows, isChecked)) : '';
    case 'percent_checked':
      return isCheckbox ? percent(countWhere(rows, isChecked), rows.length) : '';
    case 'earliest':
    case 'latest':
    case 'date_range': {
      const toInstant = compileDateReader(property, context);
      // A number would parse as a timestamp, but is not a date.
      const { count, min, max } = totals(rows, read, (value) =>
        toNumberValue(value) === null ? toInstant(value) : Number.NaN,
      );
      if (count === 0) return '';
      const format = compileDateFormat(
        { ...property.property_config, date_format: 'full', include_time: false },
        context,
      );
      const earliest = format(new Date(min));
      const latest = format(new Date(max));
      if (id === 'date_range') return earliest === latest ? earliest : `${earliest} - ${latest}`;
      return id === 'earliest' ? earliest : latest;
    }
    default: {
      const { count, sum, min, max } = totals(rows, read, readNumber);
      if (count === 0) return '';
      const results = { sum, average: sum / count, min, max, range: max - min };
      return formatResult(results[id], property);
    }
  }
}

function countWhere(rows: readonly DatabaseRow[], matches: (row: DatabaseRow) => boolean): number {
  let count = 0;
  for (const row of rows) if (matches(row)) count += 1;
  return count;
}

function percent(part: number, whole: number): string {
  return `${whole === 0 ? 0 : Math.round((part / whole) * 100)}%`;
}

/** Booleans are not counted as numbers. */
function readNumber(value: PropertyValue): number {
  return typeof value === 'boolean' ? Number.NaN : (toNumberValue(value) ?? Number.NaN);
}

function totals(rows: readonly DatabaseRow[], read: Accessor, toNumber: (value: PropertyValue) => number) {
  let count = 0;
  let sum = 0;
  let min = Number.POSITIVE_INFINITY;
  let max = Number.NEGATIVE_INFINITY;
  for (const row of rows) {
    const number = toNumber(read(row));
    if (Number.isNaN(number)) continue;
    count += 1;
    sum += number;
    if (number < min) min = number;
    if (number > max) max = number;
  }
  return { count, sum, min, max };
}

/** A number that was computed from a property's values, as that property writes numbers. */
export const formatResult = (result: number, { property_config }: SchemaProperty): string =>
  formatNumberValue(result, property_config);
