/*
 * Checks that stored keys of collapsed groups are matched to the groups now shown, even when the
 * tags within a key are in another order.
 */
import { expect, it } from 'vitest';
import { groupRows } from '../../engine/query/group';
import { property, row } from '../../engine/testing';
import type { DisplayedEntry } from '../../session/stores/displayStore';
import { readCollapsedKeys } from './collapsedGroups';

it('keeps a group of several tags closed that was stored with its tags in another order', () => {
  const tags = property('tags', 'multi_select', { options: ['x', 'y', 'z'] });
  const rows = [row('1', { tags: ['y', 'x'] }), row('2', { tags: ['z'] })];
  const entries = groupRows(rows, [{ property_id: 'tags' }], [tags]).flatMap((entry): DisplayedEntry[] =>
    entry.isGroupHeader ? [{ kind: 'group', id: entry.groupInfo.key, header: entry }] : [],
  );
  // The first key takes the order of the current header, the second matches as it is, and the last
  // has no group and stays unchanged.
  expect(readCollapsedKeys(['y, x', 'z', 'gone, too'], entries)).toEqual(['x, y', 'z', 'gone, too']);
});
