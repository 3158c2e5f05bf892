/*
 * Checks how the row store settles local changes against answers of the server. Its logical clock
 * decides between them: `now()` read before a local change makes an answer older than that change,
 * read after it makes it newer. Orders are compared as strings of one-character ids, so '152346'
 * means six rows.
 */
import { expect, it } from 'vitest';
import { row } from '../../engine/testing';
import { createRowStore } from './rowStore';

it('keeps what is typed in one cell while another cell of the row is confirmed', () => {
  const other = row('2');
  const rows = createRowStore([row('1', { a: 'old a', b: 'old b' }), other]);
  rows.setEdit('1', 'a', { id: 'edit', state: 'pending', value: 'new a' });
  rows.setEdit('1', 'b', { id: 'edit', state: 'pending', value: 'new b' });
  // The server had only the first cell when it answered.
  rows.confirmCellUpdate('1', ['a'], { a: 'new a', b: 'old b', content: 'body' });
  // Matched loosely, because the pending `b` still has its mark in `properties._uiState`; the
  // strict check below needs both edits gone.
  expect(rows.getRow('1')?.properties).toMatchObject({ a: 'new a', b: 'new b', content: 'body' });
  rows.confirmCellUpdate('1', ['b'], { a: 'new a', b: 'new b', content: 'body' });
  expect(rows.getRow('1')?.properties).toEqual({ a: 'new a', b: 'new b', content: 'body' });
  expect(rows.getRow('2')).toBe(other);
});

it('knows a new row as one until it is stored, though the server lists it before that with the name of its template', () => {
  const rows = createRowStore([]);
  const release = rows.hold('1');
  rows.add([row('1', { title: '', _uiState: { isNew: true } })]);
  // The time is read at each call, so the answer is not older than the added row, and only the
  // hold saves `_uiState`.
  const listed = () => rows.receive([row('1', { title: 'Template' })], { askedAt: rows.now() });
  listed();
  expect(rows.getRow('1')?.properties).toEqual({ title: 'Template', _uiState: { isNew: true } });
  release();
  listed();
  expect(rows.getRow('1')?.properties).toEqual({ title: 'Template' });
});

it('leaves a row whose newest value the server did not know below the one that it stood below', () => {
  const rows = createRowStore([...'12345'].map((id) => row(id)));
  const askedAt = rows.now();
  rows.change(['3'], (held) => ({ ...held, properties: { a: 'new' } }));
  rows.setEdit('1', 'a', { id: 'edit', state: 'failed', value: 'new', message: 'Offline' });
  const answer = [...'5246'].map((id) => row(id));
  rows.receive(answer, { askedAt });
  // Row 1 stood first and row 3 below 2, so both return to those places in 5246.
  expect(rows.getState().order.join('')).toBe('152346');
  // Asked after the change, this answer removes row 3, while the failed edit still keeps row 1.
  rows.receive(answer, { askedAt: rows.now() });
  expect(rows.getState().order.join('')).toBe('15246');
});

// For '43n21' with row 1 in use, 2, 3 and 4 keep their order and n goes below 3, as in the answer:
// 123n4.
it.each([
  ['in its place', '1234', '12n34', '2', '12n34'],
  ['below the row in use, though it belongs above', '1234', 'n1234', '2', '12n34'],
  ['among rows that wait for a new order', '1234', '43n21', '1', '123n4'],
  ['at the end', '1234', '1234no', '4', '1234no'],
  ['nowhere while no row is told', '1234', 'n1234', undefined, '1234'],
])('a new row joins those that stay %s', (_where, shown, answer, belowId, expected) => {
  const rows = createRowStore([...shown].map((id) => row(id)));
  rows.receiveInPlace(
    [...answer].map((id) => row(id)),
    { askedAt: rows.now(), belowId },
  );
  expect(rows.getState().order.join('')).toBe(expected);
});

it('shows a value that a page keeps by itself before the server has stamped it', () => {
  const page = { ...row('1'), updated_at: '2026-01-01T00:00:00.000Z', metadata: { amount: 5 } };
  const rows = createRowStore([page]);
  // Stamp and position stay equal, so only comparing the metadata reveals the change.
  rows.change(['1'], () => ({ ...page, metadata: { amount: 42 } }));
  expect(rows.getRow('1')?.metadata).toEqual({ amount: 42 });
});
