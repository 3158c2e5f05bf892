/*
 * Follows one query string through opening, replacing and closing a row, checking that the
 * unrelated view parameter survives and that the two peek modes never stand together.
 */
import { expect, it } from 'vitest';
import { readRowPeek, withRowPeek } from './rowPeekAddress';

it('the address of a row beside its page keeps what others have in it', () => {
  const open = withRowPeek('?view=v1', { rowId: 'r1', mode: 'center_peek' });
  expect(readRowPeek(open)).toEqual({ rowId: 'r1', mode: 'center_peek' });
  const next = withRowPeek(open, { rowId: 'r2', mode: 'side_peek' });
  expect(next).toBe('?view=v1&side_peek=r2');
  expect(withRowPeek(next, null)).toBe('?view=v1');
  expect(readRowPeek('?view=v1')).toBeNull();
});
