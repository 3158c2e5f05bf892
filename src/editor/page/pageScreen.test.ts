// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { PageDocument } from '../../data/pages/pageDocument';
import { samplePage } from '../../data/testing/samplePage';
import { catchTyping, leaveTyping } from '../../kit/hand/typedAhead';
import { createPageScreen } from './pageScreen';

it('leaves the keys to a new page that was asked for before the caret has reached its line', async () => {
  // This name hides the global one, so the DOM is reached through `window.document` below.
  const document = new PageDocument(samplePage('page'), 'ann');
  const { editor } = createPageScreen(
    document,
    () => ({ document, userId: 'ann' }),
    () => {},
  );
  const line = window.document.body.appendChild(window.document.createElement('div'));
  line.id = 'block-a';
  line.innerHTML = '<textarea aria-label="Line"></textarea>';
  const focused = () => window.document.activeElement?.getAttribute('aria-label');
  // The editor moves the focus in an animation frame requested earlier, so that has run once this
  // resolves.
  const drawn = () => new Promise(requestAnimationFrame);

  editor.focusBlock('a');
  await drawn();
  expect(focused()).toBe('Line');
  // With the focus still inside the block, the second request would have nothing to move.
  if (window.document.activeElement instanceof HTMLElement) window.document.activeElement.blur();
  editor.focusBlock('a');
  // This falls between the request and its frame, whose callback then finds typing being caught
  // and gives up.
  catchTyping('new page');
  await drawn();
  expect(focused()).toBe('Title of the new page');
  leaveTyping('new page');
});
