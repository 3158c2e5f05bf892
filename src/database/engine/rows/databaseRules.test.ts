/*
 * Tests three sets of database rules: how relation settings are completed, which color rule styles
 * a row or a cell, and which rows a user may see. Most cases pass loosely shaped stored settings
 * through a normalizer and then check either its result or a decision based on it. One color test
 * fakes the clock, so real timers are restored after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { DatabaseAccessConfig } from '../../../shared/databaseTypes';
import { getCellColorRuleStyle, getRowColorRuleStyle, normalizeColorRules } from '../layouts/colorRules';
import { property, row } from '../testing';
import {
  buildDependencyRelationConfigs,
  buildSubItemRelationConfigs,
  normalizeRelationConfig,
} from '../values/relations';
import { completeAccessChange, isRowVisibleToUser, normalizeDatabaseAccessConfig } from './access';

afterEach(() => vi.useRealTimers());

describe('relation settings', () => {
  it('fills the defaults and keeps what else is stored', () => {
    expect(normalizeRelationConfig({})).toEqual({
      relation_preset: 'standard',
      relation_type: 'one_way',
      two_way: false,
      display_mode: 'page_title',
      visible_related_properties: [],
      relation_limit: 50,
    });
    const stored = { relation_type: 'two_way', relation_limit: 12.7, visible_related_properties: 'a', note: null };
    // The relation type alone switches two_way on, the limit loses its fraction, and a single
    // property id becomes a list. The unknown note survives although it is null.
    expect(normalizeRelationConfig(stored)).toMatchObject({
      two_way: true,
      relation_limit: 12,
      visible_related_properties: ['a'],
      note: null,
    });
  });

  it('names each side of sub-items after the other', () => {
    // Only the parent's name is given, so the children side is synced with "Epic" while the parent
    // side gets the default "Sub-items".
    expect(buildSubItemRelationConfigs('db', { parentName: 'Epic', relationLimit: 5 })).toMatchObject({
      parent: { sub_item_role: 'parent', synced_property_name: 'Sub-items', two_way: true, relation_limit: 5 },
      children: { sub_item_role: 'children', synced_property_name: 'Epic', database_id: 'db' },
    });
  });

  it('builds both sides of a dependency', () => {
    const { blockedBy, blocking } = buildDependencyRelationConfigs('db');
    expect(blockedBy).toMatchObject({
      database_id: 'db',
      dependency_role: 'blocked_by',
      synced_property_name: 'Blocking',
    });
    expect(blocking).toMatchObject({ two_way: true, dependency_role: 'blocking', synced_property_name: 'Blocked by' });
  });
});

describe('color rules', () => {
  const schema = [property('price', 'number'), property('due', 'date')];
  const over = (limit: number) => ({ property: 'price', condition: 'greater_than', value: limit });
  const rule = (color: string, filter: unknown, more = {}) => ({ color, filter, ...more });

  it('keeps the rules that can color something', () => {
    // Only the first and last rules survive. Those between fail in turn for the color "default",
    // an unsupported color, being disabled, having no filter, and targeting a property that the
    // schema lacks. The last one also shows that the camel-case key for the target is accepted.
    const stored = [
      rule('red', over(1)),
      rule('default', over(1)),
      rule('teal', over(1)),
      rule('red', over(1), { enabled: false }),
      rule('red', null),
      rule('red', over(1), { target: 'cell', target_property_id: 'gone' }),
      rule('blue', over(1), { target: 'cell', targetPropertyId: 'price' }),
    ];
    // The ids count positions in the stored list, so the survivor in seventh place is 7 and not 2.
    expect(normalizeColorRules(stored, schema).map(({ id }) => id)).toEqual(['color-rule-1', 'color-rule-7']);
    expect(normalizeColorRules('none', schema)).toEqual([]);
  });

  it('gives the style of the first rule that matches', () => {
    // Order decides: a price of 10 matches all three and takes red, 6 fails the limit of 9 and
    // takes green, and 1 is left to blue, whose empty group of filters matches.
    const stored = [rule('red', over(9)), rule('green', over(5)), rule('blue', { operator: 'and', filters: [] })];
    const rules = normalizeColorRules(
      [...stored, rule('pink', over(5), { target: 'cell', target_property_id: 'price' })],
      schema,
    );
    // The pink rule targets a cell, so it never shows up among these row styles.
    const colorOf = (price: number) => getRowColorRuleStyle(row('1', { price }), rules, schema).className;
    expect([10, 6, 1].map(colorOf)).toEqual(
      ['red', 'green', 'blue'].map((color) => `notion-db-color-rule-row notion-db-color-rule-row-${color}`),
    );
    // The price of 6 is over 5, so the pink rule colors its own cell; the due cell of the same row
    // gets no class.
    const cell = getCellColorRuleStyle(row('1', { price: 6 }), { property_id: 'price' }, rules, schema);
    expect(cell.style['--notion-db-color-rule-accent']).toBe('var(--notion-db-color-rule-pink-accent)');
    expect(getCellColorRuleStyle(row('1', { price: 6 }), { property_id: 'due' }, rules, schema).className).toBe('');
  });

  it('notices that it is another day', () => {
    vi.useFakeTimers();
    // Months count from zero, so this is 1 May at 23:00 local time. The second time is two hours
    // later, on 2 May.
    vi.setSystemTime(new Date(2024, 4, 1, 23));
    // The rules are normalized once and used on both days, so "today" has to be worked out when a
    // style is asked for, not when the rules are prepared.
    const rules = normalizeColorRules([rule('red', { property: 'due', condition: 'today' })], schema);
    const isRed = () => getRowColorRuleStyle(row('1', { due: '2024-05-01' }), rules, schema).className !== '';
    expect(isRed()).toBe(true);
    vi.setSystemTime(new Date(2024, 4, 2, 1));
    expect(isRed()).toBe(false);
  });
});

describe('access to rows', () => {
  // The team lists mix the forms a person can take: a record with an id, a record with only an
  // email, and a bare id.
  const mine = { ...row('1', { team: [{ id: 'me' }] }), created_by: 'me' };
  const theirs = { ...row('2', { team: [{ email: 'x@y.z' }, 'you'] }), created_by: 'you' };
  const nobodys = row('3');
  const unassigned = { ...row('4', { team: [] }), created_by: 'me' };
  const byTeam = { person_property_access_enabled: true, person_property_id: 'team' };

  // Each case gives the settings, the user and the ids of the visible rows. A private database
  // shows a signed-in user row 3, which names no creator here, but shows nothing without a user. A
  // restricted one shows nothing until access by person is on; then row 4 is visible to its
  // creator although its team is empty. An unknown level hides none of these rows.
  it.each<[object, string | null, string[]]>([
    [{ access_level: 'public' }, null, ['1', '2', '3', '4']],
    [{ access_level: 'private' }, 'me', ['1', '3', '4']],
    [{ access_level: 'private' }, null, []],
    [{ access_level: 'restricted' }, 'me', []],
    [{ access_level: 'restricted', ...byTeam }, 'me', ['1', '4']],
    [{ ...byTeam }, 'you', ['2']],
    [{ access_level: 'made up' }, null, ['1', '2', '3', '4']],
  ])('%j for %s', (config, userId, visible) => {
    const rows = [mine, theirs, nobodys, unassigned].filter((one) => isRowVisibleToUser({ row: one, userId, config }));
    expect(rows.map(({ id }) => id)).toEqual(visible);
  });

  // The first two changes need a person property, so the one people column, "team", replaces the
  // deleted id. The next two take that property away, and the level moves to "workspace", because
  // a restricted database without it would show no rows. An unrelated change adds nothing.
  it.each<[Partial<DatabaseAccessConfig>, string, object]>([
    [{ access_level: 'restricted' }, 'workspace', { person_property_access_enabled: true, person_property_id: 'team' }],
    [{ person_property_access_enabled: true }, 'workspace', { person_property_id: 'team' }],
    [{ person_property_access_enabled: false }, 'restricted', { access_level: 'workspace' }],
    [{ person_property_id: null }, 'restricted', { access_level: 'workspace' }],
    [{ can_export: false }, 'restricted', {}],
  ])('%j on the level "%s" takes along %j', (change, access_level, added) => {
    const access = normalizeDatabaseAccessConfig({ access_level, person_property_id: 'deleted' });
    const schema = [property('title', 'title'), property('team', 'people')];
    expect(completeAccessChange(change, access, schema)).toEqual({ ...change, ...added });
  });

  it('drops a person property that the schema does not have', () => {
    const schema = [property('owner', 'people')];
    expect(normalizeDatabaseAccessConfig(byTeam, schema).person_property_access_enabled).toBe(false);
    // An empty schema proves nothing about missing columns, so the setting stays on.
    expect(normalizeDatabaseAccessConfig(byTeam, []).person_property_access_enabled).toBe(true);
    // A permission that is not stored defaults to allowed.
    expect(normalizeDatabaseAccessConfig({ can_export: false })).toMatchObject({
      can_export: false,
      can_duplicate: true,
    });
  });
});
