// @vitest-environment happy-dom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { DestinationPicker } from './DestinationPicker';
import { ROOT_DESTINATION } from './shareDestinations';
import type { ShareChoice } from './useShareChoice';

it('Enter in the search picks the only place found, and does not save the share', () => {
  const tasks = { id: 'tasks', type: 'database', title: 'Tasks' } as const;
  const pick = vi.fn();
  const choice = { entries: [tasks], modes: [], destination: ROOT_DESTINATION, search: 'task', pick };
  render(<DestinationPicker choice={choice as unknown as ShareChoice} disabled={false} isSwitchingAccount={false} />);
  const isSubmitting = fireEvent.keyDown(screen.getByRole('searchbox'), { key: 'Enter' });
  expect(isSubmitting).toBe(false);
  expect(pick).toHaveBeenCalledWith(tasks);
});
