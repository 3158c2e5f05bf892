// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { ColorToken } from '../../shared/contentColors';
import { EditorColorPanel } from './EditorColorPanel';

// Panels are unmounted and storage is emptied, so that colors remembered in one test do not show
// up in the next.
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const TEXT = 'text';
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

/** Closes with the choice, as a block's menu does. */
function Menu({ onChange }: { onChange: (color: ColorToken | null) => void }) {
  const [isOpen, setOpen] = useState(true);
  const choose = (color: ColorToken | null) => {
    // Closes before the choice is reported, so the panel is on its way out while it still handles
    // the click.
    setOpen(false);
    onChange(color);
  };
  return isOpen && <EditorColorPanel label="Text" role={TEXT} value={null} onChange={choose} />;
}

it('applies only a whole custom color, and remembers it although the choice closes the panel', async () => {
  const onChange = vi.fn();
  render(<Menu onChange={onChange} />);
  await userEvent.clear(screen.getByLabelText('Custom hex color'));
  // Three digits are not accepted as a short form: Apply stays disabled and the hint shows. The
  // next keys complete the text to "#a1b2c3", which is reported in capitals.
  await userEvent.keyboard('#a1b');
  expect(button('Apply custom color').disabled).toBe(true);
  expect(screen.getByRole('status').textContent).toBe('Enter a color like #1B2232.');
  await userEvent.keyboard('2c3');
  await userEvent.click(button('Apply custom color'));

  // A fresh mount reads the stored colors again, so finding the button proves that the color
  // outlived the first panel. Two equal calls are expected, one from Apply and one from the recent
  // color.
  render(<Menu onChange={onChange} />);
  await userEvent.click(button('Use recent color #A1B2C3'));
  expect(onChange.mock.calls).toEqual(Array(2).fill([{ kind: 'custom', hex: '#A1B2C3' }]));
});

it('warns of low contrast, and leads the arrow keys around the swatches', async () => {
  const value = { kind: 'custom', hex: '#7A7A7A' } as const;
  render(<EditorColorPanel label="Text" role={TEXT} value={value} backgroundHex="#FFFFFF" onChange={() => {}} />);
  expect(screen.getByText(/^Contrast/).textContent).toBe('Contrast 4.29:1. Low contrast may be hard to read.');
  // Down moves three places, from Default to the third swatch, orange. Up returns to Default, and
  // Left wraps around to the last swatch, red.
  button('Default text color').focus();
  await userEvent.keyboard('{ArrowDown}');
  expect(document.activeElement).toBe(button('Orange text color'));
  await userEvent.keyboard('{ArrowUp}{ArrowLeft}');
  expect(document.activeElement).toBe(button('Red text color'));
});
