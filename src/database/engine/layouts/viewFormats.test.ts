/*
 * Checks which settings a new view gets from a schema, which properties a view is built on, and
 * how stored settings are read when they are missing, malformed or out of range. One schema serves
 * the defaults, the `isBuiltOn` table and the card previews. The readers take a stored format
 * directly, so odd values can be passed to them without building a view.
 */
import { describe, expect, it } from 'vitest';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { buildMissingSystemProperties } from '../rows/rows';
import { property } from '../testing';
import { findPlacingDate } from '../values/propertyLists';
import { getDefaultViewFormat, isBuiltOn, type ViewType } from './layouts';
import {
  getColumnWidth,
  getDefaultDashboardWidgets,
  getHiddenBoardColumns,
  getPreviewProperties,
  getShowIcon,
  getTableRowHeight,
  getTableWrapCells,
  setColumnWidth,
} from './viewFormats';

/**
 * The created time stands before the first date on purpose: a default that took it for a date, or
 * offered it to the cards before what people made, would fail here.
 */
const schema = [
  property('name', 'title'),
  property('kind', 'select'),
  property('made', 'created_time'),
  property('from', 'date'),
  property('state', 'status'),
  property('to', 'date'),
];

describe('default formats', () => {
  it.each<[ViewType, object]>([
    ['board', { group_by_property: 'state', card_cover_property: null, preview_properties: ['kind', 'from', 'to'] }],
    ['calendar', { date_property: 'from', event_preview_property: 'kind', preview_properties: ['kind', 'state'] }],
    ['timeline', { start_date_property: 'from', end_date_property: 'to', preview_properties: ['kind', 'state'] }],
    ['list', { preview_properties: ['kind', 'from', 'state'] }],
    ['chart', { x_axis_property: 'state', group_by_property: 'state', y_axis_aggregation: 'count' }],
    ['gallery', { title_property: 'name', cover_property: null }],
  ])('build a %s around the properties that fit', (type, format) => {
    expect(getDefaultViewFormat(type, schema)).toMatchObject({ ...format, conditional_color_rules: [] });
  });

  it('choose nothing for cards that nobody has added', () => {
    const fresh = [
      property('title', 'title'),
      property('status', 'status'),
      ...buildMissingSystemProperties('sample', []),
    ];
    const lines = (['board', 'list', 'feed', 'gallery', 'calendar', 'timeline'] as const).map(
      (type) => getDefaultViewFormat(type, fresh).preview_properties,
    );
    // The board already groups by the status, so nothing is left for its cards. The other five
    // show the status, and none falls back to the system properties.
    expect(lines).toEqual([[], ...Array(5).fill(['status'])]);
  });

  it('leave the date open until there is one, and fall back to nothing in an empty schema', () => {
    const made = property('made', 'created_time');
    const format = getDefaultViewFormat('timeline', [made]);
    expect(format).toMatchObject({ start_date_property: null, end_date_property: null });
    // The format keeps null instead of the id of the created time. That lets the lookup use the
    // created time for now and switch to a real date as soon as the schema has one.
    expect(findPlacingDate([made], format.start_date_property)).toBe(made);
    expect(findPlacingDate([made, property('from', 'date')], format.start_date_property)?.property_id).toBe('from');
    expect(getDefaultViewFormat('gallery', [])).toMatchObject({ title_property: 'title', preview_properties: [] });
    expect(getDefaultDashboardWidgets([])).toHaveLength(6);
    expect(getDefaultViewFormat('form', schema)).toEqual({ conditional_color_rules: [] });
  });
});

it.each<[ViewType, ViewFormat, string[]]>([
  ['board', { group_by_property: 'kind', preview_properties: ['from'] }, ['kind']],
  ['table', { group_by_property: 'kind', start_date_property: 'from' }, []],
  [
    'timeline',
    { start_date_property: 'from', end_date_property: 'to', timeline_group_by_property: 'kind' },
    ['kind', 'from', 'to'],
  ],
  // Without settings, it goes by the properties that a new view would.
  ['calendar', {}, ['from']],
  ['chart', { x_axis_property: 'kind' }, ['kind']],
  ['dashboard', { dashboard_widgets: [{ type: 'board', group_by_property: 'kind' }, { type: 'table' }] }, ['kind']],
])('a %s with %j is built on %j', (view_type, format, expected) => {
  // Filtering the ids of the schema gives the result in schema order, which is why the timeline
  // expects its group before its dates. The table expects nothing, although its format names two
  // properties.
  const ids = schema.map(({ property_id }) => property_id);
  expect(ids.filter((id) => isBuiltOn({ view_type, format }, id, schema))).toEqual(expected);
});

describe('reading a format', () => {
  it('takes known values and falls back otherwise', () => {
    expect(getTableRowHeight({ row_height: 'huge' })).toBe('medium');
    // Wrapping needs a real `true`, so the text does not count, whereas the icon is hidden only by
    // a real `false`, so null still shows it.
    expect(getTableWrapCells({ wrap_cells: 'true' })).toBe(false);
    expect(getShowIcon({ show_icon: null })).toBe(true);
    expect(getHiddenBoardColumns({ hidden_board_columns: ['a', '', 7] })).toEqual(['a', '7']);
    expect(getHiddenBoardColumns(null)).toEqual([]);
  });

  // Numbers are rounded and clamped, so 50 rises to 96, or to 180 for the title. A text that is no
  // number gives the default, but null converts to 0 and ends at the minimum.
  it.each([
    [undefined, 160, 260],
    [50, 96, 180],
    [1000, 520, 640],
    [200.6, 201, 201],
    ['abc', 160, 260],
    [null, 96, 180],
  ])('a stored column width of %j is %i pixels, %i for the title', (stored, width, titleWidth) => {
    // Each plain object inherits a `constructor`, so this key shows that only own entries count as
    // widths. The trip through JSON drops an undefined width, which leaves the key truly absent.
    const format = { column_widths: JSON.parse(JSON.stringify({ constructor: stored })) };
    const column = { property_id: 'constructor' };
    expect([getColumnWidth(column, format), getColumnWidth(column, format, true)]).toEqual([width, titleWidth]);
  });

  it('gives a column with times the room that they need, unless somebody has set its width', () => {
    // The wider 264 replaces only a missing width; a stored 120 is within the limits and stays.
    const widths = [undefined, { due: 120 }].map((column_widths) =>
      getColumnWidth({ property_id: 'due' }, { column_widths }, false, true),
    );
    expect(widths).toEqual([264, 120]);
  });

  it('changes one width and keeps the others', () => {
    expect(setColumnWidth({ column_widths: { a: 100 } }, 'b', 10)).toEqual({ a: 100, b: 96 });
  });

  it('shows the chosen properties that still exist', () => {
    const ids = (list: Array<{ property_id: string }>) => list.map((one) => one.property_id);
    expect(ids(getPreviewProperties(schema, { preview_properties: ['to', 'gone', 'kind'] }))).toEqual(['to', 'kind']);
    // When all the chosen ids are gone, the first three properties come back, with system ones
    // sorted last. An empty list is a choice of its own and stays empty.
    expect(ids(getPreviewProperties(schema, { preview_properties: ['gone'] }))).toEqual(['kind', 'from', 'state']);
    expect(getPreviewProperties(schema, { preview_properties: [] })).toEqual([]);
    expect(ids(getPreviewProperties(schema, { event_preview_property: 'to' }))).toEqual(['to']);
  });
});
