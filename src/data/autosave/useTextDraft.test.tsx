// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { useTextDraft } from './useTextDraft';

// The calls of `save` are not reset here; `play` clears them before it renders.
afterEach(cleanup);

const save = vi.fn();

/**
 * The prop `stored` stands for the text from elsewhere: rendering again with another one makes the
 * hook receive it. The input falls back to it while the draft is null.
 */
function Field({ stored, type }: { stored: string; type?: string }) {
  const field = useRef<HTMLInputElement>(null);
  const draft = useTextDraft(stored, field, { onMerge: save });
  return (
    <input
      ref={field}
      type={type}
      aria-label="Note"
      value={draft.text ?? stored}
      onFocus={() => draft.open()}
      onChange={(event) => draft.type(event.target.value)}
      onBlur={draft.close}
    />
  );
}

/** Opens a field with "Milk", types the texts, and lets others arrive. A bar is the caret. */
function play(typed: string[], arriving: string[], type?: string) {
  save.mockClear();
  const { rerender } = render(<Field stored="Milk" type={type} />);
  const field = screen.getByLabelText<HTMLInputElement>('Note');
  field.focus();
  field.setSelectionRange(4, 4);
  for (const marked of typed) {
    // The bar is cut out before the text is typed. The caret is placed after the change, because
    // setting a value moves it.
    fireEvent.change(field, { target: { value: marked.replace('|', '') } });
    field.setSelectionRange(marked.indexOf('|'), marked.indexOf('|'));
  }
  const receive = (stored: string) => rerender(<Field stored={stored} type={type} />);
  arriving.forEach(receive);
  return { field, receive };
}

// In "Milk!", the arrival of "Oat Milk" gives "Oat Milk!" and becomes the new origin, so "Oat
// Milk, 2" then adds only ", 2". In the last case "Milk and" equals the typed text: it becomes the
// origin without a merge, the field counts as untyped, and "Oat Milk and" is followed with no
// save.
it.each([
  ['follows when nothing was typed', [], ['Oat Milk', 'Oat Milk, 2'], 'Oat Milk|, 2', null],
  ['follows back to an earlier text', [], ['Milk, 2', 'Milk'], 'Milk|', null],
  ['gets the words of both', ['Milk and| tea'], ['Oat Milk'], 'Oat Milk and| tea', 'Oat Milk and tea'],
  ['gets one change after another', ['Milk!|'], ['Oat Milk', 'Oat Milk, 2'], 'Oat Milk!|, 2', 'Oat Milk!, 2'],
  ['keeps both words that replaced one', ['Tea|'], ['Soup'], 'Soup Tea|', 'Soup Tea'],
  ['goes on from its own save', ['Milk a|', 'Milk and|'], ['Milk and', 'Oat Milk and'], 'Oat Milk and|', null],
])('an open field %s', (_what, typed, arriving, shown, saved) => {
  const { value, selectionStart } = play(typed, arriving).field;
  expect(`${value.slice(0, selectionStart ?? 0)}|${value.slice(selectionStart ?? 0)}`).toBe(shown);
  expect(save.mock.lastCall?.[0] ?? null).toBe(saved);
});

// Both start with "Milk" selected, 0 to 4. A url field selects all 7 characters of "Milk, 2"
// again, while a text field shifts each end by itself, and text added behind offset 4 moves
// neither.
it.each([
  ['an address is still replaced as a whole by the next key', 'url', [0, 7]],
  ['the words of others are not', 'text', [0, 4]],
])('after a change from elsewhere, %s', (_what, type, selected) => {
  const { field, receive } = play([], [], type);
  field.select();
  receive('Milk, 2');
  expect([field.selectionStart, field.selectionEnd]).toEqual(selected);
});

it('does not mix two addresses', () => {
  expect(play(['ada@example.com|'], ['bob@example.com'], 'url').field.value).toBe('ada@example.com');
  expect(save).not.toHaveBeenCalled();
});

// The arrival during composition returns before the origin moves on from "Milk". The end of the
// composition therefore receives the same stored text once more and can still merge it.
it('changes no word while it is composed', () => {
  const { field, receive } = play(['Milkに|'], []);
  fireEvent.compositionStart(field);
  receive('Oat Milk');
  expect(field.value).toBe('Milkに');
  fireEvent.compositionEnd(field);
  expect(field.value).toBe('Oat Milkに');
});
