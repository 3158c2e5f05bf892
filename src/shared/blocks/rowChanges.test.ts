/*
 * Checks findRowChanges with a table of stored and sent block lists, together with the ids of the
 * rows that are known or uncertain. Each case compares only the ids to write and to remove, joined
 * by spaces, so their order counts but the written types and properties do not.
 */
import { expect, it } from 'vitest';
import { readParagraphs as read } from '../../editor/testing/paragraphs';
import type { EditorBlock } from '../records';
import { findRowChanges } from './rowChanges';

const database = (id: string): EditorBlock => ({ id, type: 'database', properties: { title: 'Tasks' }, children: [] });
/**
 * The toggle has the same id each time, so two of them count as one block whose inside differs.
 */
const holding = (inner: EditorBlock): EditorBlock => ({ id: 'i', type: 'toggle', children: [{ text: 'i' }, inner] });
const [link, synced] = ['page_link', 'synced_block'].map((type) => [{ id: 'l', type, children: [] }]);

// In the third case "a" has a new text and "c" is new, so both are written; "b" has a row but was
// not sent, so it is removed; "d" only moved.
it.each<[string, EditorBlock[], EditorBlock[], rows: string, uncertain: string, written: string, removed: string]>([
  ['nothing changed', read('a b'), read('a b'), 'a b', '', '', ''],
  ['lines changed, of which one has a row', read('a b'), read('a:1 b:2'), 'a', '', 'a', ''],
  ['lines were split, joined and moved', read('a b:bc d'), read('d a:ab c'), 'a b d', '', 'a c', 'b'],
  ['a line went that had no row', read('a b'), read('a'), 'a', '', '', ''],
  ['a save of two lines had no answer, and one has gone since', read('a'), read('a b'), 'a', 'a b c', 'a b', 'c'],
  ['a link was there without a row', link ?? [], link ?? [], '', '', 'l', ''],
  ['a synced block was there without a row', synced ?? [], synced ?? [], '', '', 'l', ''],
  ['a database was added', read('a'), [...read('a'), database('d')], '', '', 'd', ''],
  [
    'a database was changed and moved',
    [...read('a'), database('d')],
    [{ ...database('d'), properties: {} }],
    '',
    '',
    '',
    '',
  ],
  [
    'a database was added inside a block',
    [holding(read('a')[0] as EditorBlock)],
    [holding(database('d'))],
    '',
    '',
    'd',
    '',
  ],
  ['a database moved into a block', [database('d')], [holding(database('d'))], '', '', 'i', ''],
  ['a save with a new database had no answer', [database('d')], [database('d')], '', 'd', 'd', ''],
])('the rows of a page follow from its text when %s', (_when, stored, sent, rows, uncertain, written, removed) => {
  // Splitting an empty list gives one empty id. Left in, it would make the uncertain set non-empty
  // and switch off the narrowing to changed parts.
  const [ids, others] = [rows, uncertain].map((list) => new Set(list.split(' ').filter(Boolean)));
  const { upsert, remove } = findRowChanges(stored, sent, { ids: ids ?? new Set(), uncertain: others });
  expect([upsert.map(({ id }) => id).join(' '), remove.join(' ')]).toEqual([written, removed]);
});
