/*
 * Checks how events change a list of rows or a schema, and which changes are announced on the
 * window at all. The apply helpers of the first two tests start from the same original list on
 * each call, so events do not build on each other. Where nothing changes, the tests ask for the
 * very same list with toBe, since an equal copy would hide a needless replacement.
 */
import { afterEach, expect, it, vi } from 'vitest';
import {
  DATABASE_ROW_SYNC_EVENT,
  dispatchRowInserted,
  dispatchRowPropertiesUpdated,
} from '../../../data/live/rowSyncEvents';
import type { RowSyncEvent } from '../../../shared/databaseTypes';
import { property, row } from '../testing';
import { applyRowSyncEvent, applySchemaSyncEvent } from './rowSync';

const databaseId = 'db';
// Takes the stubbed window away again, so that it cannot leak into another test.
afterEach(() => vi.unstubAllGlobals());

it('takes over rows and values from elsewhere and keeps the list when nothing changes', () => {
  const rows = [row('1', { a: 1, b: 2 }), row('2')];
  const apply = (event: RowSyncEvent) => applyRowSyncEvent(rows, event, databaseId);

  expect(apply({ type: 'row-inserted', databaseId, row: row('3') }).map((held) => held.id)).toEqual(['1', '2', '3']);
  const updated = apply({ type: 'row-properties-updated', databaseId, rowId: '1', properties: { a: null } });
  expect(updated[0]?.properties).toEqual({ a: null, b: 2 });
  // Only the changed row is replaced; its neighbour keeps its identity.
  expect(updated[1]).toBe(rows[1]);

  // None of these may change the rows: an id already held, another database, an unknown row and an
  // event about the schema.
  for (const event of [
    { type: 'row-inserted', databaseId, row: row('1') },
    { type: 'row-inserted', databaseId: 'other', row: row('3') },
    { type: 'row-properties-updated', databaseId, rowId: '9', properties: { a: 1 } },
    { type: 'schema-property-deleted', databaseId, propertyId: 'a' },
  ] satisfies RowSyncEvent[]) {
    expect(apply(event)).toBe(rows);
  }
});

it('follows changes of the schema', () => {
  const schema = [property('a', 'text'), property('b', 'select')];
  const apply = (event: RowSyncEvent) => applySchemaSyncEvent(schema, event, databaseId);
  const added = (id: string) =>
    ({ type: 'schema-property-added', databaseId, property: property(id, 'date') }) as const;

  expect(apply(added('c'))).toHaveLength(3);
  // An id already held is merged in place instead of appended, so 'a' turns from text to date and
  // the length stays 2.
  expect(apply(added('a')).map((entry) => entry.property_type)).toEqual(['date', 'select']);
  expect(apply({ type: 'schema-property-renamed', databaseId, propertyId: 'a', propertyName: 'Z' })[0]).toMatchObject({
    property_name: 'Z',
    name: 'Z',
  });
  const config = { options: [{ name: 'new' }] };
  expect(apply({ type: 'schema-property-updated', databaseId, propertyId: 'b', config })[1]?.property_config).toBe(
    config,
  );
  expect(apply({ type: 'schema-property-deleted', databaseId, propertyId: 'a' })).toEqual([schema[1]]);
  expect(apply({ type: 'schema-property-deleted', databaseId, propertyId: 'x' })).toBe(schema);
});

it('announces only complete changes', () => {
  const heard: unknown[] = [];
  const target = new EventTarget();
  target.addEventListener(DATABASE_ROW_SYNC_EVENT, (event) => heard.push(event instanceof CustomEvent && event.detail));
  // Sent before the window is stubbed, so the target cannot hear it.
  dispatchRowInserted('db', row('1'));
  vi.stubGlobal('window', target);
  // An empty database id, an empty row id and missing properties each keep an event from being
  // sent.
  dispatchRowInserted('', row('1'));
  dispatchRowInserted('db', row(''));
  dispatchRowPropertiesUpdated('db', '1', null);
  expect(heard).toEqual([]);
  dispatchRowPropertiesUpdated('db', '1', { a: 1 });
  expect(heard).toEqual([{ type: 'row-properties-updated', databaseId: 'db', rowId: '1', properties: { a: 1 } }]);
});
