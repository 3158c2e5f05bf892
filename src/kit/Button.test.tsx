// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { Button } from './Button';

// A busy button can still be focused and clicked, so both ways of submitting are tried.
it('does nothing while busy, also for Enter in a field of its form, and works again afterwards', async () => {
  const onClick = vi.fn();
  const onSubmit = vi.fn((event) => event.preventDefault());
  const form = (busy: boolean) => (
    <form onSubmit={onSubmit}>
      <input aria-label="Name" />
      <Button type="submit" busy={busy} onClick={onClick}>
        Save
      </Button>
    </form>
  );
  const { rerender } = render(form(true));
  await userEvent.type(screen.getByLabelText('Name'), '{Enter}');
  // Tab moves from the field to the button, which a `disabled` one would not allow.
  await userEvent.keyboard('{Tab}{Enter}');
  expect([onClick.mock.calls.length, onSubmit.mock.calls.length]).toEqual([0, 0]);

  rerender(form(false));
  // No Tab this time: the focus is still on the button, so one Enter gives one click and one
  // submit.
  await userEvent.keyboard('{Enter}');
  expect([onClick.mock.calls.length, onSubmit.mock.calls.length]).toEqual([1, 1]);
});
