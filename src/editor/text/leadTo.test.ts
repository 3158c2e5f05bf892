// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { leadTo } from './leadTo';

it('scrolls to what is drawn later, and again when sizes change, until somebody scrolls on their own', async () => {
  const observers = new Set<() => void>();
  const resize = () => {
    for (const report of observers) report();
  };
  // Each observer is counted once by its callback, however many elements it watches. Unlike a real
  // one it reports nothing at first, so every scroll counted here comes from a call of resize.
  class Sizes {
    constructor(private report: () => void) {}
    observe = () => observers.add(this.report);
    disconnect = () => observers.delete(this.report);
  }
  vi.stubGlobal('ResizeObserver', Sizes);
  const scroll = vi.spyOn(HTMLElement.prototype, 'scrollIntoView').mockReturnValue();
  const page = document.createElement('main');
  leadTo(page, () => page.querySelector('h2'), { block: 'center' });
  expect(observers.size).toBe(0);
  page.append(document.createElement('h2'));
  // A MutationObserver reports only after the running code has ended, hence the wait.
  await vi.waitFor(() => expect(observers.size).toBe(1));
  resize();
  resize();
  expect(scroll.mock.calls).toEqual([[{ block: 'center' }], [{ block: 'center' }]]);
  // The wheel ends the whole pursuit, which disconnects the observer, so the last resize reaches
  // nobody.
  document.dispatchEvent(new Event('wheel'));
  resize();
  expect(scroll).toHaveBeenCalledTimes(2);
});
