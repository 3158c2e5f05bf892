// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { signInAs } from '../testing/signInAs';
import { NotificationProvider, type Notifications, useNotification } from './NotificationProvider';

let notices: Notifications;
function Probe() {
  notices = useNotification();
  return null;
}

function Update({ version, onClose }: { version: string; onClose: () => void }) {
  return <button type="button" onClick={onClose}>{`Install ${version}`}</button>;
}

beforeEach(() => {
  vi.useFakeTimers();
  render(
    <NotificationProvider>
      <Probe />
    </NotificationProvider>,
  );
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const texts = () => [...document.querySelectorAll('.notification')].map((notice) => notice.textContent);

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

it('shows a repeated text once, for its full time, but every notice that has an action', () => {
  const moved = { message: 'Moved', type: 'warning', action: { label: 'Undo', onClick: () => {} } } as const;
  act(() => notices.showNotification({ message: 'Locked' }));
  act(() => vi.advanceTimersByTime(4000));
  act(() => {
    for (const notice of [{ message: 'Locked' }, moved, moved]) notices.showNotification(notice);
  });
  const expected = ['⚠️Locked×', 'MovedUndo×', 'MovedUndo×'];
  expect(texts()).toEqual(expected);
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
  act(() => vi.advanceTimersByTime(60_000));
  fireEvent.click(screen.getByText('Install 1'));
  expect(screen.queryByText('Install 1')).toBeNull();
  act(() => notices.hideNotification(2));
  expect(screen.queryByText('Install 2')).toBeNull();
});

it("does not show one account's reminders and jobs to the next", () => {
  act(() => {
    notices.showNotification({ message: 'Call the dentist', action: { label: 'Open task', onClick: () => {} } });
    notices.showNotification({ component: Update, props: { version: '2' } });
    notices.showNotification({ message: 'Creating your page...', until: new Promise(() => {}) });
    notices.showNotification({ message: 'Your session has ended', type: 'warning' });
  });
  act(signInAs);
  expect(texts()).toEqual(['Your session has ended×']);
  expect(screen.queryByText('Install 2')).toBeNull();
});

it('gives the focus back when a notice is closed by keyboard', () => {
  render(<input aria-label="Title" />);
  act(() => void notices.showNotification({ message: 'Saved' }));
  const [field, close] = [screen.getByLabelText('Title'), screen.getByLabelText('Close notification')];
  field.focus();
  close.focus();
  fireEvent.click(close);
  expect(document.activeElement).toBe(field);
});
