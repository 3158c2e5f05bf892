/*
 * Checks where a dropped page ends up and which tree the sidebar gets from a flat list of pages.
 * The drop tests give computeReorderPosition a list of siblings, and resolvePageMove a whole list
 * with a map by id built from it, and compare the returned place. The tree tests pass flat lists
 * to buildPageTree and look at root ids, children by parent id and counts. The functions for a
 * drop return the siblings to shift instead of moving them, so a test that needs the final order
 * applies the shifts itself.
 */
import { describe, expect, it } from 'vitest';
import { samplePage } from '../../data/testing/samplePage';
import type { PageRecord } from '../../shared/records';
import {
  collectDescendantIds,
  compareSiblingOrder,
  computeReorderPosition,
  insertByPosition,
  type PageMoveAction,
  type PagePlace,
  resolvePageMove,
} from './pageOrder';
import { buildPageTree, keepUnchangedTree } from './pageTree';

describe('the position after a drop', () => {
  const siblings = [0, 1000, 2000].map((position) => samplePage(`at${position}`, { position }));

  // A drop between 0 and 1000 lands midway at 500. Past either end the step of 1000 applies: 2000
  // + 1000 below the last, 0 - 1000 above the first. An unknown target gives 0.
  it.each([
    ['above a page between two others', siblings, 'at1000', 'above', 500],
    ['below the last one', siblings, 'at2000', 'below', 3000],
    ['above the first one', siblings, 'at0', 'above', -1000],
    ['without a measured place, which counts as below', siblings, 'at0', null, 500],
    ['on a page that is no sibling', siblings, 'elsewhere', 'below', 0],
  ] as const)('%s', (_name, pages, over, dropPosition, position) => {
    // The table holds null for a missing place; undefined makes the default parameter "below"
    // apply.
    const place = computeReorderPosition(pages, 'dragged', over, dropPosition ?? undefined);
    expect(place).toEqual({ position, shifted: [] });
  });

  const at = (id: string, position: number) => samplePage(id, { position });
  const equal = ['a', 'b', 'c'].map((id) => at(id, 5));
  // In the second case c shares position 5 with b, and the gap up to d is split in three: dragged
  // gets about 5.33, c about 5.67, and d stays at 6. With no later gap, as in the first case, the
  // followers are spread in steps of 1000: dragged 1005, b 2005, c 3005.
  it.each([
    ['equal positions', equal, 'a', 'a dragged b c'],
    ['equal positions before another one', [...equal, at('d', 6)], 'b', 'a b dragged c d'],
    ['neighbors that are too close', [at('a', 1), at('b', 1.0000001), at('c', 9)], 'a', 'a dragged b c'],
  ])('makes room between %s', (_name, pages, over, order) => {
    const { position, shifted } = computeReorderPosition(pages, 'dragged', over);
    const positions = new Map(shifted.map((page) => [page.id, page.position]));
    // Pages that were not shifted keep their position, so the sort shows whether moving just the
    // returned ones is enough.
    const moved = pages.map((page) => at(page.id, positions.get(page.id) ?? page.position ?? 0));
    const sorted = [...moved, at('dragged', position)].sort(compareSiblingOrder);
    expect(sorted.map(({ id }) => id).join(' ')).toBe(order);
  });
});

describe('the place after a drop', () => {
  // The child lies below the dragged page, which makes it a forbidden target. The nested page at
  // -1 gives "other" a first position to go before.
  const pages = [
    samplePage('dragged', { position: 1 }),
    samplePage('child', { parent_id: 'dragged' }),
    samplePage('team', { teamspace_id: 't1', position: 7 }),
    samplePage('other', { position: 4 }),
    samplePage('nested', { parent_id: 'other', position: -1 }),
  ];
  const byId = new Map(pages.map((page) => [page.id, page]));

  // Nesting goes before the pages inside: -1 - 1000 = -1001 in "other", and -1 where there are
  // none. A section appends one after its highest top-level position: 7 + 1 in t1, 4 + 1 among the
  // private pages. Dropping beside the child is refused too, because its parent is the dragged
  // page itself.
  it.each<[string, Partial<PageMoveAction>, PagePlace | null]>([
    ['in another page', { action: 'nest', overPageId: 'team' }, { parentId: 'team', teamspaceId: 't1', position: -1 }],
    [
      'before the pages in another one',
      { action: 'nest', overPageId: 'other' },
      { parentId: 'other', teamspaceId: null, position: -1001 },
    ],
    ['in itself', { action: 'nest', overPageId: 'dragged' }, null],
    ['in its own child', { action: 'nest', overPageId: 'child' }, null],
    ['beside its own child', { action: 'reorder', overPageId: 'child' }, null],
    ['beside a page that is gone', { action: 'reorder', overPageId: 'gone' }, null],
    ['on a teamspace', { action: 'section', sectionId: 'ts-t1' }, { parentId: null, teamspaceId: 't1', position: 8 }],
    ['on an empty one', { action: 'section', sectionId: 'ts-t2' }, { parentId: null, teamspaceId: 't2', position: 0 }],
    [
      'on the private pages',
      { action: 'section', sectionId: 'private' },
      { parentId: null, teamspaceId: null, position: 5 },
    ],
    ['between the teamspaces', { action: 'section', sectionId: 'teamspaces' }, null],
  ])('%s', (_name, move, place) => {
    // The case comes last in the spread, so it overrides the defaults.
    const full: PageMoveAction = { pageId: 'dragged', overPageId: null, action: 'nest', sectionId: null, ...move };
    expect(resolvePageMove(pages, byId, full)).toEqual(place && { ...place, shifted: [] });
  });
});

describe('the tree of a section', () => {
  const favorite = { properties: { is_favorite: true } };
  const pages: PageRecord[] = [
    samplePage('b', { position: 2 }),
    samplePage('a', { position: 1 }),
    samplePage('a1', { parent_id: 'a' }),
    samplePage('row', { type: 'database_row', ...favorite }),
    samplePage('below-b', { parent_id: 'b', ...favorite }),
    samplePage('deep', { parent_id: 'below-b' }),
    samplePage('team', { teamspace_id: 't1' }),
  ];

  // The favorite below b is missing from the private tree and is a root among the favorites, where
  // it brings its own child along. The row appears as a root there as well, but not among the
  // private pages.
  it.each([
    ['private', ['a', 'b'], { a: ['a1'] }],
    ['favorites', ['below-b', 'row'], { 'below-b': ['deep'] }],
    ['ts-t1', ['team'], {}],
  ])('%s', (sectionId, roots, childrenOf) => {
    const tree = buildPageTree(pages, sectionId);
    expect(tree.roots).toEqual(roots);
    expect(Object.fromEntries(tree.childrenOf)).toEqual(childrenOf);
  });

  it('keeps the order of pages at one position when one of them is edited', () => {
    // The older page was edited last and is passed in second, so neither the input order nor an
    // ascending order of updated_at would give the expected result; created_at does.
    const older = samplePage('older', { created_at: '2026-01-01T00:00:00Z', updated_at: '2026-03-01T00:00:00Z' });
    const newer = samplePage('newer', { created_at: '2026-02-01T00:00:00Z', updated_at: '2026-02-01T00:00:00Z' });
    expect(buildPageTree([newer, older], 'private').roots).toEqual(['older', 'newer']);
  });

  it('holds ten pages until all are asked for, and stays the same while nothing moves', () => {
    const many = Array.from({ length: 12 }, (_, index) => samplePage(`p${index}`, { position: index }));
    const tree = buildPageTree(many, 'private');
    expect([tree.roots.length, tree.total]).toEqual([10, 12]);
    expect(buildPageTree(many, 'private', true).roots).toHaveLength(12);
    // A new title leaves the ids and their order alone, so the earlier tree object itself has to
    // come back. Moving p3 to 99 pushes it out of the first ten and lets p10 in, which needs a new
    // tree.
    const renamed = many.with(3, samplePage('p3', { position: 3, title: 'Renamed' }));
    expect(keepUnchangedTree(tree, buildPageTree(renamed, 'private'))).toBe(tree);
    const moved = many.with(3, samplePage('p3', { position: 99 }));
    expect(keepUnchangedTree(tree, buildPageTree(moved, 'private'))).not.toBe(tree);
  });

  it('shows a new page that comes first, also when it holds more than ten', () => {
    const many = Array.from({ length: 12 }, (_, index) => samplePage(`p${index}`, { position: index }));
    // The new pages are passed in out of order: -1000 has to go before p0, and 99 exceeds the
    // listed positions and lands at the end.
    const added = [samplePage('last', { position: 99 }), samplePage('first', { position: -1000 })];
    const pages = insertByPosition(many, added);
    expect(pages.map(({ id }) => id)).toEqual(['first', ...many.map(({ id }) => id), 'last']);
    expect(buildPageTree(pages, 'private').roots[0]).toBe('first');
  });

  it('shows the newest pages of the home database below it, wherever it is listed, and counts the others', () => {
    const marks = { metadata: { is_talvodocs_home: true } };
    const row = (id: string, fields: Partial<PageRecord> = {}) =>
      samplePage(id, { type: 'database_row', parent_id: 'home', created_at: `2026-01-${id}T00:00:00Z`, ...fields });
    // Ids 10 to 23 double as the day of creation, so the newest ten are 23 down to 14 and four
    // remain to be counted.
    const rows = Array.from({ length: 14 }, (_, index) => row(String(index + 10)));
    // Rows 24 and 25 are newer than the others and would come first below the home database, but a
    // favorite and a template are left out there. The twelve plain pages fill the private section
    // beyond its ten.
    const others = [
      samplePage('in-newest', { parent_id: '23' }),
      row('24', favorite),
      row('25', { properties: { metadata: { is_template: true } } }),
      row('elsewhere', { parent_id: 'database' }),
      ...Array.from({ length: 12 }, (_, index) => samplePage(`p${index}`, { position: index })),
    ];
    for (const [sectionId, more, fields] of [
      ['private', 2, {}],
      ['favorites', 0, favorite],
      ['ts-t1', 0, { teamspace_id: 't1' }],
    ] as const) {
      // Merged by hand, because the properties in the fields would otherwise replace the home
      // mark.
      const properties = { ...marks, ...fields.properties };
      const home = samplePage('home', { type: 'database', position: 99, ...fields, properties });
      const tree = buildPageTree([...rows, ...others, home], sectionId);
      expect(tree.childrenOf.get('home')).toEqual(
        rows
          .map(({ id }) => id)
          .slice(4)
          .reverse(),
      );
      // The two counts are separate: p10 and p11 are the 2 of the private section, rows 10 to 13
      // the 4 of the home database.
      expect(tree).toMatchObject({ more, home: { id: 'home', more: 4 } });
      expect(buildPageTree([...rows, ...others, home], sectionId, true).childrenOf.get('home')).toHaveLength(14);
    }
  });

  it('counts no page that none of its rows leads to', () => {
    const many = Array.from({ length: 10 }, (_, index) => samplePage(`p${index}`));
    // The parent "row" is not in the list, and x and y contain each other, so no root leads to
    // these four pages. Counting them would promise pages that cannot be shown.
    const inRow = [samplePage('in-row', { parent_id: 'row' }), samplePage('below', { parent_id: 'in-row' })];
    const inEachOther = [samplePage('x', { parent_id: 'y' }), samplePage('y', { parent_id: 'x' })];
    const tree = buildPageTree([...inRow, ...inEachOther, ...many], 'private');
    expect([tree.roots.length, tree.total]).toEqual([10, 10]);
  });

  it('shows sub-pages with their parents, however many pages there are', () => {
    const many = Array.from({ length: 12 }, (_, index) => samplePage(`p${index}`, { position: index }));
    const below = Array.from({ length: 12 }, (_, index) => samplePage(`sub${index}`, { parent_id: 'p3' }));
    // Children may be listed before or after their parent. The limit of ten applies to the roots,
    // not to the twelve pages below p3.
    for (const pages of [
      [...below, ...many],
      [...many, ...below],
    ]) {
      const tree = buildPageTree(pages, 'private');
      expect([tree.roots.length, tree.childrenOf.get('p3')?.length, tree.more]).toEqual([10, 12, 2]);
    }
  });
});

it('ends to look below a page when pages contain each other', () => {
  const pages = [
    samplePage('a', { parent_id: 'b' }),
    samplePage('b', { parent_id: 'a' }),
    samplePage('c', { parent_id: 'b' }),
  ];
  // The start page is among its own descendants here, because the cycle leads back to it.
  expect([...collectDescendantIds(pages, 'a')].sort()).toEqual(['a', 'b', 'c']);
});
