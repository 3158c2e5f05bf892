import type { JsonRecord, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isOneOf, isRecord, ownValue } from '../../../shared/objects';
import { isSystemProperty } from '../rows/rows';
import {
  CHART_GROUP_TYPES,
  firstOfTypes,
  getFilesProperties,
  getNonTitleProperties,
  getPlaceProperties,
} from '../values/propertyLists';
import { kindOf, type ValueKind } from '../values/propertyTypes';
import { ROW_OPEN_MODES } from '../values/rowPages';

export const ROW_HEIGHTS = ['compact', 'medium', 'tall'] as const;
export const LIST_DENSITIES = ['compact', 'comfortable', 'spacious'] as const;
export const CARD_DISPLAYS = ['compact', 'full'] as const;
export const MOBILE_BOARD_LAYOUTS = ['scroll', 'paged'] as const;
export const CARD_SIZES = ['small', 'medium', 'large'] as const;
export const IMAGE_FITS = ['cover', 'contain'] as const;
export const TIMELINE_SCALES = ['day', 'week', 'month'] as const;
export const DASHBOARD_WIDGET_TYPES = ['metric', 'table', 'board', 'calendar', 'timeline', 'chart'] as const;

/** The default grouping types in order of preference; a place can be chosen but is never the default. */
export const VIEW_DEFAULT_GROUP_TYPES = CHART_GROUP_TYPES.filter((type) => type !== 'place');

export interface ViewProperties {
  titleProperty: SchemaProperty | null;
  selectionProperty: SchemaProperty | null;
  chartGroupProperty: SchemaProperty | null;
  primaryDateProperty: SchemaProperty | null;
  secondaryDateProperty: SchemaProperty | null;
  filesProperty: SchemaProperty | null;
  placeProperty: SchemaProperty | null;
  /** What people fill in, for the cards to choose from. */
  previewProperties: SchemaProperty[];
}

/** The properties that a new view is built around. */
export function pickViewProperties(schema: readonly SchemaProperty[]): ViewProperties {
  const holding = (kind: ValueKind) => schema.filter(({ property_type }) => kindOf(property_type) === kind);
  const dates = holding('date');
  return {
    titleProperty: firstOfTypes(schema, ['title']),
    selectionProperty: firstOfTypes(schema, ['status', 'select']),
    chartGroupProperty: firstOfTypes(schema, VIEW_DEFAULT_GROUP_TYPES),
    // Without a date, a view goes by the time when each page was made, until there is one.
    primaryDateProperty: dates[0] ?? null,
    secondaryDateProperty: dates[1] ?? null,
    filesProperty: getFilesProperties(schema)[0] ?? null,
    placeProperty: getPlaceProperties(schema)[0] ?? null,
    // Without its name beside it, the time when a page was made looks like a due date.
    previewProperties: getNonTitleProperties(schema).filter((property) => !isSystemProperty(property)),
  };
}

export function idOf(property: SchemaProperty | null | undefined): string | null {
  return property?.property_id ?? null;
}

export interface DashboardWidget extends JsonRecord {
  id: string;
  type: (typeof DASHBOARD_WIDGET_TYPES)[number];
  title: string;
  size: 'small' | 'medium' | 'large' | 'full';
}

export function getDefaultDashboardWidgets(schema: readonly SchemaProperty[]): DashboardWidget[] {
  const picked = pickViewProperties(schema);
  const start = idOf(picked.primaryDateProperty);
  return [
    {
      id: 'dashboard-widget-total-pages',
      type: 'metric',
      title: 'Total pages',
      size: 'small',
      metric: 'count_all',
    },
    {
      id: 'dashboard-widget-table',
      type: 'table',
      title: 'Table snapshot',
      size: 'large',
      limit: 5,
      preview_properties: picked.previewProperties.slice(0, 3).map((property) => property.property_id),
    },
    {
      id: 'dashboard-widget-board',
      type: 'board',
      title: 'Board snapshot',
      size: 'medium',
      group_by_property: idOf(picked.selectionProperty),
      limit: 4,
    },
    {
      id: 'dashboard-widget-calendar',
      type: 'calendar',
      title: 'Calendar snapshot',
      size: 'medium',
      date_property: start,
      limit: 5,
    },
    {
      id: 'dashboard-widget-timeline',
      type: 'timeline',
      title: 'Timeline snapshot',
      size: 'large',
      start_date_property: start,
      end_date_property: idOf(picked.secondaryDateProperty) ?? start,
      limit: 5,
    },
    {
      id: 'dashboard-widget-chart',
      type: 'chart',
      title: 'Chart snapshot',
      size: 'medium',
      chart_type: 'bar',
      x_axis_property: idOf(picked.chartGroupProperty),
      y_axis_property: null,
      y_axis_aggregation: 'count',
      limit: 6,
    },
  ];
}

type Reader<Value> = (format: ViewFormat | null | undefined) => Value;

function choice<Choice extends string>(key: string, choices: readonly Choice[], fallback: Choice): Reader<Choice> {
  return (format) => {
    const value = format?.[key];
    return isOneOf(choices, value) ? value : fallback;
  };
}

function unlessFalse(key: string): Reader<boolean> {
  return (format) => format?.[key] !== false;
}

export const getTableRowHeight = choice('row_height', ROW_HEIGHTS, 'medium');
export const getTableWrapCells: Reader<boolean> = (format) => format?.wrap_cells === true;
export const getRowOpenMode = choice('row_open_mode', ROW_OPEN_MODES, 'side_peek');
export const getListDensity = choice('list_density', LIST_DENSITIES, 'comfortable');
export const getShowIcon = unlessFalse('show_icon');
export const getShowDescription = unlessFalse('show_description');
export const getBoardCardDisplay = choice('card_display', CARD_DISPLAYS, 'full');
export const getBoardMobileLayout = choice('mobile_board_layout', MOBILE_BOARD_LAYOUTS, 'scroll');
export const getBoardShowEmptyGroups = unlessFalse('show_empty_groups');
export const getBoardShowCompletedGroups = unlessFalse('show_completed_groups');
export const getGalleryCardSize = choice('card_size', CARD_SIZES, 'medium');
export const getGalleryImageFit = choice('image_fit', IMAGE_FITS, 'cover');
export const getCalendarShowWeekends = unlessFalse('show_weekends');
export const getTimelineScale = choice('timeline_scale', TIMELINE_SCALES, 'week');

export const getHiddenBoardColumns: Reader<string[]> = (format) => storedIds(format?.hidden_board_columns);

/** A stored list of ids or keys; anything else reads as an empty one. */
export function storedIds(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(Boolean).map(String) : [];
}

/** The list without the item when it holds it, else with the item at its end. */
export const toggleItem = (list: readonly string[], item: string): string[] =>
  list.includes(item) ? list.filter((other) => other !== item) : [...list, item];

/** In pixels. */
export const COLUMN_WIDTH_LIMITS = {
  regular: { default: 160, min: 96, max: 520 },
  title: { default: 260, min: 180, max: 640 },
} as const;

/** Holds "September 30, 2027 12:00:00 PM" and the mark of a reminder. */
const TIMED_COLUMN_WIDTH = 264;

export function clampColumnWidth(width: unknown, isTitle = false): number {
  const limits = COLUMN_WIDTH_LIMITS[isTitle ? 'title' : 'regular'];
  const pixels = Math.round(Number(width));
  return Number.isFinite(pixels) ? Math.min(limits.max, Math.max(limits.min, pixels)) : limits.default;
}

export function getColumnWidth(
  property: Partial<SchemaProperty> | null | undefined,
  format: ViewFormat | null | undefined,
  isTitle = false,
  showsTimes = false,
): number {
  const key = property?.property_id || property?.id || 'title';
  const chosen = ownValue(format?.column_widths, key);
  return clampColumnWidth(chosen === undefined && showsTimes ? TIMED_COLUMN_WIDTH : chosen, isTitle);
}

/** The widths of a table's columns with one changed. */
export function setColumnWidth(
  format: ViewFormat | null | undefined,
  key: string,
  width: number,
  isTitle = false,
): JsonRecord {
  const widths = format?.column_widths;
  return { ...(isRecord(widths) ? widths : {}), [key]: clampColumnWidth(width, isTitle) };
}

/**
 * What a card shows below its title: the chosen properties that still exist, possibly none. Until somebody chooses, and
 * when all that were chosen are gone, the first ones that people made.
 */
export function getPreviewProperties(
  schema: readonly SchemaProperty[],
  format: ViewFormat | null | undefined,
  count = 3,
): SchemaProperty[] {
  const listed = format?.preview_properties;
  // Older calendars name a single one.
  const ids = storedIds(Array.isArray(listed) ? listed : [format?.event_preview_property]);
  const chosen = ids.flatMap((id) => schema.find((property) => property.property_id === id) ?? []);
  const showsNone = Array.isArray(listed) && ids.length === 0;
  return chosen.length > 0 || showsNone ? chosen : withSystemLast(getNonTitleProperties(schema)).slice(0, count);
}

/** Times and authors, which every row has by itself, after what people made. */
export const withSystemLast = (schema: readonly SchemaProperty[]): SchemaProperty[] =>
  schema.toSorted((one, other) => Number(isSystemProperty(one)) - Number(isSystemProperty(other)));
