/*
 * Turns rows, a schema and the stored view format into what a timeline draws, and a finished drag
 * back into property updates. The format is resolved once into settings, which then steer the
 * bars, the lines and the drop. Rows become bars, bars become lines with a height, and a drag is
 * measured in whole days against a bar. The drawn span and the stored dates share one clamping of
 * those days.
 */
import { scaleWithText } from '../../../kit/scaleWithText';
import type { DatabaseRow, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { getColorProperty, getRowDescriptionText } from '../../engine/layouts/cards';
import { compileDayReader, compileSpanReader, type DaySpan, parseDay } from '../../engine/layouts/days';
import { getCardProperties } from '../../engine/layouts/shownProperties';
import {
  type BarChange,
  changeBarDates,
  collectDependentRowIds,
  type DependencyDateUpdate,
  type DependencyEdge,
} from '../../engine/layouts/timeline';
import { getTimelineScale, storedIds } from '../../engine/layouts/viewFormats';
import {
  findPlacingDate,
  getCheckboxProperties,
  getDateProperties,
  getTimelineGroupProperties,
} from '../../engine/values/propertyLists';
import { compileAccessor } from '../../engine/values/values';
import { viewTitleProperty } from '../cards/rowText';

export function readTimelineSettings(format: ViewFormat, schema: readonly SchemaProperty[]) {
  // The stored value is a property id. Passing `among` narrows the candidates, so the id of a
  // property of an unsuitable type counts as not set.
  const find = (key: string, among = schema) => among.find(({ property_id }) => property_id === format[key]);
  const dates = getDateProperties(schema);
  const start = findPlacingDate(schema, format.start_date_property);
  // Without an end property the start property serves for both ends, so a bar then reads and
  // writes a single property.
  const end = find('end_date_property') ?? start;
  const baselineStart =
    format.show_timeline_baseline === false ? undefined : find('baseline_start_date_property', dates);
  // The switches differ in what a missing setting means: dependencies show unless it is exactly
  // `false`, the critical path needs a truthy value, and cascading needs exactly `true`.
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
    focusDay: parseDay(format.timeline_focus_date, 'local'),
    showDependencies: format.show_timeline_dependencies !== false,
    showCriticalPath: Boolean(format.show_critical_path),
    cascades: format.cascade_dependencies === true,
  };
}

export type TimelineSettings = ReturnType<typeof readTimelineSettings>;

export interface Bar extends DaySpan {
  row: DatabaseRow;
  baseline: DaySpan | null;
}

/** Makes one bar for each row with a start. A row that did not change keeps its bar, so that its line is not rendered. */
export function createBarBuilder(settings: TimelineSettings): (rows: readonly DatabaseRow[]) => Bar[] {
  // The readers are fixed here, and the bars kept below come from them. Other settings therefore
  // need a new builder, or rows would keep spans read from the former properties.
  const readSpan = compileSpanReader(settings.start, settings.end);
  const readBaseline = compileSpanReader(settings.baselineStart, settings.baselineEnd);
  // Keyed by the row object, not by its id: an edit has to arrive as a new object to get a new
  // bar. Weak keys let replaced rows go together with their bars.
  const known = new WeakMap<DatabaseRow, Bar>();
  return (rows) => {
    const bars: Bar[] = [];
    for (const row of rows) {
      let bar = known.get(row);
      // Only rows with a bar are remembered; one without a span is read again on each call.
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

/** In pixels at the usual text size; they must match the style sheet. */
const HEIGHTS = { group: 32, titleAndDates: 50, description: 18, preview: 22 };
/**
 * Compared with the stored collapsed groups as well, so another value here would open an empty
 * group that a user had collapsed.
 */
const EMPTY_GROUP_KEY = '__empty__';

/** Which group a row belongs to. */
export function compileGroupKey(group: SchemaProperty): (row: DatabaseRow) => string {
  const read = compileAccessor(group);
  return (row) => {
    // Wrapping and flattening treats a single value and a list alike, and a row with several
    // values goes to the group of its first: `['a', 'b']` gives `a`, and `[]` gives `undefined`.
    const [first] = [read(row)].flat();
    // With `||`, an empty string, 0 and `false` count as no value, as does a record without a
    // name, value or email.
    return String((isRecord(first) ? first.name || first.value || first.email : first) || EMPTY_GROUP_KEY);
  };
}

/** The lines from top to bottom: the bars, under the headers of their groups. */
export function buildLines(
  bars: readonly Bar[],
  { group, collapsedGroups, previews }: TimelineSettings,
): TimelineLine[] {
  // Every bar has room for all chosen previews, whether its row fills them or not. With two
  // previews that is 50 + 2 * 22 = 94, and 112 with a description, before scaling.
  const baseHeight = HEIGHTS.titleAndDates + previews.length * HEIGHTS.preview;
  const toLine = (bar: Bar): TimelineLine => ({
    kind: 'bar',
    id: bar.row.id,
    height: scaleWithText(baseHeight + (getRowDescriptionText(bar.row) ? HEIGHTS.description : 0)),
    bar,
  });
  if (!group) return bars.map(toLine);

  const readKey = compileGroupKey(group);
  // A `Map` keeps the order of insertion, so groups appear in the order of their first bars, and
  // the bars inside keep theirs.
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
    // The prefix keeps a header's id apart from those of the bars, which are plain row ids.
    // `count` includes the members that a collapsed group hides.
    const header = {
      id: `group ${key}`,
      height: scaleWithText(HEIGHTS.group),
      key,
      label,
      count: members.length,
      isCollapsed,
    };
    return [{ kind: 'group', ...header }, ...(isCollapsed ? [] : members.map(toLine))];
  });
}

/**
 * `satisfies` rejects a mode that `BarChange` does not know, while `as const` keeps the literal
 * types.
 */
export const BAR_DRAG_MODES = ['move', 'resize-start', 'resize-end'] as const satisfies BarChange['mode'][];

export interface BarDrag extends BarChange {
  rowId: string;
}

/** By how many days a drag moves an end of a bar, which never passes the other one. */
function daysOf({ start, end }: DaySpan, { mode, days }: BarChange): number {
  // For a bar from day 10 to 13 the length is 3: pulling the start by 5 gives 3, and pulling the
  // end by -5 gives -3, so the ends meet at most. Part of a day is cut off, so the ends cannot
  // cross by a fraction either.
  const length = Math.floor(end - start);
  if (mode === 'move') return days;
  return mode === 'resize-start' ? Math.min(days, length) : Math.max(days, -length);
}

/** A bar's days after a drag. */
export function draggedSpan(bar: DaySpan, change: BarChange): DaySpan {
  const days = daysOf(bar, change);
  return {
    start: bar.start + (change.mode === 'resize-end' ? 0 : days),
    end: bar.end + (change.mode === 'resize-start' ? 0 : days),
  };
}

/** What a drop stores: the dragged row first, then the rows that follow it. */
export function planBarDrop(
  drag: BarDrag,
  bars: readonly Bar[],
  edges: readonly DependencyEdge[],
  { start, end, cascades }: TimelineSettings,
): DependencyDateUpdate[] {
  const barsById = new Map(bars.map((bar) => [bar.row.id, bar]));
  const bar = barsById.get(drag.rowId);
  const days = bar ? daysOf(bar, drag) : 0;
  // A drag that is clamped to nothing stores nothing, and the rows that depend on it stay too.
  if (!bar || !start || !end || days === 0) return [];
  const update = (row: DatabaseRow, change: BarChange): DependencyDateUpdate => ({
    rowId: row.id,
    propertyUpdates: changeBarDates(row, start, end, change),
  });
  // An end before the start is drawn at the start, and pulled from there.
  const endDay = compileDayReader(end, 'end')(bar.row) ?? compileDayReader(start, 'end')(bar.row);
  // Say the stored end is day 7 and the bar is drawn to day 10: the offset is 3, so a pull by 2
  // stores a shift of 5 and ends on day 12, where the user let go.
  const offset = drag.mode === 'resize-end' && endDay !== null ? Math.floor(bar.end) - endDay : 0;
  // Moving only the start leaves the end in place, so nothing that follows has to shift.
  const followers = cascades && drag.mode !== 'resize-start' ? collectDependentRowIds(edges, drag.rowId) : [];
  // Followers move as a whole, even when the drag was a resize, and by the clamped days without
  // the offset, which concerns only the dragged row's stored end. Ids without a bar are skipped.
  return [
    update(bar.row, { mode: drag.mode, days: days + offset }),
    ...followers.flatMap((id) => barsById.get(id) ?? []).map(({ row }) => update(row, { mode: 'move', days })),
  ];
}
