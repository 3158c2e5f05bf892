// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { catchTyping } from '../../kit/hand/typedAhead';
import { useBeforeUnloadGuard } from './useBeforeUnloadGuard';

it('asks before the window closes only while there is something to lose', () => {
  // Only a cancelable event can be prevented, and then `dispatchEvent` gives false, hence the
  // negation.
  const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const { rerender, unmount } = renderHook(({ flag }) => useBeforeUnloadGuard(flag), { initialProps: { flag: true } });
  expect(asks()).toBe(true);
  rerender({ flag: false });
  expect(asks()).toBe(false);
  rerender({ flag: true });
  unmount();
  expect(asks()).toBe(false);

  // The name of a page that is still on its way.
  const take = catchTyping('page');
  // An open field that is still empty is nothing to lose. Text in it is, until `take` is called.
  expect(asks()).toBe(false);
  document.querySelector('textarea')?.setRangeText('Plan');
  expect(asks()).toBe(true);
  take();
  expect(asks()).toBe(false);
});
