/*
 * Renders the body of a dashboard widget, with one component for each widget type.
 * `WIDGET_CONTENTS` maps the type to its component, and all of them take the same widget, rows and
 * properties. Each resolves the property ids stored in the widget against the current properties,
 * reduces the rows to a few entries and shows those. Table, board, calendar and timeline share
 * `Lines` for their rows, while metric and chart show computed values.
 */
import type { ComponentType } from 'react';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { nonEmptyText } from '../../../shared/json';
import { OptionPill } from '../../cells/options/OptionPill';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { buildBoardColumns } from '../../engine/layouts/board';
import { buildChartSeries, formatCount, readChartSettings } from '../../engine/layouts/charts';
import {
  compileDayReader,
  compileDayTimeReader,
  compileSpanReader,
  compileTextWithinDay,
  type Day,
  formatDay,
} from '../../engine/layouts/days';
import { type DashboardWidget, getPreviewProperties } from '../../engine/layouts/viewFormats';
import { computeColumnCalculation } from '../../engine/query/calculations';
import { findPlacingDate, getBoardGroupProperties } from '../../engine/values/propertyLists';
import { toPositiveInteger } from '../../engine/values/values';
import cards from '../cards/cards.module.css';
import { RowButton } from '../cards/RowList';
import { countText, previewTextOf, useCurrentTexts, viewTitleProperty } from '../cards/rowText';
import styles from './dashboard.module.css';
import type { WidgetType } from './widgets';

export interface WidgetProps {
  widget: DashboardWidget;
  rows: readonly DatabaseRow[];
  properties: readonly SchemaProperty[];
}

/**
 * Groups past this number are not drawn but counted in a line below the columns.
 */
const BOARD_COLUMN_COUNT = 4;

/**
 * The widget's own limit wins if it converts to a positive integer; otherwise the fallback of the
 * calling component applies.
 */
const limitOf = ({ limit }: DashboardWidget, fallback: number) => toPositiveInteger(limit) ?? fallback;
/**
 * Undefined for an id that is unset or whose property is gone, so callers need a fallback.
 */
const byId = (properties: readonly SchemaProperty[], id: unknown) =>
  properties.find(({ property_id }) => property_id === id);
const dayText = (day: Day | null) => (day === null ? 'No date' : formatDay(day, 'short'));

/**
 * Rows without a day are dropped before the cut, so they do not use up the limit: days 5, none, 3
 * and 4 with a limit of 2 give 3 and 4. Rows with equal days keep their given order. Sorting in
 * place is fine here, as `map` and `filter` have already made a new array.
 */
function earliest(rows: readonly DatabaseRow[], property: SchemaProperty | null, limit: number) {
  const readDay = compileDayTimeReader(property);
  return rows
    .map((row) => ({ row, day: readDay(row) }))
    .filter((entry): entry is { row: DatabaseRow; day: Day } => entry.day !== null)
    .sort((one, other) => one.day - other.day)
    .slice(0, limit);
}

interface LinesProps extends Pick<WidgetProps, 'properties'> {
  lines: ReadonlyArray<{ row: DatabaseRow; detail?: string }>;
  emptyText: string;
}

function Lines({ lines, properties, emptyText }: LinesProps) {
  if (lines.length === 0) return <p className={cards.empty}>{emptyText}</p>;
  const titleProperty = viewTitleProperty(properties);
  return lines.map(({ row, detail }) => (
    <RowButton key={row.id} row={row} titleProperty={titleProperty} detail={detail} />
  ));
}

function Metric({ widget, rows, properties }: WidgetProps) {
  const property = byId(properties, widget.property_id);
  // Without a property to calculate on, the metric is the number of rows, and its empty label
  // turns into "Pages" below. With one, a missing metric name means 'sum'.
  const result = property
    ? computeColumnCalculation(rows, property, nonEmptyText(widget.metric) ?? 'sum', ON_DEVICE)
    : { value: formatCount(rows.length), label: '', note: '' };
  return (
    <p className={styles.metric}>
      <strong>{result?.value || '0'}</strong>
      {[result?.label || 'Pages', result?.note].filter(Boolean).join(', ')}
    </p>
  );
}

function Table({ widget, rows, properties }: WidgetProps) {
  useCurrentTexts();
  const previews = getPreviewProperties(properties, widget);
  // Dates get the short day format and "No date" when missing; other empty values read "Empty", so
  // each preview keeps its place in the joined detail.
  const textOf = (row: DatabaseRow, property: SchemaProperty) =>
    property.property_type === 'date'
      ? dayText(compileDayReader(property)(row))
      : previewTextOf(row, property, 48) || 'Empty';
  // Cut first, so that texts are built only for the rows shown.
  const lines = rows
    .slice(0, limitOf(widget, 5))
    .map((row) => ({ row, detail: previews.map((property) => textOf(row, property)).join(' · ') }));
  return <Lines lines={lines} properties={properties} emptyText="No rows" />;
}

function Board({ widget, rows, properties }: WidgetProps) {
  // Falls back to the first property that a board can group by when the stored one is not found.
  const group = byId(properties, widget.group_by_property) ?? getBoardGroupProperties(properties)[0];
  const all = buildBoardColumns(rows, group, { show_empty_groups: false });
  const columns = all.slice(0, BOARD_COLUMN_COUNT);
  // With six groups, four become columns and the other two names go into the tooltip of the "more"
  // line. A column's heading counts all its rows, even though only the first few are listed.
  const otherNames = all.slice(BOARD_COLUMN_COUNT).map(({ name }) => name);
  if (columns.length === 0) return <p className={cards.empty}>No groups</p>;
  return (
    <>
      <div className={styles.columns}>
        {columns.map((column) => (
          <div key={column.id} className={styles.column}>
            <h5>
              <OptionPill name={column.name} color={column.color} />
              {formatCount(column.rows.length)}
            </h5>
            <Lines
              lines={column.rows.slice(0, limitOf(widget, 4)).map((row) => ({ row }))}
              properties={properties}
              emptyText="No rows"
            />
          </div>
        ))}
      </div>
      {otherNames.length > 0 && (
        <p className={styles.more} title={otherNames.join(', ')}>
          {countText(otherNames.length, 'more group')}
        </p>
      )}
    </>
  );
}

function Calendar({ widget, rows, properties }: WidgetProps) {
  const date = findPlacingDate(properties, widget.date_property);
  const timeOf = compileTextWithinDay(date);
  // `trim` removes the space left behind the day when `timeOf` gives an empty text.
  const lines = earliest(rows, date, limitOf(widget, 5)).map(({ row, day }) => ({
    row,
    detail: `${dayText(day)} ${timeOf(row)}`.trim(),
  }));
  return <Lines lines={lines} properties={properties} emptyText="No dated rows" />;
}

function Timeline({ widget, rows, properties }: WidgetProps) {
  const start = findPlacingDate(properties, widget.start_date_property);
  // Without an end property the start property serves as both ends. A row whose span cannot be
  // read falls back to its start day in the same way, so its detail shows that day twice.
  const readSpan = compileSpanReader(start, byId(properties, widget.end_date_property) ?? start);
  const lines = earliest(rows, start, limitOf(widget, 5)).map(({ row, day }) => ({
    row,
    detail: `${dayText(day)} - ${dayText(readSpan(row)?.end ?? day)}`,
  }));
  return <Lines lines={lines} properties={properties} emptyText="No timeline rows" />;
}

function Chart({ widget, rows, properties }: WidgetProps) {
  const { groupProperty, measureProperty, aggregation } = readChartSettings(widget, properties);
  // The limit goes into building the series, so nothing is cut afterwards.
  const series = buildChartSeries(
    rows,
    groupProperty,
    { measureProperty, aggregation, limit: limitOf(widget, 6) },
    ON_DEVICE,
  );
  if (series.length === 0) return <p className={cards.empty}>No chart data</p>;
  // Bars are at least 8% wide to stay visible: a value at 2% is drawn at 8%, while its text still
  // shows the real figure.
  return (
    <ul className={styles.bars}>
      {series.map(({ id, label, text, percentage }) => (
        <li key={id}>
          <span title={label}>{label}</span>
          <span className={styles.track}>
            <span style={{ width: `${Math.max(8, percentage)}%` }} />
          </span>
          <span>{text}</span>
        </li>
      ))}
    </ul>
  );
}

/**
 * The `Record` over `WidgetType` makes the compiler demand an entry here for each widget type, so
 * the lookup in the card needs no fallback.
 */
export const WIDGET_CONTENTS: Record<WidgetType, ComponentType<WidgetProps>> = {
  metric: Metric,
  table: Table,
  board: Board,
  calendar: Calendar,
  timeline: Timeline,
  chart: Chart,
};
