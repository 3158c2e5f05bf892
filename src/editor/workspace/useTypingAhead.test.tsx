// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { NotificationProvider } from '../../core/notices/NotificationProvider';
import { catchTyping, takeTypedAhead } from '../../kit/hand/typedAhead';
import { useTypingAhead } from './useTypingAhead';

it('leaves the keys to the page that was asked for last when an earlier one opens', () => {
  // Adds to whatever text area has the focus, as key presses would.
  const type = (text: string) => {
    if (document.activeElement instanceof HTMLTextAreaElement) document.activeElement.value += text;
  };
  catchTyping('second');
  type('R');
  // Mounted unnamed and still loading, "first" would start catching itself if "second" were not
  // already doing so. The "R" typed before and the "ome" typed after must therefore join.
  renderHook(() => useTypingAhead('first', true, true), { wrapper: NotificationProvider });
  type('ome');
  expect(takeTypedAhead('second')).toBe('Rome');
});
