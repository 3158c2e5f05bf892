/*
 * Checks the sidebar's rules for dropping, keyboard stops and expanded rows as pure functions,
 * without a browser or store. A small set of pages with one nested page and one home database
 * serves the drop tests; the tree and keyboard tests bring their own data.
 */
import { describe, expect, it, test } from 'vitest';
import { samplePage } from '../../data/testing/samplePage';
import type { PageRecord } from '../../shared/records';
import { dropPositionAt, listKeyboardStops, refusalOf, resolveDrop } from './dropPlaces';
import { listTreeRows, withoutBranch } from './treeRows';

/**
 * `step` lies in `plan`, and `made` is a row of the home database; the refusals below depend on
 * these two links.
 */
const pages = [
  samplePage('plan'),
  samplePage('step', { parent_id: 'plan' }),
  samplePage('notes'),
  samplePage('home', { type: 'database', properties: { metadata: { is_talvodocs_home: true } } }),
  samplePage('made', { type: 'database_row', parent_id: 'home' }),
];
const byId = new Map<string, PageRecord>(pages.map((page) => [page.id, page]));

// The edges of the bands matter: 30 still counts as above, and 70 already counts as below.
test.each([
  [0, 'above'],
  [30, 'above'],
  [31, 'nest'],
  [50, 'nest'],
  [69, 'nest'],
  [70, 'below'],
  [100, 'below'],
])('a page held over %i %% of a line lands "%s"', (share, position) => {
  expect(dropPositionAt(share, 100)).toBe(position);
});

describe('a drop', () => {
  const plan = { pageId: 'plan', sectionId: 'private' };
  const over = (pageId: string | null, position: 'above' | 'nest' | null, sectionId = 'private') => ({
    pageId,
    position,
    sectionId,
  });

  // Only the listed fields are compared. Beside a page of `ts-1` the move still carries `private`,
  // since the dragged row's section is kept unless the favorites are involved.
  test.each([
    ['beside a page', over('notes', 'above'), { action: 'reorder', overPageId: 'notes', sectionId: 'private' }],
    ['in a page', over('notes', 'nest'), { action: 'nest', overPageId: 'notes' }],
    ['beside a page of another section', over('notes', 'above', 'ts-1'), { action: 'reorder', sectionId: 'private' }],
    ['beside a favorite', over('notes', 'above', 'favorites'), { action: 'reorder', sectionId: 'favorites' }],
    ['on a section', over(null, null, 'favorites'), { action: 'section', overPageId: null, sectionId: 'favorites' }],
  ])('%s moves the page', (_name, place, move) => {
    expect(resolveDrop(plan, place, byId)).toMatchObject({ pageId: 'plan', ...move });
  });

  // A case without a pattern must be refused silently: no move and no reason.
  test.each<[string, ReturnType<typeof over> | null, RegExp?]>([
    ['outside', null],
    ['on its own line', over('plan', 'nest')],
    ['on its own line elsewhere', over('plan', 'above', 'favorites')],
    ['on a page below it', over('step', 'nest'), /cannot go into a page that lies in it/],
    ['between the pages of the home database, which are in order of age', over('made', 'above'), /Drop it on one/],
  ])('%s moves nothing, and says why where somebody may wonder', (_name, place, reason) => {
    expect(resolveDrop(plan, place, byId)).toBeNull();
    // With no place, both sides are null; with a place but no pattern, both are undefined.
    expect(place && refusalOf('plan', place, byId)).toEqual(
      reason ? expect.stringMatching(reason) : place && undefined,
    );
  });

  // Favorites can be reordered, because that leaves the row's parent as it is. Nesting is refused
  // even there.
  test.each([
    ['in a page', over('notes', 'nest'), false],
    ['beside a page', over('notes', 'above'), false],
    ['beside a favorite', over('notes', 'above', 'favorites'), true],
    ['on another section', over(null, null), false],
    ['on the favorites', over(null, null, 'favorites'), true],
    ['in another row', over('oak', 'nest', 'favorites'), false],
  ])('%s never takes a row out of its place in the database', (_name, place, isMove) => {
    const rows = ['elm', 'oak'].map((id) =>
      samplePage(id, { type: 'database_row', parent_id: 'trees', properties: { is_favorite: true } }),
    );
    // The parent `trees` is not in the map, so the refusal has to come from the row itself.
    const listed = new Map([...pages, ...rows].map((page) => [page.id, page]));
    expect(resolveDrop({ pageId: 'elm', sectionId: 'favorites' }, place, listed) !== null).toBe(isMove);
    expect(refusalOf('elm', place, listed)).toEqual(isMove ? undefined : expect.stringMatching(/A row stays/));
  });
});

it('shows what is expanded, and forgets what is hidden', () => {
  const tree = {
    total: 4,
    more: 0,
    home: null,
    roots: ['a', 'd'],
    childrenOf: new Map([
      ['a', ['b']],
      ['b', ['c']],
    ]),
  };
  // `other-a` is the same page expanded in another section, and must neither show here nor be
  // collapsed along with this one.
  const expanded = new Set(['private-a', 'private-b', 'other-a']);
  // Joins page and depth, so `c2` is page `c` two levels down.
  const shown = (open: ReadonlySet<string>) => listTreeRows(tree, 'private', open).map((row) => row.pageId + row.depth);
  expect(shown(expanded)).toEqual(['a0', 'b1', 'c2', 'd0']);
  // Closing `a` also forgets `b`, so opening `a` again would show `b` collapsed.
  const left = withoutBranch(expanded, tree, 'private', 'a');
  expect(shown(left)).toEqual(['a0', 'd0']);
  expect([...left]).toEqual(['other-a']);
});

it('lets the arrow keys reach every place once', () => {
  // `a` gets no stop below it, as its child `b` comes next. `b` gets one because `c` is shallower,
  // and `c` because the next row is in another section. The empty section is a single stop, which
  // makes nine in all.
  const stops = listKeyboardStops([
    { sectionId: 'private', pageId: 'a', depth: 0 },
    { sectionId: 'private', pageId: 'b', depth: 1 },
    { sectionId: 'private', pageId: 'c', depth: 0 },
    { sectionId: 'ts-1', pageId: null, depth: 0 },
  ]);
  expect(stops.map(({ pageId, position }) => `${position} ${pageId}`)).toEqual([
    ...['above a', 'nest a', 'above b', 'nest b', 'below b', 'above c', 'nest c', 'below c', 'null null'],
  ]);
});
