// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { FakeServer } from '../testing/fakeDatabase';
import { createRowsInUse } from './rowsInUse';

const finger = (type: string, target: Element) =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch' }));

it.each([
  ['a drag, which takes the pointer, and no click follows', true, []],
  ['a tap, after its click', false, ['click']],
])('lets new rows come once a finger is lifted from %s', async (_, isDrag, events) => {
  const button = document.body.appendChild(document.createElement('button'));
  const inUse = createRowsInUse(new FakeServer([]).open().session);
  const stop = inUse.watch();
  const show = vi.fn();
  finger('pointerdown', button);
  inUse.whenLifted(show);
  // A touch that ends on the body counts as lifted at once. One that ends on the button still
  // counts as pressed, because its click is yet to come.
  finger('pointerup', isDrag ? document.body : button);
  await new Promise((resolve) => setTimeout(resolve));
  // Only the tap has an event left to send, so only there is the pointer still held. Its click
  // then lifts it, and the waiting work runs from a timer, hence the wait below.
  expect(inUse.isPressed()).toBe(events.length > 0);
  for (const type of events) document.body.dispatchEvent(new MouseEvent(type, { bubbles: true, detail: 1 }));
  await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
  stop();
});
