// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { FakeServer } from '../testing/fakeDatabase';
import { createRowsInUse } from './rowsInUse';

const finger = (type: string, clientY: number) =>
  document.body.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch', clientY }));

it.each([
  ['a drag, which no click follows', 90, []],
  ['a tap, after its click', 12, ['click']],
])('lets new rows come once a finger is lifted from %s', async (_, end, events) => {
  const inUse = createRowsInUse(new FakeServer([]).open().session);
  const stop = inUse.watch();
  const show = vi.fn();
  finger('pointerdown', 10);
  inUse.whenLifted(show);
  finger('pointerup', end);
  await new Promise((resolve) => setTimeout(resolve));
  expect(inUse.isPressed()).toBe(events.length > 0);
  for (const type of events) document.body.dispatchEvent(new MouseEvent(type, { bubbles: true, detail: 1 }));
  await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
  stop();
});
