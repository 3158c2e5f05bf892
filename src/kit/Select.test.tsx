// @vitest-environment happy-dom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { SelectField } from './Select';

// Each row of the table renders its own field. One left over from the row before would make
// `getByRole('combobox')` find two and throw.
afterEach(cleanup);

const OPTIONS = ['Day', 'Week'].map((value) => ({ value, label: value }));

// A row is a key and the calls expected after it: Enter commits the highlighted "Week", while Tab
// and Escape leave the value alone, so their lists are empty.
it.each([
  ['{Enter}', [['Week']]],
  ['{Tab}', []],
  ['{Escape}', []],
])('closes on %s and gives the focus back', async (key, choices) => {
  const onValueChange = vi.fn();
  render(<SelectField aria-label="Period" options={OPTIONS} value="Day" onValueChange={onValueChange} />);
  const trigger = screen.getByRole('combobox');
  await userEvent.click(trigger);
  // The focus reaches the list some time after the click, so an arrow key sent sooner could miss
  // it.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('option', { name: 'Day' })));
  await userEvent.keyboard('{ArrowDown}');
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('option', { name: 'Week' })));
  await userEvent.keyboard(key);
  await waitFor(() => expect(document.activeElement).toBe(trigger));
  expect([trigger.getAttribute('aria-expanded'), onValueChange.mock.calls]).toEqual(['false', choices]);
});
