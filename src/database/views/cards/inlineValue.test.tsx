// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { useStore } from 'zustand';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import { signInAs } from '../../../core/testing/signInAs';
import { MentionService } from '../../../data/comments/MentionService';
import type { PropertyType, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { DatabaseSessionContext, useDatabaseSession } from '../../session/session';
import { FakeServer, property } from '../../session/testing/fakeDatabase';
import { PropertyLines } from './PropertyLines';

afterEach(() => {
  cleanup();
  signInAs();
});

function Card({ shown }: { shown: SchemaProperty[] }) {
  // Subscribes to the row, so a saved value is drawn again as it would be in a view. Nothing is
  // drawn until the row has been loaded.
  const row = useStore(useDatabaseSession().rows, (state) => state.rows.get('row'));
  return row && <PropertyLines row={row} properties={shown} limit={40} />;
}

/** A card that shows one value, and others when they are named, beside a button. */
async function showCard(type: PropertyType, value: PropertyValue, config = {}, ...others: SchemaProperty[]) {
  const shown = [property('Value', type, 1, config), ...others];
  const rows = [{ id: 'row', properties: { title: 'Trip', Value: value } }];
  const server = new FakeServer(rows, [property('title', 'title'), ...shown]);
  const { session, start } = server.open();
  // The row must be in the store before the card is rendered, since the tests look for its value
  // right away.
  await act(async () => {
    start();
    await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(1));
  });
  render(
    <NotificationProvider>
      <DatabaseSessionContext value={session}>
        <Card shown={shown} />
      </DatabaseSessionContext>
      <button type="button">Elsewhere</button>
    </NotificationProvider>,
  );
  return server;
}

/**
 * Values are named by their label; the button beside the card has none and is known by its text.
 */
const focusedName = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent;
const leave = () => userEvent.click(screen.getByText('Elsewhere'));

// Without `saved` nothing may be sent. Typing goes on at the end of a text, so "one" becomes
// "one!", but it replaces a number, so 3 becomes 4 and not 34. Escape drops the typed "!". For the
// changed date any object will do as the saved value.
it.each<[PropertyType, PropertyValue, keys: string, label: string, saved?: unknown]>([
  ['text', 'one', '!{Enter}', 'Edit Value: one!', 'one!'],
  ['text', 'see https://a.example', '!{Escape}', 'Edit Value: see https://a.example'],
  ['number', 3, '4{Enter}', 'Edit Value: 4', 4],
  ['url', '', 'https://a.example{Enter}', 'Edit Value: https://a.example', 'https://a.example'],
  ['date', '2026-05-01', '{Escape}', 'Edit Value: May 1, 2026'],
  ['date', '2026-05-01', '2026-05-03{Enter}', 'Edit Value: May 3, 2026', expect.objectContaining({})],
])('a %s of %j on a card is edited after one press, and a text with the focus again after %s', async (...value) => {
  const [type, start, keys, label, saved] = value;
  const server = await showCard(type, start);
  await userEvent.tab();
  await userEvent.keyboard(`{Enter}${keys}`);
  await vi.waitFor(() => expect(focusedName()).toBe(label));
  // Compares the whole list of saves, so one sent twice fails as well.
  expect(server.saves.map(({ value }) => value)).toEqual(saved === undefined ? [] : [saved]);
});

it.each<[PropertyType, PropertyValue, opened: string]>([
  ['text', 'one', 'Value on Trip'],
  ['people', [{ name: 'Ann' }], 'Search people...'],
  ['files', [{ name: 'a.txt', url: 'https://a.example/a.txt' }], 'Open a.txt full screen'],
])('a %s value on a card is a text again once something else is pressed', async (type, start, opened) => {
  // The people cell looks for people when it opens; here it finds none, without asking a server.
  vi.spyOn(MentionService, 'readPeople').mockResolvedValue([]);
  await showCard(type, start);
  await userEvent.click(screen.getByRole('button', { name: /^Edit Value/ }));
  await vi.waitFor(() => expect(focusedName()).toBe(opened));
  await leave();
  expect(screen.getByRole('button', { name: /^Edit Value: / })).toBeTruthy();
  // The value turns back into a text without pulling the focus away from what was pressed.
  expect(focusedName()).toBe('Elsewhere');
});

it('keeps what is no number on a card, until it is corrected, while another value is edited', async () => {
  const server = await showCard('number', 3, {}, property('Note', 'text', 2));
  await userEvent.click(screen.getByText('3'));
  // "1/2" is no number, so it is refused and its field stays open although the cell is no longer
  // the edited one.
  await userEvent.keyboard('1/2');
  await leave();
  const field = screen.getByRole('spinbutton');
  expect(field).toHaveProperty('value', '1/2');
  // Editing Note must leave the number's field mounted: `field` is used again below, and a new
  // element would not receive that typing.
  await userEvent.click(screen.getByRole('button', { name: /^Edit Note/ }));
  await userEvent.keyboard('half{Enter}');
  await vi.waitFor(() => expect(server.saves.at(-1)?.value).toBe('half'));
  await userEvent.clear(field);
  await userEvent.type(field, '0.5');
  await leave();
  // Once 0.5 is accepted nothing is refused any more, so the field gives way to the text.
  expect(screen.queryByRole('spinbutton')).toBeNull();
  expect(server.saves.at(-1)?.value).toBe(0.5);
});

it('goes on with a text on a card when an earlier one of it is refused meanwhile', async () => {
  const server = await showCard('text', 'one');
  // The first save, "one two", waits in this list until the test releases it. By then " three" has
  // been typed in the reopened cell.
  const held: Array<() => void> = [];
  Object.assign(server, { held, lockedRowId: 'row' });
  await userEvent.tab();
  await userEvent.keyboard('{Enter} two{Enter}');
  await vi.waitFor(() => expect(held).toHaveLength(1));
  await userEvent.keyboard('{Enter} three');
  // The server lets go of the list, while the local `held` still has the entry to release. The row
  // is locked at that moment, so the save is refused.
  Object.assign(server, { held: null });
  await act(async () => held[0]?.());
  await screen.findByTitle(/^Not saved/);
  Object.assign(server, { lockedRowId: null });
  // The refusal must not have reset the open field: " four" follows what was typed before, and the
  // last save holds all four words.
  await userEvent.keyboard(' four{Enter}');
  await vi.waitFor(() => expect(server.saves.at(-1)?.value).toBe('one two three four'));
});

// A button is drawn by its own cell, whether it is edited or not. As a text, the value with
// `clicked: true` would read "Clicked".
it('shows a button on a card by its label, not as a text that presses it', async () => {
  await showCard('button', { type: 'button', clicked: true }, { label: 'Finish' });
  expect(screen.getByRole('button', { name: 'Finish' })).toBeTruthy();
  expect(screen.queryByText('Clicked')).toBeNull();
});

it('gives a value on a card that nobody can edit no editor, and a computed one the focus on its tools', async () => {
  await showCard('created_time', null);
  expect(screen.queryByRole('button', { name: /Value/ })).toBeNull();
  // Removes the first card, which would otherwise stay in the document beside the second one.
  cleanup();
  await showCard('formula', null, { expression: '1 + 2' });
  await userEvent.tab();
  // A formula without a result shows "Empty" and says "Open" instead of "Edit", as its cell has
  // tools but no editor. Enter passes the focus to the first of them.
  expect(focusedName()).toBe('Open Value: Empty');
  await userEvent.keyboard('{Enter}');
  expect(focusedName()).toBe('Refresh formula');
});
