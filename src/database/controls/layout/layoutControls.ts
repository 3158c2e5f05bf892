/*
 * Describes the settings of each layout as data, without rendering anything. SETTINGS maps a
 * layout to a list of functions; layoutControls runs them over the current format and schema, and
 * each returns a label, the value to show and a `patch` that computes the format keys for a new
 * value. The factories select, property, checkbox and preview cover settings that follow a common
 * pattern, while the chart, map and form settings adapt them or stand alone where one choice
 * affects several keys or the default depends on the data. Reading a value changes nothing in the
 * format; an unusable stored value is merely shown as the default.
 */
import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { CHART_AGGREGATION_LABELS } from '../../engine/layouts/charts';
import type { ViewType } from '../../engine/layouts/layouts';
import { cardSettings, getCardProperties } from '../../engine/layouts/shownProperties';
import { getFormAccessMode } from '../../engine/values/formValues';
import {
  getBoardGroupProperties,
  getChartGroupProperties,
  getCheckboxProperties,
  getDateProperties,
  getFilesProperties,
  getNumberProperties,
  getOptionProperties,
  getPlaceProperties,
  getTimelineGroupProperties,
} from '../../engine/values/propertyLists';
import { propertyOptions } from '../../views/shared/ViewBar';
import { choicesOf } from '../forms/fields';

interface Choice {
  value: string;
  label: string;
}

/** One control, with what it shows now and the format patch that each change writes. */
export type LayoutControl = { label: string } & (
  | {
      kind: 'select';
      /**
       * Accessible name for the element, used in place of the label when the label alone would be
       * too vague.
       */
      name?: string;
      choices: Choice[];
      value: string;
      isDisabled?: boolean;
      /**
       * Receives the option's string as the select holds it. Turning it into a number or null is
       * the job of the patch, not of the component.
       */
      patch(value: string): ViewFormat;
    }
  | { kind: 'checkbox'; value: boolean; patch(value: boolean): ViewFormat }
  | { kind: 'properties' | 'order'; value: string[]; patch(value: string[]): ViewFormat }
);

type Schema = readonly SchemaProperty[];
type Setting = (format: ViewFormat, schema: Schema, layout: ViewType) => LayoutControl;
/**
 * The narrower result lets xAxis, yAxis and aggregation spread a select and replace parts of it.
 * Leaving out the layout lets them call it with two arguments.
 */
type SelectSetting = (format: ViewFormat, schema: Schema) => Extract<LayoutControl, { kind: 'select' }>;

/**
 * Compares as strings, so a stored number 14 finds the choice '14'. A missing key becomes
 * 'undefined', which is not among the fixed choices, and so gives the fallback, as does a value
 * that is no longer offered.
 */
const shownValue = (choices: Choice[], stored: unknown, fallback: string) =>
  choices.find(({ value }) => value === String(stored))?.value ?? fallback;

/** A default that is a number makes the setting store numbers. */
function select(label: string, key: string, labels: Record<string, string>, fallback: string | number): SelectSetting {
  // Built once when the setting is defined, since these labels do not depend on the format or the
  // schema.
  const choices = choicesOf(labels);
  return (format) => ({
    kind: 'select',
    label,
    choices,
    value: shownValue(choices, format[key], String(fallback)),
    patch: (value) => ({ [key]: typeof fallback === 'number' ? Number(value) : value }),
  });
}

/**
 * A select over the properties that `offered` picks from the schema, headed by an entry with the
 * value '' for no property. A stored id that is no longer offered shows as that entry, but stays
 * in the format until the user chooses something.
 */
function property(label: string, key: string, none: string, offered: (schema: Schema) => Schema): SelectSetting {
  return (format, schema) => {
    const choices = [{ value: '', label: none }, ...propertyOptions(offered(schema))];
    const value = shownValue(choices, format[key], '');
    // The empty choice is written as null, so the key is cleared explicitly rather than left out
    // of the patch.
    return { kind: 'select', label, choices, value, patch: (id) => ({ [key]: id || null }) };
  };
}

/**
 * Only the exact opposite boolean departs from the default. With a fallback of true, a stored
 * false unchecks the box, while undefined, null or a string leaves it checked; with a fallback of
 * false, nothing but true checks it.
 */
const checkbox =
  (label: string, key: string, fallback: boolean): Setting =>
  (format) => ({
    kind: 'checkbox',
    label,
    value: format[key] === !fallback ? !fallback : fallback,
    patch: (value) => ({ [key]: value }),
  });

/**
 * Serves both the choice of properties and their order, since both edit the same id list; `kind`
 * just decides which component shows it. The layout is passed on for reading and for writing, so
 * one setting can be shared between layouts.
 */
const preview =
  (label: string, kind: 'properties' | 'order' = 'properties'): Setting =>
  (format, schema, layout) => ({
    kind,
    label,
    value: getCardProperties(layout, schema, format).map(({ property_id }) => property_id),
    patch: (ids) => cardSettings(layout, ids),
  });

/**
 * The value can come from two keys, so the effective id is put under a made-up key `id` for the
 * property factory to read. The x_axis_property wins, and an empty one falls through to
 * group_by_property.
 */
const xAxis: Setting = (format, schema) => ({
  ...property(
    'X-axis',
    'id',
    'No x-axis',
    getChartGroupProperties,
  )({ id: format.x_axis_property || format.group_by_property }, schema),
  name: 'Chart X-axis',
  // Writes both keys because either can supply the value. Over { group_by_property: 'status' },
  // clearing x_axis_property alone would leave 'status' showing.
  patch: (id: string) => ({ x_axis_property: id || null, group_by_property: id || null }),
});

const yAxis: Setting = (format, schema) => ({
  ...property('Y-axis', 'y_axis_property', 'Page count', getNumberProperties)(format, schema),
  name: 'Chart Y-axis',
  // Keeps the aggregation in step with the property. Choosing 'amount' over an empty format also
  // writes 'sum'; a stored aggregation is kept; going back to "Page count" writes 'count'.
  patch: (id: string) => ({
    y_axis_property: id || null,
    y_axis_aggregation: id ? format.y_axis_aggregation || 'sum' : 'count',
  }),
});

/**
 * Built inside the setting, unlike the other selects, because its default depends on the format:
 * 'sum' with a y-axis property and 'count' without one. Without a property there are no numbers to
 * aggregate, so the control is disabled.
 */
const aggregation: Setting = (format, schema) => {
  const fallback = format.y_axis_property ? 'sum' : 'count';
  const control = select('Aggregation', 'y_axis_aggregation', CHART_AGGREGATION_LABELS, fallback)(format, schema);
  return { ...control, name: 'Chart aggregation', isDisabled: !format.y_axis_property };
};

/**
 * Has no empty entry while there are places to choose from: with nothing stored it shows the first
 * one, though that id is not written until a choice is made. With no places, a single entry with
 * the value '' gives the disabled select a text.
 */
const place: Setting = (format, schema) => {
  const places = propertyOptions(getPlaceProperties(schema));
  return {
    kind: 'select',
    label: 'Place property',
    name: 'Map Place property',
    choices: places.length > 0 ? places : [{ value: '', label: 'No Place property' }],
    value: shownValue(places, format.map_place_property, places[0]?.value ?? ''),
    isDisabled: places.length === 0,
    patch: (id) => ({ map_place_property: id || null }),
  };
};

/**
 * Spreading `false` adds no keys, so a flag is reset only if it is true. Over { is_form_closed:
 * true }, choosing 'workspace' writes form_access and is_form_closed: false, and leaves
 * accepts_public_submissions out.
 */
const formAccess: Setting = (format) => ({
  kind: 'select',
  label: 'Form access',
  choices: choicesOf({ workspace: 'Workspace only', web: 'Anyone with web link', closed: 'Closed' }),
  value: getFormAccessMode(format),
  // The older flags would overrule the choice.
  patch: (value) => ({
    form_access: value,
    ...(format.accepts_public_submissions === true && { accepts_public_submissions: false }),
    ...(format.is_form_closed === true && { is_form_closed: false }),
  }),
});

/**
 * Settings hold no state of their own, so this one can stand in the lists of several layouts.
 */
const OPEN_IN = select(
  'Open pages in',
  'row_open_mode',
  { side_peek: 'Side peek', center_peek: 'Center peek', full_page: 'Full page' },
  'side_peek',
);
const CARD = [checkbox('Show page icon', 'show_icon', true), checkbox('Show description', 'show_description', true)];
const ORDER = preview('Preview order', 'order');
const COLORS = [
  property('Color by', 'color_property', 'Default color', getOptionProperties),
  checkbox('Show color legend', 'show_color_legend', true),
];

/**
 * The order of a list is the order on screen. Labels must be unique within a list, because
 * LayoutSettings uses them as React keys. A layout without an entry has no settings section.
 */
const SETTINGS: Partial<Record<ViewType, readonly Setting[]>> = {
  table: [
    OPEN_IN,
    select('Row height', 'row_height', { compact: 'Compact', medium: 'Medium', tall: 'Tall' }, 'medium'),
    checkbox('Wrap cell text', 'wrap_cells', false),
  ],
  list: [
    OPEN_IN,
    select(
      'List density',
      'list_density',
      { compact: 'Compact', comfortable: 'Comfortable', spacious: 'Spacious' },
      'comfortable',
    ),
    ...CARD,
    preview('Property preview'),
    ORDER,
  ],
  feed: [OPEN_IN, ...CARD, preview('Property preview'), ORDER],
  board: [
    OPEN_IN,
    property('Group by', 'group_by_property', 'No grouping', getBoardGroupProperties),
    select('Card display', 'card_display', { full: 'Full', compact: 'Compact' }, 'full'),
    select('Mobile layout', 'mobile_board_layout', { scroll: 'Horizontal board', paged: 'Swipe one column' }, 'scroll'),
    checkbox('Show empty groups', 'show_empty_groups', true),
    checkbox('Show completed groups', 'show_completed_groups', true),
    ...CARD,
    checkbox('Show card cover', 'show_card_cover', false),
    property('Cover property', 'card_cover_property', 'No cover property', getFilesProperties),
    preview('Card preview'),
    ORDER,
  ],
  chart: [
    xAxis,
    yAxis,
    aggregation,
    checkbox('Show legend', 'show_chart_legend', true),
    checkbox('Omit zero values', 'omit_zero_values', false),
  ],
  gallery: [
    OPEN_IN,
    property('Cover', 'cover_property', 'No cover', getFilesProperties),
    select('Card size', 'card_size', { small: 'Small', medium: 'Medium', large: 'Large' }, 'medium'),
    select('Image fit', 'image_fit', { cover: 'Cover', contain: 'Contain' }, 'cover'),
    ...CARD,
    preview('Card preview'),
    ORDER,
  ],
  calendar: [
    OPEN_IN,
    property('Date property', 'date_property', 'No date property', getDateProperties),
    checkbox('Show weekends', 'show_weekends', true),
    select('Default mode', 'calendar_view_mode', { month: 'Month', week: 'Week', agenda: 'Agenda' }, 'month'),
    select('Events per day', 'calendar_event_limit', { 2: '2', 3: '3', 5: '5' }, 3),
    select('Agenda days', 'agenda_days', { 7: '7 days', 14: '14 days', 30: '30 days' }, 14),
    ...COLORS,
    preview('Event preview'),
  ],
  timeline: [
    OPEN_IN,
    property('Start date', 'start_date_property', 'No start date', getDateProperties),
    property('End date', 'end_date_property', 'Use start date', getDateProperties),
    select('Scale', 'timeline_scale', { day: 'Day', week: 'Week', month: 'Month' }, 'week'),
    property('Milestone checkbox', 'milestone_property', 'No milestones', getCheckboxProperties),
    property('Baseline start', 'baseline_start_date_property', 'No baseline', getDateProperties),
    property('Baseline end', 'baseline_end_date_property', 'Use baseline start', getDateProperties),
    checkbox('Show baseline', 'show_timeline_baseline', true),
    checkbox('Show dependency arrows', 'show_timeline_dependencies', true),
    checkbox('Shift dependent tasks when dates move', 'cascade_dependencies', false),
    checkbox('Highlight critical path', 'show_critical_path', false),
    ...COLORS,
    property('Group by', 'timeline_group_by_property', 'No grouping', getTimelineGroupProperties),
    preview('Sidebar preview'),
  ],
  map: [OPEN_IN, place],
  form: [formAccess],
};

/** A dashboard has none here: its settings are in the view itself. */
export const hasLayoutSettings = (layout: ViewType): boolean => SETTINGS[layout] !== undefined;

/**
 * Expects the unfiltered schema, as each setting picks the properties it can use. A layout without
 * an entry gives an empty list.
 */
export const layoutControls = (layout: ViewType, format: ViewFormat, schema: Schema): LayoutControl[] =>
  (SETTINGS[layout] ?? []).map((setting) => setting(format, schema, layout));
