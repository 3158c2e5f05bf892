// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { FakeServer, property } from '../../session/testing/fakeDatabase';
import { colorRuleStyle } from './colorRuleStyle';

// Runs after a failed expectation too, so the fake date cannot leak into another test.
afterEach(() => vi.useRealTimers());

it('colors what is due today, also in a window that was open overnight', async () => {
  const rows = ['2026-05-01', '2026-05-02'].map((due) => ({ id: due, database_id: 'db', properties: { due } }));
  const filter = { operator: 'and', filters: [{ property: 'due', condition: 'today' }] };
  const server = new FakeServer(rows, [property('title', 'title'), property('due', 'date', 1)], {
    format: { conditional_color_rules: [{ color: 'red', filter }] },
  });
  const { session, start, stop } = server.open();
  start();
  await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(2));
  // Works out the styles anew at each call, on the same session: a "today" remembered from the
  // first call would fail the second expectation.
  const colored = () => rows.filter(({ id }) => colorRuleStyle(session, id).className !== '').map(({ id }) => id);
  // Only Date is faked, and only once the rows have loaded; timers stay real. Month 4 is May, so
  // the clock goes from 23:00 on May 1 to 8:00 on May 2.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 4, 1, 23) });
  expect(colored()).toEqual(['2026-05-01']);
  vi.setSystemTime(new Date(2026, 4, 2, 8));
  expect(colored()).toEqual(['2026-05-02']);
  stop();
});
