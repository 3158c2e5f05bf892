import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { addCalendarDays } from '../../engine/dates/dates';
import { getColorProperty, getRowDescriptionText } from '../../engine/layouts/cards';
import { compileDayTimeReader, dateOfDay, parseDay, zoneOfProperty } from '../../engine/layouts/days';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import {
  buildTimelineDateUpdates,
  cascadeDependencyShift,
  type DependencyDateUpdate,
  type DependencyEdge,
} from '../../engine/layouts/timeline';
import { getTimelineScale, storedIds } from '../../engine/layouts/viewFormats';
import {
  firstOfTypes,
  getCheckboxProperties,
  getDateProperties,
  getTimelineGroupProperties,
} from '../../engine/values/propertyLists';
import { compileAccessor } from '../../engine/values/values';
import { viewTitleProperty } from '../shared/rowText';

export function readTimelineSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  const find = (key: string, among = schema) => among.find(({ property_id }) => property_id === format[key]);
  const dates = getDateProperties(schema);
  const start = find('start_date_property') ?? firstOfTypes(schema, ['date', 'created_time']);
  const end = find('end_date_property') ?? start;
  const baselineStart =
    format.show_timeline_baseline === false ? undefined : find('baseline_start_date_property', dates);
  return {
    title: viewTitleProperty(schema),
    start,
    end,
    /** Created and edited times are not ours to move. */
    canMove: start?.property_type === 'date' && end?.property_type === 'date',
    baselineStart,
    baselineEnd: find('baseline_end_date_property', dates) ?? baselineStart,
    color: getColorProperty(schema, format),
    milestone: find('milestone_property', getCheckboxProperties(schema)),
    group: find('timeline_group_by_property', getTimelineGroupProperties(schema)),
    collapsedGroups: storedIds(format.collapsed_timeline_groups),
    previews: getCardProperties('timeline', schema, format),
    scale: getTimelineScale(format),
    focusDay: parseDay(format.timeline_focus_date),
    showDependencies: format.show_timeline_dependencies !== false,
    showCriticalPath: Boolean(format.show_critical_path),
    cascades: format.cascade_dependencies === true,
  };
}

export type TimelineSettings = ReturnType<typeof readTimelineSettings>;

/** In days, with the time of day as the fraction. */
export interface DaySpan {
  start: number;
  end: number;
}

export interface Bar extends DaySpan {
  row: DatabaseRow;
  baseline: DaySpan | null;
}

function compileSpanReader(startProperty?: SchemaProperty | null, endProperty?: SchemaProperty | null) {
  const readStart = compileDayTimeReader(startProperty);
  const readEnd = compileDayTimeReader(endProperty, 'end');
  // A start can be a range of its own, which counts until the row has a value in the end property.
  const readRange = compileDayTimeReader(startProperty, 'end');
  return (row: DatabaseRow): DaySpan | null => {
    const start = readStart(row);
    return start === null ? null : { start, end: Math.max(start, readEnd(row) ?? readRange(row) ?? start) };
  };
}

/** Makes one bar for each row with a start. A row that did not change keeps its bar, so that its line is not rendered. */
export function createBarBuilder(settings: TimelineSettings): (rows: readonly DatabaseRow[]) => Bar[] {
  const readSpan = compileSpanReader(settings.start, settings.end);
  const readBaseline = compileSpanReader(settings.baselineStart, settings.baselineEnd);
  const known = new WeakMap<DatabaseRow, Bar>();
  return (rows) => {
    const bars: Bar[] = [];
    for (const row of rows) {
      let bar = known.get(row);
      const span = bar ? null : readSpan(row);
      if (span) {
        bar = { row, start: span.start, end: span.end, baseline: readBaseline(row) };
        known.set(row, bar);
      }
      if (bar) bars.push(bar);
    }
    return bars;
  };
}

export type TimelineLine = { id: string; height: number } & (
  | { kind: 'bar'; bar: Bar }
  | { kind: 'group'; key: string; label: string; count: number; isCollapsed: boolean }
);

/** In pixels; they must match the style sheet. */
const HEIGHTS = { group: 32, titleAndDates: 50, description: 18, preview: 22 };
const EMPTY_GROUP_KEY = '__empty__';

/** Which group a row belongs to. */
export function compileGroupKey(group: SchemaProperty): (row: DatabaseRow) => string {
  const read = compileAccessor(group);
  return (row) => {
    const [first] = [read(row)].flat();
    return String((isRecord(first) ? first.name || first.value || first.email : first) || EMPTY_GROUP_KEY);
  };
}

/** The lines from top to bottom: the bars, under the headers of their groups. */
export function buildLines(
  bars: readonly Bar[],
  { group, collapsedGroups, previews }: TimelineSettings,
): TimelineLine[] {
  const baseHeight = HEIGHTS.titleAndDates + previews.length * HEIGHTS.preview;
  const toLine = (bar: Bar): TimelineLine => ({
    kind: 'bar',
    id: bar.row.id,
    height: baseHeight + (getRowDescriptionText(bar.row) ? HEIGHTS.description : 0),
    bar,
  });
  if (!group) return bars.map(toLine);

  const readKey = compileGroupKey(group);
  const groups = new Map<string, Bar[]>();
  for (const bar of bars) {
    const key = readKey(bar.row);
    const members = groups.get(key);
    if (members) members.push(bar);
    else groups.set(key, [bar]);
  }
  return [...groups].flatMap(([key, members]): TimelineLine[] => {
    const isCollapsed = collapsedGroups.includes(key);
    const label = key === EMPTY_GROUP_KEY ? `No ${group.property_name}` : key;
    const header = { id: `group ${key}`, height: HEIGHTS.group, key, label, count: members.length, isCollapsed };
    return [{ kind: 'group', ...header }, ...(isCollapsed ? [] : members.map(toLine))];
  });
}

export const BAR_DRAG_MODES = ['move', 'resize-start', 'resize-end'] as const;

export interface BarDrag {
  rowId: string;
  mode: (typeof BAR_DRAG_MODES)[number];
  /** Whole days, so that the time of day stays. */
  days: number;
}

/** A bar's days after a drag. One edge never passes the other. */
export function draggedSpan({ start, end }: DaySpan, { mode, days }: Pick<BarDrag, 'mode' | 'days'>): DaySpan {
  if (mode === 'move') return { start: start + days, end: end + days };
  if (mode === 'resize-start') return { start: Math.min(end, start + days), end };
  return { start, end: Math.max(start, end + days) };
}

/** What a drop stores: the dragged row first, then the rows that follow it. */
export function planBarDrop(
  drag: BarDrag,
  bars: readonly Bar[],
  edges: readonly DependencyEdge[],
  settings: TimelineSettings,
): DependencyDateUpdate[] {
  const barsById = new Map(bars.map((bar) => [bar.row.id, bar]));
  const bar = barsById.get(drag.rowId);
  if (!bar || !settings.start) return [];
  const { start, end } = draggedSpan(bar, drag);
  if (start === bar.start && end === bar.end) return [];
  const zone = zoneOfProperty(settings.start);
  const target = { startPropertyId: settings.start.property_id, endPropertyId: settings.end?.property_id, zone };
  const dates = { nextStartDate: dateOfDay(start, zone), nextEndDate: dateOfDay(end, zone) };
  const dependents = cascadeDependencyShift({
    ...target,
    rows: bars.map(({ row }) => row),
    dependencyEdges: edges,
    rootRowId: drag.rowId,
    dayOffset: settings.cascades ? Math.round(end - bar.end) : 0,
    getDateValue: (row, edge) => dateOfDay(barsById.get(row.id)?.[edge] ?? 0, zone),
    addDays: (date, days) => addCalendarDays(date, days, zone),
  });
  return [
    { rowId: drag.rowId, propertyUpdates: buildTimelineDateUpdates({ ...target, ...dates, row: bar.row }) },
    ...dependents,
  ];
}
