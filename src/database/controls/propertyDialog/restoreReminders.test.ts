// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { DatabaseService } from '../../../data/databases/DatabaseService';
import { TaskReminderService } from '../../../data/reminders/TaskReminderService';
import { property, row } from '../../engine/testing';
import { restoreReminders } from './restoreReminders';

it('schedules again what a column of dates would still remind of', async () => {
  const reminds = (start: string) => ({ start, reminder: 'at_time' });
  // Together the four rows cover a reminder ahead, one already past, a future date with no
  // reminder set, and a cell holding plain text. The years 2999 and 2001 keep "to come" and "past"
  // on their sides of the real clock, which the test does not fake.
  const rows = [
    row('to come', { due: reminds('2999-05-01') }),
    row('past', { due: reminds('2001-05-01') }),
    row('silent', { due: { start: '2999-05-01' } }),
    row('text', { due: 'tomorrow' }),
  ];
  vi.spyOn(DatabaseService, 'queryRows').mockResolvedValue({
    rows,
    pageInfo: { hasMore: false, endCursor: null, totalCount: rows.length },
  } as Awaited<ReturnType<typeof DatabaseService.queryRows>>);
  const sync = vi.spyOn(TaskReminderService, 'syncDatePropertyReminder').mockResolvedValue(null);
  await restoreReminders('db', property('due', 'date', { had_other_type: true }));
  // Row ids arrive as targetBlockId, so this list shows which rows were scheduled.
  expect(sync.mock.calls.map(([{ targetBlockId }]) => targetBlockId)).toEqual(['to come']);
});
