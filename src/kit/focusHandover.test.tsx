// @vitest-environment happy-dom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, it } from 'vitest';
import { handOverFocus } from './focusHandover';

afterEach(cleanup);

/**
 * Pressing a name removes its own button, and `isBusy` disables Refresh: two ways for a focused
 * control to lose the focus.
 */
function Screen({ isBusy = false }: { isBusy?: boolean }) {
  const [names, setNames] = useState(['A', 'B', 'C']);
  return (
    <main ref={handOverFocus}>
      <div>
        {names.map((name) => (
          <button key={name} type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
            {name}
          </button>
        ))}
      </div>
      <button type="button" disabled={isBusy}>
        Refresh
      </button>
    </main>
  );
}

/**
 * Waits, because the focus moves in a later frame or after a timer, not during the key press.
 */
const expectFocusOn = (name: string) =>
  waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name })));

it('hands the focus to the next control, then to the one before, then out of the emptied list', async () => {
  render(<Screen />);
  screen.getByText('B').focus();
  // Enter removes B and C follows it; without C only A is left in the list; without A the search
  // widens to the whole region and finds Refresh.
  for (const next of ['C', 'A', 'Refresh']) {
    await userEvent.keyboard('{Enter}');
    await expectFocusOn(next);
  }
});

it('gives the focus back to a control that was disabled for a while', async () => {
  const { rerender } = render(<Screen />);
  screen.getByText('Refresh').focus();
  await userEvent.keyboard('{Enter}');
  rerender(<Screen isBusy />);
  // The button's parent holds the focus meanwhile. Enabling the button before this has happened
  // would not test the way back.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('main')));
  rerender(<Screen />);
  await expectFocusOn('Refresh');
});
