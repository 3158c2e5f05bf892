import type {
  FilterTree,
  GroupEntry,
  OpenText,
  PropertyType,
  SchemaProperty,
  ViewFormat,
} from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { lookupTable } from '../../../shared/objects';
import { DATE_TYPES, typesHolding } from '../values/propertyTypes';
import {
  getBoardCardDisplay,
  getDefaultDashboardWidgets,
  idOf,
  pickViewProperties,
  type ViewProperties,
} from './viewFormats';

/** The older settings that a property is taken over from, and the types that it may have (any when left out). */
interface CarriedProperty {
  from: readonly string[];
  types?: readonly PropertyType[];
}

/** What a layout is and can do. Its component stands in `views/registry.ts`. */
export interface Layout {
  /** How menus and new views name it. */
  name: string;
  icon: string;
  description?: string;
  /** What the menus that switch or copy a view say instead; null keeps it out of them. */
  asTarget?: { name?: string; icon: string } | null;
  /** The settings that a new view starts with. */
  defaults?(picked: ViewProperties, schema: readonly SchemaProperty[]): ViewFormat;
  /** What a copy of a view in another layout keeps: properties by their setting, and switches that `defaults` may lack. */
  carries?: Readonly<Record<string, CarriedProperty>>;
  carriedSwitches?: readonly string[];
  /** How many rows it needs: one page of them, or all, as it counts or places them. */
  reads: 'page' | 'all' | 'none';
  /** What "Properties" chooses for each row; nothing where left out. */
  shows?: 'columns' | 'fields' | 'cards';
  /** How many properties a card shows until somebody chooses them. */
  cardLines?: number;
  /** Whether its cards are set to show names alone. */
  showsNamesOnly?(format: ViewFormat | null | undefined): boolean;
  showsGroups?: boolean;
  /** The rules for colors apply to what it draws. */
  colorsRows?: boolean;
  /** The setting that names the date without which a row has no place in it. */
  dateSetting?: string;
  /** The settings that name the properties by which rows have their places or make up its figures. */
  builtOn?: readonly string[];
  /** It is shown before the first rows arrive. The others would claim that there are none. */
  opensEarly?: boolean;
  /** It shows by itself that there are no rows. */
  showsEmptiness?: boolean;
}

const OPTION_TYPES = typesHolding('option', 'options');
const COLOR: CarriedProperty = { from: ['color_property'], types: OPTION_TYPES };
const COVER: CarriedProperty = { from: ['card_cover_property', 'cover_property'] };

const idsOf = (properties: readonly SchemaProperty[]) => properties.map(({ property_id }) => property_id);

/** The first lines of new cards; `shown` are the properties that the layout shows in its own way. */
const firstLines = (
  { previewProperties }: ViewProperties,
  shown: ReadonlyArray<SchemaProperty | null> = [],
  count = 3,
): string[] => idsOf(previewProperties.filter((property) => !shown.includes(property)).slice(0, count));

const cardDefaults = (picked: ViewProperties, shown?: ReadonlyArray<SchemaProperty | null>): ViewFormat => ({
  show_icon: true,
  show_description: true,
  preview_properties: firstLines(picked, shown),
});
const endDate = (picked: ViewProperties) => idOf(picked.secondaryDateProperty ?? picked.primaryDateProperty);

/** In the order in which menus list them. */
const ENTRIES = {
  table: {
    name: 'Table',
    icon: '📋',
    description: 'Classic table view',
    defaults: () => ({ row_height: 'medium', wrap_cells: false }),
    reads: 'page',
    shows: 'columns',
    showsGroups: true,
    colorsRows: true,
    opensEarly: true,
  },
  board: {
    name: 'Board',
    icon: '📌',
    defaults: (picked) => ({
      group_by_property: idOf(picked.selectionProperty),
      show_empty_groups: true,
      show_completed_groups: true,
      hidden_board_columns: [],
      card_display: 'full',
      mobile_board_layout: 'scroll',
      show_card_cover: false,
      card_cover_property: idOf(picked.filesProperty),
      ...cardDefaults(picked, [picked.selectionProperty]),
    }),
    carries: {
      group_by_property: { from: ['group_by_property'], types: typesHolding('option') },
      card_cover_property: COVER,
    },
    carriedSwitches: ['show_card_cover'],
    reads: 'all',
    builtOn: ['group_by_property'],
    shows: 'cards',
    showsNamesOnly: (format) => getBoardCardDisplay(format) === 'compact',
    colorsRows: true,
    showsEmptiness: true,
  },
  gallery: {
    name: 'Gallery',
    icon: '🖼️',
    defaults: (picked) => ({
      title_property: idOf(picked.titleProperty) ?? 'title',
      cover_property: idOf(picked.filesProperty),
      card_size: 'medium',
      image_fit: 'cover',
      ...cardDefaults(picked, [picked.filesProperty]),
    }),
    carries: { cover_property: COVER },
    reads: 'page',
    shows: 'cards',
    colorsRows: true,
  },
  list: {
    name: 'List',
    icon: '📝',
    defaults: (picked) => ({ list_density: 'comfortable', ...cardDefaults(picked) }),
    reads: 'page',
    shows: 'cards',
    colorsRows: true,
  },
  feed: {
    name: 'Feed',
    icon: '📰',
    defaults: (picked) => cardDefaults(picked),
    reads: 'page',
    shows: 'cards',
    cardLines: 4,
    colorsRows: true,
    showsEmptiness: true,
  },
  calendar: {
    name: 'Calendar',
    icon: '📅',
    asTarget: { icon: '🗓️' },
    defaults: (picked) => ({
      date_property: idOf(picked.primaryDateProperty),
      show_weekends: true,
      calendar_view_mode: 'month',
      calendar_event_limit: 3,
      agenda_days: 14,
      show_color_legend: true,
      preview_properties: firstLines(picked, [picked.primaryDateProperty], 2),
      event_preview_property: firstLines(picked, [picked.primaryDateProperty])[0] ?? null,
    }),
    carries: {
      date_property: { from: ['date_property', 'start_date_property'], types: DATE_TYPES },
      event_preview_property: { from: ['event_preview_property'] },
      color_property: COLOR,
    },
    carriedSwitches: ['show_color_legend'],
    reads: 'all',
    shows: 'cards',
    cardLines: 2,
    colorsRows: true,
    dateSetting: 'date_property',
    builtOn: ['date_property'],
    showsEmptiness: true,
  },
  timeline: {
    name: 'Gantt / Timeline',
    icon: '📊',
    description: 'Gantt-style timeline view for date ranges and dependencies',
    asTarget: { name: 'Timeline', icon: '📅' },
    defaults: (picked) => ({
      start_date_property: idOf(picked.primaryDateProperty),
      end_date_property: endDate(picked),
      timeline_scale: 'week',
      timeline_focus_date: null,
      show_color_legend: true,
      milestone_property: null,
      baseline_start_date_property: null,
      baseline_end_date_property: null,
      show_timeline_baseline: true,
      show_timeline_dependencies: true,
      cascade_dependencies: false,
      show_critical_path: false,
      timeline_group_by_property: null,
      collapsed_timeline_groups: [],
      preview_properties: firstLines(picked, [picked.primaryDateProperty, picked.secondaryDateProperty]),
    }),
    carries: {
      start_date_property: { from: ['start_date_property', 'date_property'], types: DATE_TYPES },
      end_date_property: { from: ['end_date_property', 'date_property'], types: DATE_TYPES },
      color_property: COLOR,
      timeline_group_by_property: { from: ['timeline_group_by_property'], types: [...OPTION_TYPES, 'people'] },
    },
    carriedSwitches: ['show_color_legend'],
    reads: 'all',
    shows: 'cards',
    colorsRows: true,
    dateSetting: 'start_date_property',
    builtOn: ['start_date_property', 'end_date_property', 'timeline_group_by_property'],
  },
  chart: {
    name: 'Chart',
    icon: '📈',
    asTarget: null,
    defaults: ({ chartGroupProperty }) => ({
      chart_type: 'bar',
      group_by_property: idOf(chartGroupProperty),
      x_axis_property: idOf(chartGroupProperty),
      y_axis_property: null,
      y_axis_aggregation: 'count',
    }),
    reads: 'all',
    builtOn: ['x_axis_property', 'y_axis_property'],
  },
  dashboard: {
    name: 'Dashboard',
    icon: '📊',
    defaults: (_picked, schema) => {
      const filter: FilterTree = { id: 'dashboard-global-filters', operator: 'and', filters: [] };
      return {
        dashboard_layout: 'grid',
        dashboard_widgets: getDefaultDashboardWidgets(schema),
        dashboard_global_filters: filter,
      };
    },
    reads: 'all',
    showsEmptiness: true,
  },
  map: {
    name: 'Map',
    icon: '📍',
    defaults: ({ placeProperty }) => ({ map_place_property: idOf(placeProperty), map_zoom: 'auto' }),
    reads: 'all',
    builtOn: ['map_place_property'],
    colorsRows: true,
    showsEmptiness: true,
  },
  form: {
    name: 'Form',
    icon: '📝',
    asTarget: { icon: '🧾' },
    reads: 'none',
    shows: 'fields',
    opensEarly: true,
    showsEmptiness: true,
  },
} satisfies Record<string, Layout>;

export type ViewType = keyof typeof ENTRIES;

export const LAYOUTS = lookupTable<ViewType, Layout>(ENTRIES);

/** A view as far as its layout's rules read it. */
export interface LaidOutView {
  view_type: OpenText<ViewType>;
  format?: ViewFormat | null;
  query?: { groups?: readonly GroupEntry[] | null };
}

/** The layout of a view; nothing for a type that this version does not know. */
export const layoutOf = (view: Pick<LaidOutView, 'view_type'> | null | undefined): Layout | undefined =>
  view ? LAYOUTS[view.view_type] : undefined;

export interface LayoutChoice {
  type: ViewType;
  name: string;
  icon: string;
  description: string;
}

const TYPES = Object.keys(ENTRIES).filter((type): type is ViewType => type in ENTRIES);

/** What a new view can be. */
export const NEW_LAYOUTS: readonly LayoutChoice[] = TYPES.map((type) => {
  const { name, icon, description = `${name} view` } = LAYOUTS[type];
  return { type, name, icon, description };
});

/** What an existing view can be switched to or copied as. */
export const TARGET_LAYOUTS: readonly LayoutChoice[] = NEW_LAYOUTS.flatMap((choice) => {
  const { asTarget } = LAYOUTS[choice.type];
  if (asTarget === null) return [];
  return { ...choice, ...asTarget, ...(asTarget?.name && { description: `${asTarget.name} view` }) };
});

/** The settings that a new view starts with. */
export function getDefaultViewFormat(viewType: OpenText<ViewType>, schema: readonly SchemaProperty[] = []): ViewFormat {
  return { ...LAYOUTS[viewType]?.defaults?.(pickViewProperties(schema), schema), conditional_color_rules: [] };
}

/** Whether a view would be another one without a property. One that it only shows beside others does not count. */
export function isBuiltOn(
  { view_type, format }: Pick<LaidOutView, 'view_type' | 'format'>,
  propertyId: string,
  schema: readonly SchemaProperty[],
): boolean {
  const first = getDefaultViewFormat(view_type, schema);
  const settingOf = (key: string) => format?.[key] ?? first[key];
  const widgets = view_type === 'dashboard' ? settingOf('dashboard_widgets') : [];
  return (
    LAYOUTS[view_type]?.builtOn?.some((key) => settingOf(key) === propertyId) === true ||
    (Array.isArray(widgets) &&
      widgets
        .map(asRecord)
        .some((widget) => isBuiltOn({ view_type: String(widget.type), format: widget }, propertyId, schema)))
  );
}

const NO_GROUPS: readonly GroupEntry[] = [];

/** By what a view groups its rows. One whose layout shows no groups keeps them for another layout. */
export function shownGroups(view: LaidOutView | undefined): readonly GroupEntry[] {
  const groups = layoutOf(view)?.showsGroups ? view?.query?.groups : null;
  return groups?.length ? groups : NO_GROUPS;
}

/** Whether each row can be seen and named in a view. The others show what the rows come to, or take in new ones. */
export function showsRows(view: LaidOutView | undefined): boolean {
  const shown = layoutOf(view)?.shows;
  return shown === 'columns' || shown === 'cards';
}

/** Whether a view counts or places its rows, and so would be wrong if it showed only one page of them. */
export const showsAllRows = (view: LaidOutView | undefined): boolean =>
  layoutOf(view)?.reads === 'all' || shownGroups(view).length > 0;

/** Whether a view must know all of its rows: it shows them, or sums them up below its columns. */
export function needsAllRows(view: LaidOutView | undefined): boolean {
  if (showsAllRows(view)) return true;
  const hasSums = layoutOf(view)?.shows === 'columns';
  return hasSums && Object.values(asRecord(view?.format?.table_calculations)).some((id) => id && id !== 'none');
}
