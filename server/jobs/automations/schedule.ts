import { MS_PER_DAY } from '../../../src/database/engine/dates/calendar';
import type { DatabaseAutomation } from '../../../src/shared/automationRecords';
import { asRecord } from '../../../src/shared/json';
import { nextOccurrence } from '../../api/reminders/recurrence';

type Triggers = Pick<DatabaseAutomation, 'triggers' | 'trigger_match'>;

/** The settings of the recurring triggers that can fire. A time and a row change never coincide. */
export function recurringTriggers({ triggers, trigger_match }: Triggers): Record<string, unknown>[] {
  const recurring = triggers.map(asRecord).filter(({ type }) => type === 'recurring');
  return trigger_match === 'all' && recurring.length < triggers.length
    ? []
    : recurring.map(({ config }) => asRecord(config));
}

/** The first scheduled time after `now`, counted from the activation on the clocks of the trigger's zone. */
export function nextRunAt(automation: Triggers, activatedAt: Date, now: Date): Date | null {
  // The search goes day by day, so it starts just before now, however long ago the activation was.
  const from = new Date(Math.max(activatedAt.getTime(), now.getTime() - 2 * MS_PER_DAY));
  const times = recurringTriggers(automation).flatMap(({ frequency, interval, timezone }) => {
    const unit = frequency === 'daily' ? 'day' : frequency === 'monthly' ? 'month' : 'week';
    const rule = JSON.stringify({ preset: 'custom', unit, interval, anchor_at: activatedAt.toISOString() });
    return nextOccurrence(rule, from, String(timezone || 'UTC'), now)?.due.getTime() ?? [];
  });
  return times.length > 0 ? new Date(Math.min(...times)) : null;
}
