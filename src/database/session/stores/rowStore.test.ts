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

it('knows a new row as one until it is stored, though the server lists it before that with the name of its template', () => {
  const rows = createRowStore([]);
  const release = rows.hold('1');
  rows.add([row('1', { title: '', _uiState: { isNew: true } })]);
  const listed = () => rows.receive([row('1', { title: 'Template' })], { askedAt: rows.now() });
  listed();
  expect(rows.getRow('1')?.properties).toEqual({ title: 'Template', _uiState: { isNew: true } });
  release();
  listed();
  expect(rows.getRow('1')?.properties).toEqual({ title: 'Template' });
});

it.each([
  ['a row above has left', '345', '3245'],
  ['others came above', '01345', '013245'],
  ['its neighbors have parted', '5143', '51243'],
])('a row that must not move stays between its neighbors, or at its index: %s', (_, answer, expected) => {
  const rows = createRowStore([...'132456'].map((id) => row(id)));
  rows.receive(
    [...answer].map((id) => row(id)),
    { askedAt: rows.now(), pinnedIds: ['2'] },
  );
  expect(rows.getState().order.join('')).toBe(expected);
});
