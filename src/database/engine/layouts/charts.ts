/*
 * Turns database rows into the groups that a chart draws. readChartSettings resolves a stored view
 * format against the schema, and its result can be passed on as the options of buildChartSeries.
 * That function groups the rows by label, computes one value for each group, then filters, limits
 * and orders the groups. A label is also the identity of its group: it is the key while grouping,
 * the id of the entry and what hidden groups are matched by.
 */
import type {
  DatabaseRow,
  PropertyValue,
  SchemaProperty,
  TimeContext,
  ViewFormat,
} from '../../../shared/databaseTypes';
import { comparePropertyValues, compileOrderedAccessor, compileSortKey, type SortKey } from '../query/sort';
import { Tally } from '../values/figures';
import { formatResult } from '../values/format';
import { CHART_GROUP_TYPES, firstOfTypes, getChartGroupProperties, getNumberProperties } from '../values/propertyLists';
import { holdsTime, kindOf } from '../values/propertyTypes';
import { compileNumberReader, isEmptyValue } from '../values/values';
import { compileGroupText, nameOf } from '../values/valueText';
import { storedIds } from './viewFormats';

/**
 * All names but 'count' are also read as members of Tally, and stored formats are compared with
 * these values. A renamed one would no longer be recognized in a stored view, which then falls
 * back to the sum.
 */
export const CHART_AGGREGATIONS = { COUNT: 'count', SUM: 'sum', AVERAGE: 'average', MIN: 'min', MAX: 'max' } as const;
export const CHART_AGGREGATION_LABELS = { count: 'Count', sum: 'Sum', average: 'Average', min: 'Min', max: 'Max' };

/** The group palette, repeated when there are more groups. */
export const CHART_COLORS: readonly string[] = [
  '#1B2232',
  '#0891b2',
  '#16a34a',
  '#ca8a04',
  '#dc2626',
  '#9333ea',
  '#0f766e',
  '#ea580c',
  '#64748b',
  '#be185d',
  '#A11B20',
  '#65a30d',
];

/**
 * Rows without a value and values whose text is blank share this label. Leaving out undated rows
 * works by hiding it.
 */
const EMPTY = 'Empty';

export function getDefaultChartGroupProperty(schema: readonly SchemaProperty[]): SchemaProperty | null {
  return firstOfTypes(schema, CHART_GROUP_TYPES);
}

export const MAX_EXPORTED_CHART_ROWS = 100;
/**
 * The first step of adding a type: drawChart's table needs a drawing under the same name.
 */
export const CHART_TYPES = ['bar', 'line', 'pie'] as const;
export type ChartType = (typeof CHART_TYPES)[number];
export type ChartAggregation = keyof typeof CHART_AGGREGATION_LABELS;

const COUNTS = new Intl.NumberFormat('en-US');
export const formatCount = (count: number): string => COUNTS.format(count);

/** Writes a number of a chart as the property that it measures, or as a count of rows. */
const formatMeasure = (value: number, measured?: SchemaProperty | null, averaged?: readonly number[]): string =>
  measured ? formatResult(value, measured, averaged) : formatCount(value);

/** What a chart view or a dashboard's chart widget shows. */
export function readChartSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  // An empty id counts as not set. An id that is not among the groupable properties of the schema
  // falls back to the default property.
  const groupId = format.x_axis_property || format.group_by_property;
  const groupProperty =
    getChartGroupProperties(schema).find(({ property_id }) => property_id === groupId) ??
    getDefaultChartGroupProperty(schema);
  const measureProperty = getNumberProperties(schema).find(({ property_id }) => property_id === format.y_axis_property);
  const stored = Object.values(CHART_AGGREGATIONS).find((name) => name === format.y_axis_aggregation);
  // Without a number property there is nothing to add up, so a stored aggregation is ignored and
  // rows are counted.
  const aggregation: ChartAggregation = measureProperty ? (stored ?? 'sum') : 'count';
  const measure = measureProperty
    ? `${CHART_AGGREGATION_LABELS[aggregation]} of ${measureProperty.property_name}`
    : 'Page count';
  const type = CHART_TYPES.find((name) => name === format.chart_type) ?? 'bar';
  return {
    type,
    /** A line over time has no place for rows without a date. */
    omitUndated: type === 'line' && groupProperty !== null && holdsTime(groupProperty.property_type),
    groupProperty,
    measureProperty,
    aggregation,
    /** Writes the numbers along the axis; those of the groups come with them. */
    formatValue: (value: number): string => formatMeasure(value, aggregation === 'count' ? null : measureProperty),
    hiddenGroups: storedIds(format.hidden_chart_groups),
    omitZeroValues: format.omit_zero_values === true,
    showLegend: format.show_chart_legend !== false,
    caption: `${measure} by ${groupProperty?.property_name ?? 'Property'}`,
  };
}

export type ChartSettings = ReturnType<typeof readChartSettings>;

/** The groups of a row: one for each element of a list. */
function compileGroupLabels(property: SchemaProperty, time: TimeContext): (value: PropertyValue) => string[] {
  // Elements of a list are named one by one, while any other value is written as a whole. An empty
  // list takes the second way, so that each row has at least one label.
  const textOf = compileGroupText(property, time);
  const toLabel = (text: string) => text.trim() || EMPTY;
  return (value) =>
    Array.isArray(value) && value.length > 0
      ? value.map((element) => toLabel(nameOf(element)))
      : [isEmptyValue(value) ? EMPTY : toLabel(textOf(value))];
}

/**
 * Counting includes whatever is in the list, while the other aggregations skip all but finite
 * numbers: [2, null, 4] counts 3, but its minimum is 2. With no number left the result is 0.
 */
export function aggregateNumbers(values: readonly unknown[], aggregation: ChartAggregation = 'count'): number {
  if (aggregation === 'count') return values.length;
  const tally = new Tally();
  for (const value of values) if (typeof value === 'number' && Number.isFinite(value)) tally.add(value);
  return tally.count === 0 ? 0 : tally[aggregation];
}

export interface ChartSeriesEntry {
  id: string;
  label: string;
  value: number;
  /** The value as people read it. */
  text: string;
  /** The length of the bar, 0 to 100: the largest value fills it. */
  percentage: number;
  /**
   * A row with several tags is listed in several groups, so the counts can add up to more than the
   * number of rows.
   */
  rowIds: string[];
}

export interface ChartSeriesOptions {
  measureProperty?: SchemaProperty | null;
  aggregation?: ChartAggregation;
  /** Labels of the groups to leave out. */
  hiddenGroups?: readonly string[] | null;
  /**
   * Applies to the aggregated value: a group with 5 and -5 has the sum 0 and is left out.
   */
  omitZeroValues?: boolean;
  omitUndated?: boolean;
  /**
   * Null and 0 both mean no limit.
   */
  limit?: number | null;
}

interface Group {
  label: string;
  order: SortKey;
  rowIds: string[];
  /**
   * Can be shorter than rowIds, as rows without a number add nothing here.
   */
  measures: number[];
}

/**
 * The groups of a chart. Options and dates keep their own order, all others begin with the largest; rows without a value
 * come last. A limit keeps the largest groups.
 */
export function buildChartSeries(
  rows: readonly DatabaseRow[],
  groupProperty: SchemaProperty | null | undefined,
  options: ChartSeriesOptions = {},
  context: TimeContext,
): ChartSeriesEntry[] {
  if (!groupProperty) return [];
  const { measureProperty, hiddenGroups, omitZeroValues = false, limit } = options;
  const aggregation = options.aggregation ?? (measureProperty ? 'sum' : 'count');
  // Null when counting, which turns off reading the numbers and writes the value as a count. A
  // missing measure property has the same effect, whatever the aggregation.
  const measured = aggregation === 'count' ? null : measureProperty;
  const hidden = new Set(hiddenGroups);
  if (options.omitUndated) hidden.add(EMPTY);
  const groups = groupByLabel(rows, groupProperty, measured, context).filter(({ label }) => !hidden.has(label));

  const entries = groups
    .map((group) => ({
      group,
      value: measured ? aggregateNumbers(group.measures, aggregation) : group.rowIds.length,
    }))
    .filter(({ value }) => !omitZeroValues || value !== 0);
  // Sorted as a copy, because entries must keep the order in which the groups were first met.
  const bySize = [...entries].sort((a, b) => b.value - a.value);
  // Taken over all groups, the one without a value included. With a largest value of 5, a 3 gets
  // 60 and a -2 gets 0.
  const largest = bySize[0]?.value ?? 0;
  const kept = new Set(limit ? bySize.slice(0, limit) : bySize);
  // The sort is stable, which the order by size relies on: those groups share one constant key,
  // and only the empty group has null. Empty 5, B 3, A 2 becomes B, A, Empty. Groups with an order
  // of their own are sorted by their keys instead.
  return (hasOwnOrder(groupProperty) ? entries : bySize)
    .filter((entry) => kept.has(entry))
    .sort((a, b) => comparePropertyValues(a.group.order, b.group.order))
    .map(({ group, value }) => ({
      id: group.label,
      label: group.label,
      value,
      text: formatMeasure(value, measured, aggregation === 'average' ? group.measures : undefined),
      percentage: largest > 0 ? Math.max(0, (value / largest) * 100) : 0,
      rowIds: group.rowIds,
    }));
}

const hasOwnOrder = ({ property_type }: SchemaProperty): boolean =>
  ['option', 'options', 'date', 'checkbox'].includes(kindOf(property_type));

function groupByLabel(
  rows: readonly DatabaseRow[],
  property: SchemaProperty,
  measured: SchemaProperty | null | undefined,
  context: TimeContext,
): Group[] {
  const read = compileOrderedAccessor(property);
  const labelsOf = compileGroupLabels(property, context);
  const toOrder = compileGroupOrder(property, context);
  const readNumber = measured ? compileNumberReader(measured) : () => null;
  const groups = new Map<string, Group>();
  for (const row of rows) {
    const value = read(row);
    const number = readNumber(row);
    const labels = labelsOf(value);
    // The labels of one row are handled in a run, so comparing with the last id of a group is
    // enough to notice a repeated tag. For A, B, A the third label finds the row already at the
    // end of A, and its number is not added again either.
    for (const label of labels) {
      let group = groups.get(label);
      if (!group) {
        // The element that gave the label sets the order of the group; later rows do not change
        // it.
        const element = Array.isArray(value) ? value[labels.indexOf(label)] : value;
        group = { label, order: label === EMPTY ? null : toOrder(element), rowIds: [], measures: [] };
        groups.set(label, group);
      }
      // The same tag twice in one row counts once.
      if (group.rowIds.at(-1) === row.id) continue;
      group.rowIds.push(row.id);
      if (number !== null) group.measures.push(number);
    }
  }
  return [...groups.values()];
}

/** The sort key of a group; constant for types that are ordered by size. */
function compileGroupOrder(property: SchemaProperty, context: TimeContext): (value: PropertyValue) => SortKey {
  // The constant never reaches the empty group, whose key groupByLabel sets to null.
  if (!hasOwnOrder(property)) return () => 0;
  const type = property.property_type;
  // The key is asked for a single element of a list, so a type with several options is compiled as
  // one with a single option.
  return compileSortKey({ ...property, property_type: kindOf(type) === 'options' ? 'select' : type }, context);
}
