/*
 * Checks the view rules as plain functions on small hand-made records, with no store or server
 * involved. The helpers below build views and a four-property schema, and the cases compare tab
 * order, chosen names and ids, carried-over formats and merged answers with literal results.
 */
import { expect, it } from 'vitest';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import type { ViewType } from '../../engine/layouts/layouts';
import {
  carryOverViewFormat,
  mergeViewPatch,
  moveViewInOrder,
  nextViewOrder,
  resolveActiveViewId,
  sortViewsByOrder,
  uniqueViewName,
} from './viewRules';

const view = (id: string, more: Partial<ViewRecord> = {}): ViewRecord => ({
  id,
  database_id: 'db',
  name: id,
  view_type: 'table',
  config: {},
  format: {},
  query: { filter: [], sorts: [], groups: [] },
  ...more,
});
/**
 * Leaving out the number gives a view whose order is undefined, which sorting treats as
 * unnumbered.
 */
const at = (id: string, view_order?: number) => view(id, { config: { view_order } });
const ids = (views: readonly ViewRecord[]) => views.map(({ id }) => id).join(' ');

// Moving a onto c removes a first and then inserts it at c's old index 2, hence "b c a". Dropping
// a view on itself keeps the order but still renumbers the whole list from 10 to 50. With nothing
// numbered, two views give 30 as the next order.
it('keeps tabs in order: numbered ones first, moved ones at the place of their target', () => {
  const views = [at('x'), at('c', 30), at('a', 10), at('b', 20), at('y')];
  expect(ids(sortViewsByOrder(views))).toBe('a b c x y');
  expect(ids(moveViewInOrder(views, 'a', 'c'))).toBe('b c a x y');
  expect(ids(moveViewInOrder(views, 'y', 'b'))).toBe('a y b c x');
  expect(moveViewInOrder(views, 'a', 'a').map(({ config }) => config.view_order)).toEqual([10, 20, 30, 40, 50]);
  expect([nextViewOrder(views), nextViewOrder([at('x'), at('y')])]).toEqual([40, 30]);
});

// Names are compared without regard to case, so "Board" clashes with "board" and then with "Board
// 2", which leaves "Board 3".
it('names and chooses views', () => {
  const views = [view('board', { name: 'board' }), view('two', { name: 'Board 2', is_default: true })];
  expect([uniqueViewName('Board', views), uniqueViewName('List', views)]).toEqual(['Board 3', 'List']);
  expect([
    resolveActiveViewId(views, 'board'),
    resolveActiveViewId(views, 'gone'),
    resolveActiveViewId([], 'a'),
  ]).toEqual(['board', 'two', null]);
});

const schema = [
  ['title', 'title'],
  ['state', 'status'],
  ['due', 'date'],
  ['cover', 'files'],
].map(([id = '', type = ''], index): SchemaProperty => {
  return { property_id: id, property_name: id, property_type: type, property_config: {}, property_position: index };
});

it.each<[from: ViewType, format: object, to: ViewType, carried: object]>([
  ['table', { wrap_cells: true }, 'table', { wrap_cells: true }],
  [
    'board',
    { preview_properties: ['due', 'gone'], show_icon: false },
    'gallery',
    { preview_properties: ['due'], show_icon: false },
  ],
  ['gallery', { cover_property: 'cover' }, 'board', { card_cover_property: 'cover' }],
  [
    'timeline',
    { start_date_property: 'due', color_property: 'state' },
    'calendar',
    { date_property: 'due', color_property: 'state' },
  ],
  [
    'calendar',
    { date_property: 'due', show_color_legend: false },
    'timeline',
    { start_date_property: 'due', end_date_property: 'due', show_color_legend: false },
  ],
])('a copy of a %s with %j as %s keeps %j', (view_type, format, layout, carried) => {
  // The match is partial: defaults that the target layout adds beside the carried settings do not
  // fail a case.
  expect(carryOverViewFormat({ view_type, format: { ...format } }, layout, schema)).toMatchObject(carried);
});

// Three sources meet in row_height: tall before, medium in the answer, compact in the patch, and
// the patch wins. The answer still adds page_size, and both config keys survive.
it('lays an answer over a view without undoing the change it answers', () => {
  const before = view('a', { format: { row_height: 'tall' }, config: { icon: '📋' } });
  const answer = { name: 'New', format: { row_height: 'medium', page_size: 50 }, config: { view_order: 10 } };
  expect(mergeViewPatch(before, { format: { row_height: 'compact' } }, answer)).toMatchObject({
    name: 'New',
    format: { row_height: 'compact', page_size: 50 },
    config: { icon: '📋', view_order: 10 },
  });
});
