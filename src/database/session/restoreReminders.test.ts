// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { syncColumnReminders } from '../../core/reminders/reminderApi';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { property, row } from '../engine/testing';
import { restoreReminders } from './restoreReminders';

// Without a factory every export becomes a mock, so no request goes out and the calls can be read
// below.
vi.mock('../../core/reminders/reminderApi');

const reminding = property('due', 'date', { reminder: 'at_time' });
const silent = property('due', 'date');

// Each case gives the column after the change, the column before it and the rows expected in the
// request. The default row counts if either side reminds by default, so it is missing when a text
// column becomes a silent date.
it.each([
  ['a column becomes one of dates again', silent, property('due', 'text'), ['own']],
  ['its default reminds', reminding, silent, ['own', 'default']],
  ['its default no longer reminds', silent, reminding, ['own', 'default']],
  ['its dates only look otherwise', property('due', 'date', { include_time: true }), silent, []],
])('schedules what is still to come when %s', async (_, after, before, expected) => {
  const reminds = (start: string) => ({ start, reminder: 'at_time' });
  // Only the first and third rows can still remind: the others are past, opted out with `none`, or
  // hold no date.
  const rows = [
    row('own', { due: reminds('2999-05-01') }),
    row('past', { due: reminds('2001-05-01') }),
    row('default', { due: { start: '2999-05-01' } }),
    row('never', { due: { start: '2999-05-01', reminder: 'none' } }),
    row('text', { due: 'tomorrow' }),
  ];
  vi.spyOn(DatabaseService, 'queryRows').mockResolvedValue({
    rows,
    pageInfo: { hasMore: false, endCursor: null, totalCount: rows.length },
  } as Awaited<ReturnType<typeof DatabaseService.queryRows>>);
  vi.mocked(syncColumnReminders).mockReset().mockResolvedValue(null);
  await restoreReminders('db', after, before);
  // An empty expectation means no call at all, not one with an empty list.
  expect(vi.mocked(syncColumnReminders).mock.calls).toEqual(expected.length > 0 ? [['db', 'due', expected]] : []);
});
