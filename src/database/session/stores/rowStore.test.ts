import { expect, it } from 'vitest';
import { row } from '../../engine/testing';
import { createRowStore } from './rowStore';

it('keeps what is typed in one cell while another cell of the row is confirmed', () => {
  const other = row('2');
  const rows = createRowStore([row('1', { a: 'old a', b: 'old b' }), other]);
  rows.setEdit('1', 'a', { state: 'pending', value: 'new a' });
  rows.setEdit('1', 'b', { state: 'pending', value: 'new b' });
  // The server had only the first cell when it answered.
  rows.confirmCellUpdate('1', ['a'], { a: 'new a', b: 'old b', content: 'body' });
  expect(rows.getRow('1')?.properties).toMatchObject({ a: 'new a', b: 'new b', content: 'body' });
  rows.confirmCellUpdate('1', ['b'], { a: 'new a', b: 'new b', content: 'body' });
  expect(rows.getRow('1')?.properties).toEqual({ a: 'new a', b: 'new b', content: 'body' });
  expect(rows.getRow('2')).toBe(other);
});
