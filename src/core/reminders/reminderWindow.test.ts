// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { isReminderWindow } from './reminderWindow';

// Patience is 45. At 60, 'a' is refused because 'b' claimed the role at 50; at 100 that claim is
// 50 old, so 'a' takes over without the focus.
it('leaves the reminders to the window that had the focus last, until that one is gone', () => {
  const asked = [
    ['a', false, 0, true],
    ['b', false, 10, false],
    ['b', true, 20, true],
    ['a', false, 30, false],
    ['b', false, 50, true],
    ['a', false, 60, false],
    ['a', false, 100, true],
  ] as const;
  const answers = asked.map(([windowId, hasFocus, now]) => isReminderWindow(windowId, hasFocus, 45, now));
  expect(answers).toEqual(asked.map(([, , , isShownThere]) => isShownThere));
});
