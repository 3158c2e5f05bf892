// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import { logger } from '../../../shared/logger';
import { property } from '../../engine/testing';
import { extractTextFromRichText } from '../../engine/values/text';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer, makeRows } from '../../session/testing/fakeDatabase';
import { LAYOUT_COMPONENTS } from '../../views/registry';
import { DatabaseTable } from '../../views/table/DatabaseTable';
import { DatabaseScreen } from './DatabaseScreen';

afterEach(cleanup);
// The layout loaders and the logger are shared objects, so a spy left on them would reach into the
// next test.
afterEach(() => void vi.restoreAllMocks());

const showScreen = (server: FakeServer) => {
  // Each test calls the returned `stop` itself; the clean-up above only unmounts.
  const { session, start, stop } = server.open();
  render(
    <NotificationProvider>
      <DatabaseSessionContext value={session}>
        <DatabaseScreen />
      </DatabaseSessionContext>
    </NotificationProvider>,
  );
  // Starts after rendering, so the screen also goes through the time before the first answer.
  start();
  return { session, stop };
};

it('asks once for the code of a layout, and offers a reload in place of one that fails', async () => {
  // Fails on every call, so a second try would show in the count below.
  const load = vi.fn().mockRejectedValue(new Error('x is undefined'));
  vi.spyOn(LAYOUT_COMPONENTS, 'list').mockImplementation(load);
  // Keeps the expected error out of the output and counts it.
  const log = vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { stop } = showScreen(new FakeServer(makeRows(2), undefined, { view_type: 'list' }));
  expect(await screen.findByRole('button', { name: 'Reload the page' })).toBeTruthy();
  expect([load.mock.calls.length, log.mock.calls.length]).toEqual([1, 1]);
  stop();
});

it.each(['name', 'note', 'amount'])(
  'takes all values of a new row, also when the code of the table arrives while its %s is typed',
  async (typed) => {
    // The promise runs its function at once, so `arrive` is the real one before anyone can call
    // it.
    let arrive = () => {};
    const code = new Promise<typeof DatabaseTable>((resolve) => {
      arrive = () => resolve(DatabaseTable);
    });
    vi.spyOn(LAYOUT_COMPONENTS, 'table').mockImplementation(() => code);
    // The order here is also the order in which Tab leads through the values.
    const schema = [property('title', 'title'), property('note', 'text'), property('amount', 'number')];
    const { session, stop } = showScreen(new FakeServer(makeRows(1), schema));
    const button = await screen.findByRole('button', { name: 'New page' });
    await waitFor(() => expect(button).toHaveProperty('disabled', false));
    await userEvent.click(button);
    // Each run lets the code arrive at another value. For `name`, "M" goes into the early field,
    // then the table takes over, and "ilk" and Tab must go on in its cell without losing a letter.
    for (const [name, keys] of [
      ['name', 'Milk{Tab}'],
      ['note', 'Fresh{Tab}'],
      ['amount', '12'],
    ] as const) {
      await userEvent.keyboard(keys.slice(0, 1));
      // `act` lets React put the table in place before the next key.
      if (name === typed) await act(async () => arrive());
      await userEvent.keyboard(keys.slice(1));
    }
    await userEvent.keyboard('{Enter}');
    const { title, note, amount } = session.rows.getRows().at(-1)?.properties ?? {};
    // The title is stored as rich text and needs turning into a string, while the amount must be
    // the number 12 and not the text.
    expect([extractTextFromRichText(title), note, amount]).toEqual(['Milk', 'Fresh', 12]);
    stop();
  },
);

it('offers for all selected rows what is asked for on one of them, and for another row what that offers', async () => {
  vi.spyOn(LAYOUT_COMPONENTS, 'table').mockImplementation(async () => DatabaseTable);
  const { session, stop } = showScreen(new FakeServer(makeRows(4)));
  const findRow = (id: string) => waitFor(() => document.querySelector(`[data-row-id="${id}"] td`) as Element);
  const menuOf = async (id: string) => {
    fireEvent.contextMenu(await findRow(id));
    return (await screen.findByRole('menu')).getAttribute('aria-label');
  };
  await findRow('row-1');
  act(() => session.actions.toggleRow('row-1', true));
  // A single selected row still gets its own menu; the bulk menu takes more than one.
  expect(await menuOf('row-1')).toMatch(/^Row actions/);
  act(() => session.actions.toggleRow('row-2', true));
  // Two rows are selected now, but row-3 is not among them, so its menu is about itself alone.
  expect(await menuOf('row-3')).toMatch(/^Row actions/);
  expect(await menuOf('row-2')).toBe('Bulk actions for 2 selected pages');
  await userEvent.click(screen.getByRole('menuitem', { name: 'Delete 2 selected pages' }));
  // Of row-0 to row-3 the selected row-1 and row-2 are gone, and the others keep their order.
  await waitFor(() => expect(session.rows.getState().order).toEqual(['row-0', 'row-3']));
  stop();
});
