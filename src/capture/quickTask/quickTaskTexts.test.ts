/*
 * Checks that the message after creating a task stays short for someone who saw the preview, and
 * adds the due date, the repetition and the assumptions for someone who did not.
 */
import { expect, it } from 'vitest';
import { describeCreation } from './quickTaskTexts';

it('says when a task is due and what was assumed only to those who saw no preview', () => {
  const creation = {
    database: { id: 'tasks', title: 'Chores' },
    parsed: { title: 'Water plants' },
    preview: {
      title: 'Water plants',
      due: { start: '2026-03-12T17:00', recurrence: 'daily' as const },
      ambiguities: ['It starts today.'],
    },
  };
  expect(describeCreation(creation, true)).toBe('Task created in Chores: Water plants');
  expect(describeCreation(creation, false)).toMatch(
    /^Task created in Chores: Water plants\. Due: .*March 12, 2026.*\. Repeats: .+\. It starts today\.$/,
  );
  // Without `due` there is no repetition to tell of either, so the message ends there.
  expect(describeCreation({ ...creation, preview: { title: 'Water plants' } }, false)).toMatch(/\. No due date\.$/);
});
