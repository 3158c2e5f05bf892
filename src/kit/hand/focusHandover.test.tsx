// @vitest-environment happy-dom
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { handOverFocus, leaveFocusTo, returnLostFocus } from './focusHandover';

let stop: () => void;
beforeEach(() => {
  stop = returnLostFocus();
});
afterEach(() => {
  // Unmounting changes the document while the net may still be watching. Stopping right after it
  // disconnects the observer and cancels the pending frame, so no restore reaches into the next
  // test.
  cleanup();
  stop();
});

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
 * Restoring waits for an animation frame after the key or the change, so the focus has to be
 * polled.
 */
const expectFocusOn = (name: string) =>
  waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name })));

it('hands the focus to the next control, then to the one before, then out of the emptied list', async () => {
  render(<Screen />);
  screen.getByText('B').focus();
  // B goes and C follows its spot; C goes and nothing follows, so A before it is next; A goes and
  // the `div` has no stops left, so the climb to `main` finds Refresh.
  for (const next of ['C', 'A', 'Refresh']) {
    await userEvent.keyboard('{Enter}');
    await expectFocusOn(next);
  }
});

function Trash() {
  const [names, setNames] = useState(['A', 'B', 'C']);
  return (
    <ul ref={handOverFocus}>
      {names.map((name) => (
        <li key={name}>
          <input type="checkbox" aria-label={name} />
          <button type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
            Restore {name}
          </button>
          <button type="button">Delete {name}</button>
        </li>
      ))}
    </ul>
  );
}

it('hands the focus to the same control of a neighboring item when the whole item goes', async () => {
  render(<Trash />);
  screen.getByText('Restore B').focus();
  // Restore B has the counterparts Restore C and Restore A, next item first. Without them the
  // checkbox of C would win, being the first stop after the gap. Restore C has no next item, which
  // leaves Restore A.
  for (const next of ['Restore C', 'Restore A']) {
    await userEvent.keyboard('{Enter}');
    await expectFocusOn(next);
  }
});

it('gives the focus back to a control that was disabled for a while', async () => {
  const { rerender } = render(<Screen />);
  screen.getByText('Refresh').focus();
  // Refresh has no handler; the key is needed because it makes the net record the place and start
  // watching for changes of `disabled`.
  await userEvent.keyboard('{Enter}');
  rerender(<Screen isBusy />);
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('main')));
  rerender(<Screen />);
  await expectFocusOn('Refresh');
});

function Application() {
  const [step, setStep] = useState<'closed' | 'open' | 'saving' | 'other screen'>('closed');
  if (step === 'other screen') return <main>Another screen</main>;
  return (
    <main>
      <button type="button" onClick={() => setStep('open')}>
        Open
      </button>
      {step !== 'closed' && (
        <div>
          <button type="button" disabled={step === 'saving'} onClick={() => setStep('saving')}>
            Save
          </button>
          <button type="button" onClick={() => setStep('closed')}>
            Close
          </button>
        </div>
      )}
      <button type="button" onClick={() => setStep('open')}>
        Refuse
      </button>
      <button type="button" onClick={() => setStep('other screen')}>
        Leave
      </button>
    </main>
  );
}

it('gives a lost focus back to whoever had it last, or to the content of the screen', async () => {
  render(<Application />);
  const press = async (name: string) => {
    screen.getByText(name).focus();
    await userEvent.keyboard('{Enter}');
  };
  const scrollIntoView = vi.fn();
  // The net scrolls to a visited control that takes the focus back. Pressing Open leaves the focus
  // where it is, so the one call comes from closing.
  screen.getByText('Open').scrollIntoView = scrollIntoView;
  await press('Open');
  await press('Close');
  await expectFocusOn('Open');
  expect(scrollIntoView).toHaveBeenCalledOnce();
  await press('Leave');
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('main')));
});

it('gives the focus back to a control whose work was refused', async () => {
  render(<Application />);
  screen.getByText('Open').click();
  await waitFor(() => screen.getByText('Save').focus());
  await userEvent.keyboard('{Enter}');
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('Save').parentElement));
  act(() => screen.getByText('Refuse').click());
  await expectFocusOn('Save');
});

/**
 * The pressed key becomes the React `key` of the second text, so Enter replaces that element with
 * a new one that was not visited.
 */
function Texts() {
  const [saved, setSaved] = useState('');
  return (
    <main>
      <textarea aria-label="Title" />
      <textarea key={saved} aria-label="About" onKeyDown={(event) => setSaved(event.key)} />
    </main>
  );
}

it('gives the focus to no other text when one was ended', async () => {
  render(<Texts />);
  await userEvent.click(screen.getByLabelText('Title'));
  await userEvent.click(screen.getByLabelText('About'));
  await userEvent.keyboard('{Enter}');
  // Title was visited and is still there, but another text is passed over when the pressed control
  // was a text.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('main')));
});

function Rows() {
  const [rows, setRows] = useState(['Bread', 'Milk']);
  return (
    <main>
      <button type="button">Sort</button>
      <table>
        <tbody>
          {rows.map((name) => (
            <tr key={name}>
              <td>
                <button type="button" onClick={() => setRows(rows.filter((other) => other !== name))}>
                  {name}
                </button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </main>
  );
}

it('gives the focus to no other row of a table, whose cells would take the next keys', async () => {
  render(<Rows />);
  // Visited in this order, Bread would be next after Milk. The removed button still sits in its
  // detached row, so Bread counts as being in another row, while Sort is in none.
  for (const name of ['Sort', 'Bread', 'Milk']) screen.getByText(name).focus();
  await userEvent.keyboard('{Enter}');
  await expectFocusOn('Sort');
});

function Tabs() {
  const [step, setStep] = useState(0);
  const next = () => setStep((before) => before + 1);
  return (
    <main>
      <button type="button">First</button>
      {step >= 2 && <button type="button">Added</button>}
      {step === 0 && (
        <form
          onKeyDown={() => {
            // The input still has the focus at this point, so nothing moves yet. The document has
            // already captured this key, so the listener that ends the handover waits for the next
            // one. `Added` exists from step 2 on; until then First is the answer.
            leaveFocusTo(() => screen.queryByText('Added') ?? screen.getByText('First'));
            next();
          }}
        >
          <input aria-label="Name" />
        </form>
      )}
      <button type="button" onClick={next}>
        Later
      </button>
    </main>
  );
}

it('gives the focus to whom a form leaves it that closes, and no more after the next key', async () => {
  render(<Tabs />);
  await userEvent.click(screen.getByLabelText('Name'));
  await userEvent.keyboard('{Enter}');
  expect(document.activeElement).toBe(screen.getByText('First'));
  act(() => screen.getByText('Later').click());
  await expectFocusOn('Added');
  // This key ends the handover, and a letter on a button is no press for the net, which stops
  // watching as well.
  await userEvent.keyboard('a');
  act(() => screen.getByText('Added').blur());
  act(() => screen.getByText('Later').click());
  await act(() => new Promise(requestAnimationFrame));
  expect(document.activeElement).toBe(document.body);
});
