// @vitest-environment happy-dom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactNode, useRef, useState } from 'react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  AnchoredMenu,
  Dialog,
  DialogContent,
  DropdownMenuItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  Popover,
  pointAnchor,
  usePopover,
} from '.';
import { hasPressClosed, ignoreStraySecondPresses } from './hand/secondPress';

afterEach(cleanup);

/**
 * One name labels the button, the popover and, with "field" added, the input. Children are
 * rendered inside the popover, so a panel within a panel exists only while the outer one is open.
 */
function Panel({ name, children }: { name: string; children?: ReactNode }) {
  const { isOpen, trigger, popover } = usePopover();
  return (
    <>
      <button type="button" {...trigger}>
        {name}
      </button>
      {isOpen && (
        <Popover label={name} {...popover}>
          <input aria-label={`${name} field`} />
          {children}
        </Popover>
      )}
    </>
  );
}

function FruitMenu({ onChoose }: { onChoose: (name: string) => void }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // The icon and the space stand before the name, and typing `p` still has to reach the pear.
  const item = (name: string) => (
    <DropdownMenuItem key={name} onClick={() => onChoose(name)}>
      <svg aria-hidden /> {name}
    </DropdownMenuItem>
  );
  return (
    <>
      <button type="button" ref={button} onClick={() => setOpen(!isOpen)}>
        Fruit
      </button>
      {isOpen && (
        <AnchoredMenu label="Fruit" anchor={button} onClose={() => setOpen(false)}>
          {['apple', 'pear'].map(item)}
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>berries</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>{item('currant')}</DropdownMenuSubContent>
          </DropdownMenuSub>
        </AnchoredMenu>
      )}
    </>
  );
}

const button = (name: string) => screen.getByRole('button', { name });
/**
 * `queryAllByRole` gives an empty list where nothing is open, while `getAllByRole` would throw.
 * The labels come in document order, the outer popover first.
 */
const dialogs = () => screen.queryAllByRole('dialog').map((dialog) => dialog.getAttribute('aria-label'));

test('nested popovers stay open while the inner one is used, and close from the inside out', async () => {
  render(
    <Panel name="Outer">
      <Panel name="Inner" />
    </Panel>,
  );
  await userEvent.click(button('Outer'));
  await userEvent.click(button('Inner'));
  // A press in the inner popover must not count as one beside the outer popover.
  await userEvent.click(screen.getByLabelText('Inner field'));
  expect(dialogs()).toEqual(['Outer', 'Inner']);
  await userEvent.keyboard('{Escape}');
  expect(dialogs()).toEqual(['Outer']);
  // Closing hands the focus back to the button that opened the popover, which here lies in the
  // outer one.
  expect(document.activeElement).toBe(button('Inner'));
  await userEvent.click(document.body);
  expect(dialogs()).toEqual([]);
});

describe('a press beside what is open', () => {
  let stop = () => {};
  // `ignoreStraySecondPresses` returns what ends it. Each case starts its own and ends it
  // afterwards, so that none is left at work in the tests that follow.
  beforeEach(() => {
    stop = ignoreStraySecondPresses();
  });
  afterEach(() => stop());

  /** Presses a part of the screen, each at another place. */
  let clientX = 0;
  const press = (part: Element, keys: string) => {
    // The position is declared outside the cases and runs on through all of them: the first press
    // is at 20, the next at 40.
    clientX += 20;
    return userEvent.pointer({ keys, target: part, coords: { clientX, clientY: 0 } });
  };

  test.each([
    // A mouse goes on to what it hits.
    ['Popover', '[MouseLeft]', ['Task']],
    ['Fruit', '[MouseLeft]', ['Task']],
    ['Popover', '[TouchA]', []],
    ['Fruit', '[TouchA]', []],
  ])('closes a %s (%s), and begins nothing on free room', async (name, keys, done) => {
    const seen: string[] = [];
    render(
      <>
        <Panel name="Popover" />
        <FruitMenu onChoose={() => {}} />
        <button type="button" onClick={() => seen.push('Task')}>
          Task
        </button>
        <p onPointerUp={() => hasPressClosed() || seen.push('Line')}>Room</p>
      </>,
    );
    // Two rounds: open and press the button, then open again and press the plain text. Each round
    // has to find the overlay open before the press and gone after it.
    for (const beside of [button('Task'), screen.getByText('Room')]) {
      await press(button(name), keys);
      expect(screen.queryByRole('dialog') ?? screen.queryByRole('menu')).toBeTruthy();
      await press(beside, keys);
      expect(screen.queryByRole('dialog') ?? screen.queryByRole('menu')).toBeNull();
    }
    // With a mouse the list holds 'Task' but no 'Line': the click on the button goes through,
    // while the paragraph asks `hasPressClosed` and holds back. With touch neither press may leave
    // an entry.
    expect(seen).toEqual(done);

    // The next press counts again, and one on the button only closes.
    seen.length = 0;
    await press(button('Task'), keys);
    await press(screen.getByText('Room'), keys);
    expect(seen).toEqual(['Task', 'Line']);
    await press(button(name), keys);
    // The button lies outside what it opened. If the press closed the overlay and the click then
    // toggled it once more, it would be open again.
    await press(button(name), keys);
    expect(screen.queryByRole('dialog') ?? screen.queryByRole('menu')).toBeNull();
  });
});

test('a popover can leave the caret in a text', async () => {
  const onClose = vi.fn();
  const { rerender } = render(<textarea />);
  await userEvent.click(screen.getByRole('textbox'));
  // The popover is added only after the textarea has the focus, so its opening must not take the
  // focus either.
  rerender(
    <>
      <textarea />
      <Popover label="Colors" anchor={pointAnchor(10, 10)} keepFocus onClose={onClose}>
        <button type="button">Red</button>
      </Popover>
    </>,
  );
  // A click on a button would normally move the focus to it; `keepFocus` has to prevent that.
  await userEvent.click(button('Red'));
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
  // The key goes to the textarea, outside the popover, and still has to close it.
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

// `|` separates the steps. In the fourth case End reaches `berries`, ArrowRight opens it and goes
// to `currant`, and Enter chooses that.
test.each([
  ['{Enter}', 'apple'],
  ['{ArrowDown}|{Enter}', 'pear'],
  ['p|{Enter}', 'pear'],
  ['{End}|{ArrowRight}|{Enter}', 'currant'],
  ['{Escape}', undefined],
])('in a menu inside a popover, %s chooses %s and closes only the menu', async (keys, chosen) => {
  const onChoose = vi.fn();
  render(
    <Panel name="Outer">
      <FruitMenu onChoose={onChoose} />
    </Panel>,
  );
  await userEvent.click(button('Outer'));
  await userEvent.click(button('Fruit'));
  // The menu may focus its first item a moment after it opens. Keys sent before that would go to
  // something else.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('menuitem', { name: 'apple' })));
  for (const step of keys.split('|')) {
    const before = document.activeElement;
    await userEvent.keyboard(step);
    // Each step has to move the focus before the next key is sent. This holds for the last step
    // too, as closing the menu returns the focus to its button.
    await waitFor(() => expect(document.activeElement).not.toBe(before));
  }
  // After Escape there is no call at all, so the optional chain gives the `undefined` of that
  // case.
  expect(onChoose.mock.calls[0]?.[0]).toBe(chosen);
  expect(screen.queryByRole('menu')).toBeNull();
  expect(dialogs()).toEqual(['Outer']);
  expect(document.activeElement).toBe(button('Fruit'));
});

// React passes events up the component tree, wherever the dialog stands in the DOM, so the
// handlers on the table would see them unless `isolated` stops them.
test('an isolated dialog closes by Escape without its owner seeing the key or a press', async () => {
  const [onOpenChange, seen] = [vi.fn(), vi.fn()];
  render(
    <table onClick={seen} onKeyDown={seen}>
      <caption>
        <Dialog open onOpenChange={onOpenChange}>
          <DialogContent isolated aria-label="Edit">
            <input />
          </DialogContent>
        </Dialog>
      </caption>
    </table>,
  );
  // `type` clicks the field before it types, so this one line tries both the press and the keys.
  await userEvent.type(screen.getByRole('textbox'), 'a{Escape}');
  expect(onOpenChange.mock.calls.map(([isOpen]) => isOpen)).toEqual([false]);
  expect(seen).not.toHaveBeenCalled();
});
