// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { leaveKeysToInputMethods } from './inputMethodKeys';

it('keeps the keys of an input method from everybody, in whatever order the browser reports them', () => {
  leaveKeysToInputMethods();
  const onKeyDown = vi.fn();
  // Registered after the guard on the same target and phase, so only stopImmediatePropagation can
  // keep a key from it.
  window.addEventListener('keydown', onKeyDown, true);
  const isHeard = (key: string, keyCode: number, isComposing: boolean) => {
    onKeyDown.mockClear();
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, isComposing, bubbles: true }));
    return onKeyDown.mock.calls.length === 1;
  };
  // Each sign has to do alone: the Enter that ended the word has only its code 229, Escape has its
  // usual code 27 and only isComposing. The phone's key has 229 as well, but is let through for
  // its name.
  expect({
    'Enter within a word': isHeard('Enter', 229, true),
    'Enter that has just ended the word': isHeard('Enter', 229, false),
    'Escape within a word': isHeard('Escape', 27, true),
    'Enter after that': isHeard('Enter', 13, false),
    'any key of a phone': isHeard('Unidentified', 229, false),
  }).toEqual({
    'Enter within a word': false,
    'Enter that has just ended the word': false,
    'Escape within a word': false,
    'Enter after that': true,
    'any key of a phone': true,
  });
});
