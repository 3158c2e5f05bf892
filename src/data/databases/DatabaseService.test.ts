/*
 * Runs the database services against a test server and checks what is really stored there, along
 * with how many requests it took. One sign-in serves the whole suite, while each test gets a new
 * database through `beforeEach`. Many tests empty the shared request log just before the step they
 * measure. Lost requests and lost replies are played by replacing `fetch` for a single call, or by
 * passing the call on and then throwing.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { extractTextFromRichText, toRichText } from '../../database/engine/values/text';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../shared/databaseTypes';
import type { TaskReminder } from '../../shared/taskReminder';
import { type SignedIn, signInToTestServer } from '../testing/signedIn';
import type { DatabaseOperations } from './databaseOperations';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;
let operations: DatabaseOperations;
let databaseId: string;
/**
 * Collects the notices that name no component; `beforeEach` empties it.
 */
const notices: string[] = [];

/**
 * The services are imported here and not at the top, so that this file loads them only after
 * `beforeAll` has signed in to the test server.
 */
async function loadServices() {
  const { logger } = await import('../../shared/logger');
  const { DatabaseService } = await import('./DatabaseService');
  const { createDatabaseOperations } = await import('./databaseOperations');
  const { PageService } = await import('../pages/PageService');
  const { createRowBatch } = await import('./rowBatches');
  const { sendBeforeClosing, takeBackValue } = await import('./rowWrites');
  return {
    sendBeforeClosing,
    takeBackValue,
    createRowBatch,
    logger,
    DatabaseService,
    createDatabaseOperations,
    PageService,
  };
}

beforeAll(async () => {
  signedIn = await signInToTestServer();
  services = await loadServices();
  operations = services.createDatabaseOperations(signedIn.user.id, (notice) => {
    if (notice.component === undefined) notices.push(notice.message);
  });
}, 60_000);
// `signedIn` is still unset if the sign-in failed, and closing must not hide that error with
// another.
afterAll(() => signedIn?.server.close());

beforeEach(async () => {
  databaseId = (await services.PageService.createPage({ title: 'Tasks', type: 'database' })).id;
  // Emptied in place, since the callback given to the operations goes on writing to this same
  // array.
  notices.length = 0;
});

const addRow = (properties = {}, schema: SchemaProperty[] = []) =>
  operations.addNewRow(databaseId, 'title', properties, { schema });
const copyRow = (sourceRow: DatabaseRow, schema: SchemaProperty[] = []) =>
  services.DatabaseService.duplicateRow({ sourceRow, databaseId, rowId: crypto.randomUUID(), schema });
/**
 * Asks the server, so that a test does not merely see what the client believes it saved.
 */
const storedRow = async (id: string) => (await services.PageService.getPageViaApi(id)).properties;

describe('saving a cell', () => {
  it('leaves the row page, and what other windows saved, as they are', async () => {
    const row = await addRow({ status: 'open', owner: 'Ann' });
    // Changes the row behind the back of `row`, which still says that Ann is the owner.
    await services.PageService.updatePage(row.id, {
      content: '[{"id":"a","type":"paragraph","children":[{"text":"Notes"}]}]',
      properties: { owner: 'Ben' },
    });
    // The operation is handed the outdated row, so 'Ben' in the result can only come from the
    // server.
    const saved = await operations.updateCell(row.id, 'status', 'done', [row]);
    expect(saved).toMatchObject({ status: 'done', owner: 'Ben' });
    expect(saved).not.toHaveProperty('_uiState');
    const page = await services.PageService.getPageViaApi(row.id);
    expect(page.content).toContain('Notes');
    expect(page.properties).toMatchObject({ status: 'done', owner: 'Ben' });
  });

  it('keeps each of many quick changes, from two windows at once', async () => {
    const row = await addRow();
    const other = signedIn.server.clientWith(signedIn.user.accessToken);
    const cells = Array.from({ length: 30 }, (_, index) => `cell${index}`);
    // The saves start 3 ms apart and so overlap. Cells 0, 3, 6 and so on, 10 of the 30, go through
    // `updatePage`, and the other 20 through `updateCell`.
    const saves = cells.map(async (id, index) => {
      await new Promise((resolve) => setTimeout(resolve, index * 3));
      // The other window writes as any program would: through the server's own merging.
      if (index % 3 === 0) return services.PageService.updatePage(row.id, { properties: { [id]: index } });
      return operations.updateCell(row.id, id, index, [row]);
    });
    await Promise.all(saves);
    const { data } = await other.from('blocks').select('properties').eq('id', row.id).single();
    expect(data?.properties).toMatchObject(Object.fromEntries(cells.map((id, index) => [id, index])));
  });

  it('keeps the words and the entries that others have added there since', async () => {
    const row = await addRow({ note: 'Milk', tags: ['a'] });
    await services.PageService.updatePage(row.id, { properties: { note: 'Oat Milk', tags: ['a', 'b'] } });
    // `from` is the value the edit began with, which allows a three-way merge. From 'Milk' the
    // edit added ' and eggs' while the server gained 'Oat ', and both survive. In the tags, 'c' is
    // added here and 'b' there, and neither removes the other.
    const save = (id: string, value: unknown, from: unknown) =>
      operations.updateCell(row.id, id, value, [row], { origin: { from, sent: [] } });
    await Promise.all([save('note', 'Milk and eggs', 'Milk'), save('tags', ['a', 'c'], ['a'])]);
    expect(await storedRow(row.id)).toMatchObject({ note: 'Oat Milk and eggs', tags: ['a', 'c', 'b'] });
  });

  it('costs one request, also when several cells of a row change at once', async () => {
    const row = await addRow();
    const save = (id: string) => operations.updateCell(row.id, id, 'text', [row]);
    // Forgets the requests that added the row, so only those of the saves are counted.
    signedIn.requests.length = 0;
    await save('a');
    await Promise.all(['b', 'c', 'd', 'e', 'f'].map(save));
    // The first PATCH is for cell a alone; the second carries b to f together.
    expect(signedIn.requests.map(({ method }) => method)).toEqual(['PATCH', 'PATCH']);
    expect(await storedRow(row.id)).toMatchObject({ a: 'text', b: 'text', f: 'text' });
  });

  it('goes out together with what got no answer before, which would look like a later change of the row', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow();
    // Only the next request fails, before it reaches the server; later ones go through again.
    vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    await expect(operations.updateCell(row.id, 'size', 2, [row])).rejects.toThrow('Failed to fetch');
    signedIn.requests.length = 0;
    await operations.updateCell(row.id, 'amount', 5, [row]);
    // One PATCH carries both cells: the unanswered size of 2 is sent along with the new amount.
    expect(signedIn.requests.map(({ method }) => method)).toEqual(['PATCH']);
    expect(await storedRow(row.id)).toMatchObject({ size: 2, amount: 5 });
  });

  it('is not undone by an earlier change that was given up and arrives after all', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow({ done: false });
    // The real `fetch` is kept so that the held-back request can be delivered later, past the
    // mock.
    const connection = globalThis.fetch;
    let late: Parameters<typeof fetch> | undefined;
    // Records the request without sending it, as if it were stuck on its way.
    vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      late = request;
      throw new TypeError('Failed to fetch');
    });
    await expect(operations.updateCell(row.id, 'done', true, [row])).rejects.toThrow('Failed to fetch');
    await operations.updateCell(row.id, 'done', false, [row]);
    // Delivers `done: true` after the newer `done: false` is stored. Arriving last must not make
    // it win.
    if (late) await connection(...late);
    expect(await storedRow(row.id)).toMatchObject({ done: false });
  });

  it('stores no later what got no answer and was then taken back', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow({ place: 'Rome', done: false });
    vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    await expect(operations.updateCell(row.id, 'place', 'Paris', [row])).rejects.toThrow('Failed to fetch');
    // Without this, the next save would take the unanswered 'Paris' along, as the size is taken
    // along in the test of unanswered changes above.
    services.takeBackValue(row.id, 'place');
    await operations.updateCell(row.id, 'done', true, [row]);
    expect(await storedRow(row.id)).toMatchObject({ place: 'Rome', done: true });
  });

  it('is not repeated by a window that closes with more to save, when somebody has changed the cell since', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow({ status: 'open' });
    const connection = globalThis.fetch;
    // The request is carried out and only its reply is lost, so 'done' is stored although the
    // client sees a failure.
    vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      await connection(...request);
      throw new TypeError('Failed to fetch');
    });
    const saving = operations.updateCell(row.id, 'status', 'done', [row], { edit: 'first' });
    await expect(saving).rejects.toThrow('Failed to fetch');
    await services.PageService.updatePage(row.id, { properties: { status: 'doing' } });
    // The status goes out under the edit name 'first', the same as in the save whose reply was
    // lost. That name shows that it is an old edit and not a new wish for 'done'.
    const close = (values: RowProperties) =>
      services.sendBeforeClosing(row.id, { values, edits: { status: 'first', amount: 'second', note: 'third' } });
    // A window that is hidden sends all it has, and goes on.
    vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
    close({ status: 'done', amount: 5 });
    // The first closing request fails, so this one has to bring the amount again as well as the
    // note.
    close({ status: 'done', amount: 5, note: 'Milk' });
    // `close` gives nothing to wait for, so the stored row is polled until the values arrive.
    await expect.poll(() => storedRow(row.id)).toMatchObject({ amount: 5, note: 'Milk' });
    // The somebody else's 'doing' stays, because edit 'first' had been stored before it.
    expect(await storedRow(row.id)).toMatchObject({ status: 'doing' });
  });

  it('fails for a row that is gone', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow();
    await services.PageService.deletePermanently(row.id);
    await expect(operations.updateCell(row.id, 'status', 'done', [row])).rejects.toThrow('no longer exists');
    // Exactly one notice is shown for the failure, and it tells the user to rescue the text.
    expect(notices).toEqual([
      'Failed to update cell: This row no longer exists. Copy what you wrote before you close this window.',
    ]);
    // An id that is not among the given rows is passed over without an error.
    expect(await operations.updateCell('unknown', 'status', 'done', [row])).toBeUndefined();
  });
});

/**
 * Builds a schema entry whose id also serves as its name, which is why the reminder messages
 * further down begin with 'due: '.
 */
const property = (id: string, type: string, position: number, config = {}) => ({
  property_id: id,
  property_name: id,
  property_type: type,
  property_config: config,
  property_position: position,
});

describe('rows', () => {
  const readRows = async () => (await services.DatabaseService.queryRows({ scope: 'database', databaseId })).rows;

  it('get unique ids that go on from the highest one on the server', async () => {
    // The schema is given to the client here and the property is also created on the server just
    // below, so both know of the prefix.
    const schema = [property('number', 'unique_id', 0, { prefix: 'T-' })];
    await services.DatabaseService.createDatabaseProperty(databaseId, {
      id: 'number',
      name: 'number',
      type: 'unique_id',
      config: { prefix: 'T-' },
    });
    const first = await Promise.all([addRow({}, schema), addRow({}, schema), addRow({}, schema)]);
    // Trashes the holder of T-3, the highest number. The copy still gets T-4, so a number in the
    // trash is not handed out again.
    await services.DatabaseService.trashRows(first[2]?.id ?? '');
    const [source] = first;
    if (!source) throw new Error('No row');
    const copy = await copyRow(source, schema);
    const numbers = [...first, copy].map((row) => row.properties.number);
    expect(numbers).toMatchObject([{ display: 'T-1' }, { display: 'T-2' }, { display: 'T-3' }, { display: 'T-4' }]);
  });

  it('are listed as they were added, though a later one was stored first', async () => {
    const [now, title] = [Date.now(), (name: string) => ({ title: toRichText(name) })];
    // 'second' is stored first but dated one second ago, and 'first' is stored after it but dated
    // two seconds ago. The listing must go by `createdAt`, not by the order of storing.
    for (const [name, age] of [['second', 1000] as const, ['first', 2000] as const]) {
      const createdAt = new Date(now - age).toISOString();
      await operations.addNewRow(databaseId, 'title', title(name), { createdAt });
    }
    expect((await readRows()).map(({ properties }) => extractTextFromRichText(properties.title))).toEqual([
      'first',
      'second',
    ]);
  });

  it('are added once when the reply to a batch gets lost', async () => {
    const connection = globalThis.fetch;
    // The batch reaches the server and its reply is lost, so it is sent again. Were the repeat
    // taken for a new batch, the rows would read 1, 2, 1, 2.
    vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      await connection(...request);
      throw new TypeError('Failed to fetch');
    });
    await services.createRowBatch(databaseId, { rows: [{ n: 1 }, { n: 2 }], defaults: {}, templateId: null });
    expect((await readRows()).map(({ properties }) => properties.n)).toEqual([1, 2]);
  });

  it('are copied with their page, whose blocks get ids of their own', async () => {
    const row = await addRow({ status: 'open' });
    const id = crypto.randomUUID();
    const content = JSON.stringify([{ id, type: 'paragraph', children: [{ text: 'Notes' }] }]);
    await services.PageService.updatePage(row.id, { content });
    const copy = await copyRow(row);
    const page = await services.PageService.getPageViaApi(copy.id);
    expect(page.content).toContain('Notes');
    // The text is copied but the block's id is not; a shared id would tie the two pages together.
    expect(page.content).not.toContain(id);
    expect(page.properties).toMatchObject({ status: 'open' });
  });

  it('are read in their places, without templates and what is in the trash', async () => {
    const { DatabaseService } = services;
    const [a, b, c, trashed] = await Promise.all([1, 2, 3, 4].map((n) => addRow({ n })));
    await addRow({ metadata: { is_template: true } });
    await DatabaseService.trashRows(trashed?.id ?? '');
    // Positions 20, 10 and null put b before a and c at the end. The unknown id is skipped and
    // does not make the others fail.
    await DatabaseService.updateRowPositions([
      { id: a?.id, position: 20 },
      { id: b?.id, position: 10 },
      { id: 'unknown', position: 5 },
      { id: c?.id, position: null },
    ]);
    expect((await readRows()).map((row) => row.id)).toEqual([b?.id, a?.id, c?.id]);
  });

  it('get a value each in few requests, and keep their others', async () => {
    const rows = await Promise.all(Array.from({ length: 101 }, (_, n) => addRow({ n })));
    signedIn.requests.length = 0;
    const copies = rows.map(({ id, properties }): [string, RowProperties] => [id, { copy: properties.n }]);
    // 102 entries, one of them for a row that does not exist, fit in two requests.
    await services.DatabaseService.saveValuesOfRows(new Map([...copies, ['gone', { copy: 0 }]]));
    expect(signedIn.requests).toHaveLength(2);
    // Two entries are few, but with 1.5 million characters each they are split by size into one
    // request apiece, which brings the total to four.
    const long = ['one', 'other'].map((id): [string, RowProperties] => [id, { copy: 'a'.repeat(1_500_000) }]);
    await services.DatabaseService.saveValuesOfRows(new Map(long));
    expect(signedIn.requests).toHaveLength(4);
    // The limit is raised to 200 so that all 101 rows come back in one page.
    const { rows: stored } = await services.DatabaseService.queryRows({ scope: 'database', databaseId, limit: 200 });
    expect(stored.map(({ properties }) => properties.copy)).toEqual(stored.map(({ properties }) => properties.n));
    // Guards the comparison above, which would also hold if both values were missing everywhere.
    expect(new Set(stored.map(({ properties }) => properties.copy)).size).toBe(101);
  });

  it('get new places without counting as edited, and those that keep theirs are not written', async () => {
    const rows = await Promise.all(Array.from({ length: 12 }, () => addRow()));
    const numbered = rows.map(({ id }, index) => ({ id, position: index * 10 }));
    signedIn.requests.length = 0;
    await services.DatabaseService.updateRowPositions(numbered);
    // The size of the second request, the one that carries the positions, when all 12 rows get
    // one.
    const sentForAll = signedIn.requests[1]?.sent ?? 0;
    // Starts from empty texts, so a row that `readRows` failed to return would show up as a
    // difference at the end.
    const before = new Map(rows.map(({ id }) => [id, '']));
    for (const row of await readRows()) {
      before.set(row.id, String(row.updated_at));
    }
    // Swaps the first two and leaves the rest: index 0 gets 10 - 0 = 10, index 1 gets 10 - 10 = 0,
    // and index 2 keeps 20.
    const swapped = numbered.map((entry, index) => ({ ...entry, position: index < 2 ? 10 - index * 10 : index * 10 }));
    signedIn.requests.length = 0;
    await services.DatabaseService.updateRowPositions(swapped);
    expect(signedIn.requests).toHaveLength(2);
    // Two of twelve positions changed, so the request must be under a quarter of the full one;
    // sending them all again would fail here.
    expect(signedIn.requests[1]?.sent).toBeLessThan(sentForAll / 4);
    const after = await readRows();
    expect(after.map((row) => row.id).slice(0, 2)).toEqual([rows[1]?.id, rows[0]?.id]);
    // Moving a row leaves `updated_at` as it was, even for the two that were swapped.
    expect(after.filter((row) => row.updated_at !== before.get(row.id))).toEqual([]);
  });
});

describe('a database’s properties', () => {
  const names = (properties: SchemaProperty[]) => properties.map((entry) => [entry.property_id, entry.property_name]);
  const SYSTEM = [
    ['created_time', 'Created time'],
    ['created_by', 'Created by'],
    ['last_edited_time', 'Last edited time'],
    ['last_edited_by', 'Last edited by'],
  ];

  it('begin with a title and those that every database has, and are stored so', async () => {
    // The first round adds the missing properties and the second finds them stored; both must give
    // the same list in the same order.
    for (let time = 0; time < 2; time++) {
      expect(names(await operations.loadProperties(databaseId))).toEqual([['title', 'Name'], ...SYSTEM]);
    }
    signedIn.requests.length = 0;
    await operations.loadProperties(databaseId);
    // Two reads and no write: a complete schema is not completed again.
    expect(signedIn.requests.map(({ method }) => method)).toEqual(['GET', 'GET']);
  });

  it('are read and completed once for a page that shows the database several times', async () => {
    signedIn.requests.length = 0;
    await Promise.all([1, 2, 3, 4].map(() => operations.loadProperties(databaseId)));
    const missing = ['title', ...SYSTEM];
    // Four loads at once share two reads and one POST for each of the five missing properties,
    // instead of repeating them four times.
    expect(signedIn.requests.map(({ method }) => method)).toEqual(['GET', 'GET', ...missing.map(() => 'POST')]);
  });

  it('are repaired once: one title, a name for each, and what only the block knows', async () => {
    // The block alone knows of `due`, so the repair has to bring it over into the stored schema.
    await services.DatabaseService.updateDatabaseBlock(databaseId, {
      properties: { schema: { title: { name: 'Task' }, due: { name: 'Due', type: 'date' } } },
    });
    // Stores what the repair must settle: a second title, the name 'Status' used twice, and the
    // type 'file' in place of 'files'.
    await signedIn.user.api(`/database-schema/${databaseId}/reorder`, {
      method: 'PUT',
      body: {
        properties: [
          { ...property('title', 'title', 0), property_name: 'Task' },
          { ...property('second', 'title', 1), property_name: 'Status' },
          { ...property('third', 'file', 2), property_name: 'Status' },
        ],
      },
    });
    const loaded = await operations.loadProperties(databaseId);
    expect(loaded.slice(0, 4)).toMatchObject([
      { property_id: 'title', property_type: 'title', name: 'Task' },
      { property_id: 'second', property_type: 'text', name: 'Status' },
      { property_id: 'third', property_type: 'files', name: 'Status 2' },
      { property_id: 'due', property_type: 'date' },
    ]);
    // The three stored properties, `due` from the block and the four system ones make 8. A second
    // load adds nothing.
    expect(await operations.loadProperties(databaseId)).toHaveLength(8);
  });

  // Both forms must give the same result: a bare list of column names, and a schema whose keys
  // stand in another order than their positions. The id `due_date` is made from 'Due date!!' in
  // the first case and is given in the second.
  it.each([
    ['the columns of an old import', { columns: ['Task', 'Due date!!'] }],
    [
      'an old database',
      { schema: { due_date: { name: 'Due date!!', position: 1 }, title: { name: 'Task', position: 0 } } },
    ],
  ])('come from %s, stay there, and can be deleted', async (_, properties) => {
    await services.DatabaseService.updateDatabaseBlock(databaseId, { properties });
    const old = [
      ['title', 'Task'],
      ['due_date', 'Due date!!'],
    ];
    for (let time = 0; time < 2; time++) {
      expect(names(await operations.loadProperties(databaseId))).toEqual([...old, ...SYSTEM]);
    }
    // Reads the schema without the completing step, which shows that the properties were stored
    // and not just worked out on loading.
    expect(names(await services.DatabaseService.getDatabaseSchema(databaseId))).toEqual([...old, ...SYSTEM]);
    // The deleted property must not return on the next load, although it was first taken from the
    // block.
    await services.DatabaseService.deleteDatabaseProperty(databaseId, 'due_date');
    expect(names(await operations.loadProperties(databaseId))).toEqual([['title', 'Task'], ...SYSTEM]);
  });

  it('are neither guessed nor written while the server cannot be asked', async () => {
    for (const level of ['warn', 'error'] as const) vi.spyOn(services.logger, level).mockImplementation(() => {});
    const connection = globalThis.fetch;
    const sent: string[] = [];
    // Only the schema endpoints answer 503; everything else still reaches the test server. The
    // methods are recorded to show whether anything was written.
    vi.stubGlobal('fetch', (input: RequestInfo | URL, init?: RequestInit) => {
      if (!String(input).includes('/database-schema')) return connection(input, init);
      sent.push(init?.method ?? 'GET');
      return Promise.resolve(Response.json({ error: 'Down for a moment' }, { status: 503 }));
    });
    await expect(operations.loadProperties(databaseId)).rejects.toThrow('Down for a moment');
    // Not awaited yet: the addition stays pending for as long as the schema cannot be read.
    const adding = operations.addProperty(databaseId, 'text', []);
    await vi.waitFor(() => expect(sent.length).toBeGreaterThan(1));
    // Only reads were tried. A POST here would mean that properties were made up from a schema
    // nobody could read.
    expect(new Set(sent)).toEqual(new Set(['GET']));
    // With the real `fetch` back, the pending addition can finish, and the property it made is
    // then deleted.
    vi.stubGlobal('fetch', connection);
    await services.DatabaseService.deleteDatabaseProperty(databaseId, (await adding).property_id);
  });

  it('are added under a free name, and only once where a database has one of a kind', async () => {
    // The same list is passed to every call and never updated, so 'Text 2' and 'Text 3' show that
    // the names added meanwhile are taken into account.
    const schema = await operations.loadProperties(databaseId);
    const added = [];
    for (let count = 0; count < 3; count++) added.push(await operations.addProperty(databaseId, 'text', schema));
    expect(added.map((entry) => entry.property_name)).toEqual(['Text', 'Text 2', 'Text 3']);
    expect(await operations.addProperty(databaseId, 'title', schema)).toMatchObject({ property_id: 'title' });
    expect(await operations.addProperty(databaseId, 'created_by', schema)).toMatchObject({ is_system: true });
    // The title and the four system properties make 5, and the three texts bring it to 8; asking
    // for a title or a creator added none.
    expect(await operations.loadProperties(databaseId)).toHaveLength(8);
  });
});

it('keeps the access settings that two windows change at once', async () => {
  // Each change names a single setting inside nested objects, so the server has to merge in depth;
  // replacing `metadata` whole would lose one of the two.
  const change = (database_access: object) =>
    services.DatabaseService.updateDatabaseBlock(databaseId, { properties: { metadata: { database_access } } });
  await Promise.all([change({ access_level: 'private' }), change({ can_export: false })]);
  const { metadata } = await storedRow(databaseId);
  // Neither change mentions `can_duplicate`; it must be there all the same.
  expect(metadata).toMatchObject({
    database_access: { access_level: 'private', can_export: false, can_duplicate: true },
  });
});

describe('reminders of a date', () => {
  const schema = [property('due', 'date', 0), property('done', 'date', 1)];
  const remindersOf = async (rowId: string): Promise<TaskReminder[]> =>
    (await signedIn.user.send<{ reminders: TaskReminder[] }>('GET', `/v1/reminders?target_block_id=${rowId}`))
      .reminders;
  // Leaves out reminders that were cancelled or already sent, and keeps just what the tests
  // compare.
  const live = async (rowId: string) =>
    (await remindersOf(rowId))
      .filter(({ status }) => status === 'scheduled')
      .map(({ metadata, title, message }) => [metadata.schedule_id, title, message]);
  const schedule = (id: string) => ({ id, offset: '1_hour_before', days_of_week: [], time: null });
  const saveIn = (row: DatabaseRow) => (value: unknown) => operations.updateCell(row.id, 'due', value, [row]);
  // Runs after the outer `beforeEach`, which makes the database that this schema is written to.
  beforeEach(() => signedIn.user.send('PUT', `/database-schema/${databaseId}/reorder`, { properties: schema }));

  it('follow its cell: one for each schedule, none when they are removed, never two from quick edits', async () => {
    const row = await addRow({ title: [{ type: 'text', text: { content: 'Call' }, plain_text: 'Call' }] });
    const save = saveIn(row);
    // Two edits at once, which must not leave a reminder for each date.
    await Promise.all([
      save({ start: '2040-05-01T10:00:00.000Z', reminder: 'at_time' }),
      save({ start: '2040-05-02T10:00:00.000Z', reminder: 'at_time' }),
    ]);
    signedIn.requests.length = 0;
    await save({ start: '2040-05-03T10:00:00.000Z', reminder: 'at_time' });
    // The save is a single PATCH and nothing is sent for reminders, so they are set by the server.
    expect(signedIn.requests.map(({ method }) => method)).toEqual(['PATCH']);
    // A date with a plain `reminder` and no schedules gets the schedule id 'legacy'.
    expect(await live(row.id)).toEqual([['legacy', 'Call', expect.stringMatching(/^due: .*2040/)]]);
    await save({ start: '2040-05-03T10:00:00.000Z', reminder_schedules: [schedule('r1'), schedule('r2')] });
    // The two schedules have replaced the 'legacy' reminder and do not stand beside it.
    expect((await live(row.id)).map(([id]) => id).sort()).toEqual(['r1', 'r2']);
    await operations.updateCell(row.id, 'status', 'done', [row]);
    // Saving another cell of the row neither removes nor doubles them.
    expect(await live(row.id)).toHaveLength(2);
    await save(null);
    expect(await live(row.id)).toEqual([]);
  });

  it('come with a new row or a copy that has a date already, and with a typed date, unless that is over', async () => {
    // One date lies ahead and the other is long over, so only `due` may lead to a reminder, in the
    // row and in its copy alike.
    const dates = {
      due: { start: '2040-05-01', reminder: 'at_time' },
      done: { start: '2001-05-01', reminder: 'at_time' },
    };
    const row = await addRow(dates);
    const save = saveIn(row);
    for (const { id } of [row, await copyRow(row)]) {
      expect((await live(id)).map(([, , message]) => message)).toEqual(['due: May 1, 2040']);
    }
    // Moves `due` itself into the past, which must cancel the reminder it had.
    await save(dates.done);
    expect(await live(row.id)).toEqual([]);
    // The Swedish locale writes a date as year-month-day, so this is today in local time, without
    // an hour. Such a date is not over yet.
    await save({ start: new Date().toLocaleDateString('sv'), reminder: 'at_time' });
    // The server may have reminded of it by now.
    const statuses = (await remindersOf(row.id)).map(({ status }) => status);
    expect(statuses.filter((status) => status !== 'cancelled')).toHaveLength(1);
    // With an hour given, a date counts as over once that minute has passed, although it is
    // usually still the same day.
    await save({ start: new Date(Date.now() - 60_000).toISOString(), reminder: 'at_time' });
    expect(await live(row.id)).toEqual([]);
  });
});
