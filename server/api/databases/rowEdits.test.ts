/*
 * Checks over HTTP which of two changes to a row's value survives when one of them waited before
 * it was sent. Each case creates a database with one row through `startRow`, stores a later change
 * there, then sends the waiting edit with what it was typed over and how long it waited. The
 * returned row shows the value that was kept and, in `overtaken`, the properties whose given
 * values were dropped. The server and the user are shared, but no case touches another's row.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { generateUuid } from '../../../src/shared/ids';
import type { JsonRecord, PageRecord } from '../../../src/shared/records';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let ann: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  ann = await server.signUp('ann@example.com');
}, 60_000);
afterAll(() => server.close());

interface Answer {
  rows: { properties: JsonRecord; overtaken?: string[] }[];
}

/** A row with these values, on which somebody writes others a moment later. */
async function startRow(before: JsonRecord, later: JsonRecord) {
  const { id: database_id } = await ann.send<PageRecord>('POST', '/v1/pages', { title: 'Stock', type: 'database' });
  const place = { type: 'database_row', database_id, parent_id: database_id };
  const { id } = await ann.send<PageRecord>('POST', '/v1/pages', { ...place, properties: before });
  // A fresh key by default, so that an edit counts as a repeat only where a test passes the same
  // `name` twice.
  const edit = async (values: JsonRecord, typedOver: JsonRecord = {}, name = generateUuid(), window = '') => {
    // Without the `Prefer` header the answer would have no `rows` to look at.
    const reply = await ann.api('/v1/database-rows', {
      method: 'PATCH',
      headers: {
        Prefer: 'return=representation',
        'Idempotency-Key': name,
        ...(window && { 'X-TalvoMindra-Window': window }),
      },
      body: { changes: { [id]: values }, typed_over: { [id]: typedOver } },
    });
    const { rows }: Answer = await reply.json();
    return rows[0] ?? { properties: {} };
  };
  // Sent without `typedOver`, so it is stored whatever the row held before.
  await edit(later);
  return edit;
}

describe('an edit that has waited while the row was changed', () => {
  // In milliseconds, and far longer than a case should take, so the other change falls within the
  // wait.
  const waited = 60_000;
  // Typed over a 1: a stored 3 is somebody else's change and wins over the given 2.
  const number = { count: { was: [1], waited } };
  const text = { note: { from: 'Meet on Monday', sent: [], waited } };

  it.each<[string, before: JsonRecord, later: JsonRecord, typedOver: JsonRecord, edit: JsonRecord, kept: JsonRecord]>([
    ['gives way in the same value', { count: 1 }, { count: 3 }, number, { count: 2 }, { count: 3 }],
    ['gives way to a value that was cleared', { count: 1 }, { count: null }, number, { count: 2 }, { count: null }],
    [
      'gives way where both rewrote the same words',
      { note: 'Meet on Monday' },
      { note: 'Meet on Friday' },
      text,
      { note: 'Meet on Sunday' },
      { note: 'Meet on Friday' },
    ],
  ])('%s, and the answer says so each time', async (_what, before, later, typedOver, values, kept) => {
    const edit = await startRow({ other: 1, ...before }, later);
    const name = generateUuid();
    // The second round repeats the key, and must still name what was overtaken.
    for (const _time of ['first', 'repeated']) {
      const row = await edit({ ...values, other: 2 }, typedOver, name);
      // `other` has no entry in `typedOver`, so its 2 is stored even while the value beside it
      // gives way.
      expect(row).toMatchObject({ properties: { ...kept, other: 2 }, overtaken: Object.keys(values) });
    }
  });

  // `was` may list several values: with [1, 2], a stored 2 is the sender's own earlier try, so 5
  // replaces it.
  it.each<[string, later: JsonRecord, typedOver: JsonRecord, edit: JsonRecord, kept: JsonRecord]>([
    ['nobody else has changed the value', { other: 3 }, number, { count: 2 }, { count: 2, other: 3 }],
    ['an earlier try of it was stored', { count: 2 }, { count: { was: [1, 2], waited } }, { count: 5 }, { count: 5 }],
    ['the value was cleared in another way', { size: '' }, { size: { was: [null], waited } }, { size: 4 }, { size: 4 }],
    [
      'the later words can stand beside it',
      { note: 'Do meet on Monday' },
      { note: { ...text.note, from: 'meet on Monday' } },
      { note: 'meet on Monday at one' },
      { note: 'Do meet on Monday at one' },
    ],
    [
      'it was made after the other change',
      { count: 3 },
      { count: { was: [1], waited: 0.001 } },
      { count: 2 },
      { count: 2 },
    ],
    ['the client tells of no wait', { count: 3 }, {}, { count: 2 }, { count: 2 }],
  ])('is stored when %s', async (_when, later, typedOver, values, kept) => {
    const edit = await startRow({ count: 1 }, later);
    const row = await edit(values, typedOver);
    expect(row.properties).toMatchObject(kept);
    // `toMatchObject` ignores extra keys, so the absence needs a check of its own.
    expect(row.overtaken).toBeUndefined();
  });

  it('does not give way to what its own window has saved since', async () => {
    const edit = await startRow({ count: 1 }, { count: 3 });
    // Longer than the 200 ms of waiting claimed below, so the change to 3 came before the edit and
    // only the phone's own saves fall within its wait.
    await sleep(300);
    const editThere = (values: JsonRecord, typedOver = {}) => edit(values, typedOver, generateUuid(), 'phone');
    for (const other of [1, 2]) await editThere({ other });
    expect(await editThere({ count: 2 }, { count: { was: [1], waited: 200 } })).toMatchObject({
      properties: { count: 2 },
    });
  });
});
