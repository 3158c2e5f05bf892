/*
 * Checks how a date value and the settings of its property turn into reminder records, and which
 * stored reminders count as belonging to that property. Each case passes a value and a config
 * through `derive`, which builds the reminders for one fixed row, and the recurrence rule is
 * parsed from its JSON text before it is compared. The cases share no state that changes, so their
 * order does not matter.
 */
import { expect, it } from 'vitest';
import { normalizeTaskReminder } from '../../../core/reminders/reminderApi';
import { buildDatePropertyReminders, hasDateReminder, matchesPropertyReminder } from './dateReminders';

const due = (config = {}) => ({
  property_id: 'due',
  property_name: 'Due',
  property_type: 'date',
  property_config: config,
});
const derive = (value: unknown, config = {}) =>
  buildDatePropertyReminders({ targetBlockId: 'row', property: due(config), value });
/**
 * This is a Monday, weekday 1. Being a full instant in UTC, it gives the same `due_at` on a device
 * in any zone, so most cases can leave out the time zone.
 */
const start = '2026-05-04T10:00:00.000Z';

it('makes one reminder of each schedule, or of the setting that a date has by itself', () => {
  const [single] = derive({ start, reminder: '1_day_before' }, { timezone: 'UTC' });
  expect(single).toMatchObject({
    target_block_id: 'row',
    source_property_id: 'due',
    due_at: start,
    remind_at: '2026-05-03T10:00:00.000Z',
    timezone: 'UTC',
    title: 'Untitled task',
    recurrence_rule: null,
    metadata: { schedule_id: 'legacy', reminder_offset: '1_day_before', property_name: 'Due' },
  });
  // Offset "none" makes a schedule inactive, so only r1 survives.
  const schedules = [
    { id: 'r1', offset: 'at_time', days_of_week: [1, 3], time: null },
    { id: 'r2', offset: 'none', days_of_week: [], time: null },
  ];
  const limited = derive({ start, reminder_schedules: schedules });
  expect(limited.map(({ metadata }) => metadata?.schedule_id)).toEqual(['r1']);
  // A schedule for certain weekdays comes back, also when its date does not.
  expect(JSON.parse(limited[0]?.recurrence_rule ?? '')).toMatchObject({
    preset: 'weekly_on_days',
    days_of_week: [1, 3],
    anchor_at: start,
  });
});

// The second column overrides the value and the third the property. In the "former ones" row the
// value names no repeat, so its copied [2] gives way to the property's [4].
it.each<[string, object, object, object | null]>([
  ['not at all, whatever weekdays an earlier repeat left', { recurrence: 'none' }, {}, null],
  ['by the weekday of the date', { recurrence: 'weekly' }, {}, { preset: 'weekly', days_of_week: [] }],
  ['on the days of the property, not on its former ones', {}, { recurrence_days_of_week: [4] }, { days_of_week: [4] }],
  ['on days of its own', { recurrence: 'weekly_on_days', recurrence_days_of_week: [5] }, {}, { days_of_week: [5] }],
])('repeats a reminder %s', (_name, own, changed, rule) => {
  const config = { reminder: 'at_time', recurrence: 'weekly_on_days', recurrence_days_of_week: [2], ...changed };
  // A date that does not repeat has null as its rule, and the text 'null' lets that pass through
  // `JSON.parse` as well.
  const [reminder] = derive({ start, recurrence_days_of_week: [2], ...own }, config);
  const built = JSON.parse(reminder?.recurrence_rule ?? 'null');
  if (rule) expect(built).toMatchObject(rule);
  else expect(built).toBeNull();
});

// The last two columns differ for "no date": the property's default still wishes for a reminder,
// but without a start there is no time to build one for.
it.each<[string, unknown, object, boolean, number]>([
  ['a value without a reminder', { start }, {}, false, 0],
  ['the default of the property', { start }, { reminder: 'at_time' }, true, 1],
  ['a value that refuses the default', { start, reminder: 'none' }, { reminder: 'at_time' }, false, 0],
  ['no date', null, { reminder: 'at_time' }, true, 0],
])('knows whether there is something to remind of: %s', (_name, value, config, wish, count) => {
  expect(hasDateReminder(due(config), value)).toBe(wish);
  expect(derive(value, config)).toHaveLength(count);
});

// The first row has no source in its metadata, which counts as this property's own.
it.each([
  [{}, true],
  [{ status: 'dismissed' }, false],
  [{ status: 'cancelled' }, false],
  [{ source_property_id: 'other' }, false],
  [{ metadata: { source: 'automation' } }, false],
])('touches only the live reminders of its own property: %j', (fields, expected) => {
  expect(matchesPropertyReminder(normalizeTaskReminder({ id: 'a', sourcePropertyId: 'due', ...fields }), 'due')).toBe(
    expected,
  );
});
