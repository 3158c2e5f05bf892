// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isEntryHeld } from '../../kit/hand/keyOwner';
import { signInAs } from '../testing/signInAs';
import { NotificationProvider, type Notifications, useNotification } from './NotificationProvider';
import { endFailure, noteFailure } from './savedAgain';

/**
 * Set anew whenever the probe renders, so a test can call the provider from outside React.
 */
let notices: Notifications;
/**
 * It has to stand inside the provider, as `useNotification` throws without one.
 */
function Probe() {
  notices = useNotification();
  return null;
}

/**
 * `onClose` is not among the props that a test passes: the provider adds it when it draws the
 * component.
 */
function Update({ version, onClose }: { version: string; onClose: () => void }) {
  return <button type="button" onClick={onClose}>{`Install ${version}`}</button>;
}

// The clock is replaced before anything is drawn, so that the timers of the notices run on the
// fake one. Each test has a provider of its own, whose ids begin at 1 again.
beforeEach(() => {
  vi.useFakeTimers();
  render(
    <NotificationProvider>
      <Probe />
    </NotificationProvider>,
  );
});
// Unmounts first, so that a timer cleared on the way out still meets the clock that made it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * In the order of the page, with the sign before a text, the label of its action and the × of its
 * button.
 */
const texts = () => [...document.querySelectorAll('.notification')].map((notice) => notice.textContent);

// After 2500 ms the second notice goes, after 5000 the first, which has the default duration. The
// third would have 1000 ms left when it is closed by hand.
it('shows notices oldest first, each for its own time', () => {
  act(() => {
    notices.showNotification({ message: 'Could not save' });
    notices.showNotification({ message: 'Saved', type: 'success', duration: 2500 });
    notices.showNotification({ message: 'Waiting', type: 'warning', duration: 6000 });
  });
  expect(texts()).toEqual(['⚠️Could not save×', '✅Saved×', 'Waiting×']);
  act(() => vi.advanceTimersByTime(2500));
  expect(texts()).toEqual(['⚠️Could not save×', 'Waiting×']);
  act(() => vi.advanceTimersByTime(2500));
  expect(texts()).toEqual(['Waiting×']);
  fireEvent.click(screen.getByLabelText('Close notification'));
  expect(texts()).toEqual([]);
});

// A repeated text takes the place of the earlier one under a new id, so its time begins again. The
// two with an action stay side by side, though their texts are equal.
it('shows a repeated text once, for its full time, but every notice that has an action', () => {
  const moved = { message: 'Moved', type: 'warning', action: { label: 'Undo', onClick: () => {} } } as const;
  act(() => notices.showNotification({ message: 'Locked' }));
  act(() => vi.advanceTimersByTime(4000));
  act(() => {
    for (const notice of [{ message: 'Locked' }, moved, moved]) notices.showNotification(notice);
  });
  const expected = ['⚠️Locked×', 'MovedUndo×', 'MovedUndo×'];
  expect(texts()).toEqual(expected);
  // This is 8000 ms after the first "Locked", which would have gone at 5000. The second was shown
  // at 4000 and lasts until 9000.
  act(() => vi.advanceTimersByTime(4000));
  expect(texts()).toEqual(expected);
});

it('runs an action once and closes', () => {
  const onClick = vi.fn();
  act(() => notices.showNotification({ message: 'Moved', action: { label: 'Undo', onClick } }));
  fireEvent.click(screen.getByText('Undo'));
  expect(onClick).toHaveBeenCalledOnce();
  expect(texts()).toEqual([]);
});

it('keeps a component until it closes itself or is hidden by its id', () => {
  act(() => {
    notices.showNotification({ component: Update, props: { version: '1' } });
    notices.showNotification({ component: Update, props: { version: '2' } });
  });
  // Far beyond the default 5000 ms, which is given to texts only.
  act(() => vi.advanceTimersByTime(60_000));
  fireEvent.click(screen.getByText('Install 1'));
  expect(screen.queryByText('Install 1')).toBeNull();
  // The second notice of this provider has the id 2, as ids are counted up from 1.
  act(() => notices.hideNotification(2));
  expect(screen.queryByText('Install 2')).toBeNull();
});

// Only the last of the four passes `outlivesAccount`: the first has an action, the second has no
// message, and the third follows some work.
it("does not show one account's reminders and jobs to the next", () => {
  act(() => {
    notices.showNotification({ message: 'Call the dentist', action: { label: 'Open task', onClick: () => {} } });
    notices.showNotification({ component: Update, props: { version: '2' } });
    // This promise never settles, so the notice cannot have gone by itself when it is missing
    // below.
    notices.showNotification({ message: 'Creating your page...', until: new Promise(() => {}) });
    notices.showNotification({ message: 'Your session has ended', type: 'warning' });
  });
  act(signInAs);
  expect(texts()).toEqual(['Your session has ended×']);
  expect(screen.queryByText('Install 2')).toBeNull();
});

/**
 * Without a duration of its own it gets 5000 ms, and with an action they wait for a sign of
 * somebody.
 */
const task = { message: 'Call the dentist', action: { label: 'Open task', onClick: () => {} } };

// The first minute does not count, as nobody has moved. The pointer starts the 5000 ms, and the
// focus stops them at 4000. What had passed is not carried over: after the focus has left, the
// full 5000 ms run again.
it('waits with what can be pressed until somebody is there, and as long as it has the focus', () => {
  act(() => void notices.showNotification(task));
  act(() => vi.advanceTimersByTime(60_000));
  expect(texts()).toHaveLength(1);
  fireEvent.pointerMove(document.body);
  act(() => vi.advanceTimersByTime(4000));
  act(() => screen.getByText('Open task').focus());
  act(() => vi.advanceTimersByTime(60_000));
  expect(texts()).toHaveLength(1);
  act(() => screen.getByText('Open task').blur());
  // Losing the focus is not among the signs that start the time, so a key has to follow.
  fireEvent.keyDown(document.body, { key: 'a' });
  act(() => vi.advanceTimersByTime(5000));
  expect(texts()).toEqual([]);
});

it('is reached by F8, and gives the focus back by Escape, when it is closed, and when it goes by itself', () => {
  render(<input aria-label="Title" />);
  const field = screen.getByLabelText('Title');
  const lead = () => {
    field.focus();
    fireEvent.keyDown(field, { key: 'F8' });
    return document.activeElement;
  };
  // The keys are listened to only while a notice is shown, so F8 does nothing yet.
  expect(lead()).toBe(field);
  act(() => {
    notices.showNotification(task);
    notices.showNotification({ message: 'Saved', duration: 2000 });
  });
  // F8 goes through the notices from the latest back, and takes the first thing that can be
  // focused.
  expect(lead()?.closest('.notification')?.textContent).toBe('⚠️Saved×');
  fireEvent.keyDown(document.activeElement ?? field, { key: 'Escape' });
  expect(document.activeElement).toBe(field);
  lead();
  // A notice without an action goes on time even while it has the focus, which then returns to the
  // field.
  act(() => vi.advanceTimersByTime(2000));
  expect(texts()).toHaveLength(1);
  expect(document.activeElement).toBe(field);
  expect(lead()).toBe(screen.getByText('Open task'));
  fireEvent.click(screen.getByText('Open task'));
  expect(document.activeElement).toBe(field);
});

/**
 * Defined once outside the component, so that React calls it when the field appears and not at
 * every render. On removal it gets null.
 */
const takeFocus = (field: HTMLInputElement | null) => field?.focus();

/** Its field closes when it is left. */
function Value({ opens }: { opens: boolean }) {
  const [isOpen, setOpen] = useState(true);
  // `opens || undefined` leaves the attribute out. A plain false would be written as the text
  // "false", and `[data-opens-value]` would still match it.
  return (
    <p>
      {isOpen ? (
        <input ref={takeFocus} aria-label="Count" defaultValue="12" onBlur={() => setOpen(false)} />
      ) : (
        <button type="button" data-opens-value={opens || undefined} onClick={() => setOpen(true)}>
          12
        </button>
      )}
    </p>
  );
}

// With the mark, the way back clicks the button, and the new field takes the focus. Without it,
// the button itself gets the focus, and its entry is held so that the next key does not replace
// the value.
it.each([true, false])(
  'leads back to a value whose field has closed, and no key replaces it (opens: %s)',
  async (opens) => {
    render(<Value opens={opens} />);
    act(() => void notices.showNotification(task));
    // Moving the focus to the notice blurs the field, which closes. The way back therefore starts
    // from the nearest element around it that is still on the page.
    fireEvent.keyDown(screen.getByLabelText('Count'), { key: 'F8' });
    // Awaited, so that the reopened field is drawn and the queued step that moves its caret has
    // run.
    await act(async () => void fireEvent.keyDown(screen.getByText('Open task'), { key: 'Escape' }));
    expect(document.activeElement).toBe(opens ? screen.getByLabelText('Count') : screen.getByText('12'));
    expect(isEntryHeld()).toBe(!opens);
  },
);

it('stands away from the line that is written', () => {
  // The mock reads these at each call, so a test moves an element by assigning a new box.
  const boxes = { field: new DOMRect(0, 700, 800, 20), notice: new DOMRect(500, 690, 300, 60) };
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function (this: HTMLElement) {
    return this.matches('input') ? boxes.field : boxes.notice;
  });
  render(<input aria-label="Title" />);
  screen.getByLabelText('Title').focus();
  const { dataset } = document.documentElement;
  act(() => void notices.showNotification({ message: 'Saved' }));
  // The notice spans 690 to 750 and the field 700 to 720, so it would cover the line. Showing a
  // notice places it at once, without waiting for a frame.
  expect(dataset.notices).toBe('top');
  boxes.notice = new DOMRect(500, 60, 300, 60);
  boxes.field = new DOMRect(0, 80, 800, 20);
  fireEvent.input(screen.getByLabelText('Title'));
  // Typing only asks for a new placement in the next animation frame, so the clock has to pass
  // one.
  act(() => vi.advanceTimersByTime(20));
  expect(dataset.notices).toBeUndefined();
  vi.restoreAllMocks();
});

// Ending what never failed does nothing, and giving up the only failure leaves nothing to tell.
it('tells once that all is saved that had failed, and nothing of what was given up', () => {
  const isTold = () => texts().includes('✅Your changes are saved now.×');
  act(() => endFailure('never failed', true));
  act(() => void noteFailure('given up'));
  act(() => endFailure('given up', false));
  expect(isTold()).toBe(false);
  act(() => {
    for (const change of ['page', 'value', 'given up']) noteFailure(change);
    endFailure('page', true);
    endFailure('value', true);
  });
  expect(isTold()).toBe(false);
  // Giving up the last one empties the set. It is told all the same, as two others were stored
  // since the set was last empty.
  act(() => endFailure('given up', false));
  expect(isTold()).toBe(true);
});
