// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { navigateHistory, noteScreen, watchWaiting } from './historyNavigation';

// Each case names what somebody does after the request and whether the answer may still open its
// screen. The flag also decides whether the text keeps the focus.
it.each<[string, boolean, (line: HTMLElement, button: HTMLElement) => void]>([
  ['has done nothing since', true, () => {}],
  ['scrolls or looks around', true, (_, button) => button.dispatchEvent(new Event('pointerdown', { bubbles: true }))],
  ['writes on', false, (line) => line.dispatchEvent(new Event('keydown', { bubbles: true }))],
  ['has opened another screen', false, () => navigateHistory('/elsewhere')],
  [
    'has been on another screen',
    false,
    () => {
      navigateHistory('/elsewhere');
      // Noted while the address is /elsewhere: screens are told apart by path alone, so without
      // this the way back to /here would look like never having left.
      noteScreen();
      navigateHistory('/here');
    },
  ],
])('somebody who %s still waits: %s', (_, isWaiting, goOn) => {
  navigateHistory('/here');
  const line = document.body.appendChild(document.createElement('textarea'));
  const button = document.body.appendChild(document.createElement('button'));
  // The text from whose menu something was asked for has the focus again.
  line.focus();
  const waits = watchWaiting();
  // A press ends the wait only while a text field has the focus, so the pointerdown case waits on
  // once the textarea has lost it.
  if (isWaiting) line.blur();
  goOn(line, button);
  expect(waits()).toBe(isWaiting);
});
