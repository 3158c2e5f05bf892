/*
 * Drives the template routes of a running test server and checks what ends up in pages, databases
 * and reminders. One server and the accounts of Anna and Ben serve every test, so what one test
 * stores is still there for the next. Their order therefore matters: the first two expect a list
 * without stored templates, and later ones find their entries by title, database or id. Ordinary
 * steps go through `send` as Anna, refusals are read from `anna.api`, and `anna.client` works on
 * the tables directly.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { PageRecord } from '../../../src/shared/records';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { rowFilling } from '../databases/databaseCopies';
import { createRows } from '../databases/rowBatches';
import { rememberCreated } from './createOnce';

let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

const send = <Answer = PageRecord>(method: string, path: string, body?: unknown) =>
  anna.send<Answer>(method, path, body);
/**
 * The query must bring its own question mark. Without a database the list holds the stored
 * templates, then the built-in ones, but no row templates.
 */
const listTemplates = (query = '') => send<PageRecord[]>('GET', `/v1/templates${query}`);
/**
 * Content is JSON text, and null counts as no blocks. Nested blocks stay within the `children` of
 * the top-level ones.
 */
const blocksOf = (page: PageRecord): Array<{ id: string; type: string; children: unknown[] }> =>
  JSON.parse(page.content ?? '[]');

it('makes pages from the templates that come with the product', async () => {
  // Nothing is stored as a template yet, so the first entry is a built-in one. Stored templates
  // are listed first, so a test that makes one has to come later.
  const [template] = await listTemplates();
  expect(template).toMatchObject({ type: 'page', properties: { metadata: { category: 'Productivity' } } });
  const page = await send('POST', `/v1/templates/${template?.id}/instantiate`, {});
  expect(page).toMatchObject({ title: 'Weekly Planner', parent_id: null });
  const other = await send('POST', `/v1/templates/${template?.id}/instantiate`, { parentId: page.id });
  expect(other.parent_id).toBe(page.id);
  // A set drops duplicates, so equal sizes mean that no top-level block id occurs twice, within
  // one page or across both.
  const ids = [...blocksOf(page), ...blocksOf(other)].map((block) => block.id);
  expect(new Set(ids).size).toBe(ids.length);
});

it('puts a page made from a template before its siblings, like any new page', async () => {
  const [template] = await listTemplates();
  for (const parentId of [null, (await send('POST', '/v1/pages', { title: 'Parent' })).id]) {
    const older = await send('POST', '/v1/pages', { title: 'Older', parentId });
    const made = await send('POST', `/v1/templates/${template?.id}/instantiate`, { parentId });
    // A smaller position is nearer the front, so the page made second must get the smaller number.
    expect(made.position).toBeLessThan(older.position ?? 0);
  }
});

it('turns a page into a template and back, with its newest text and a database inside', async () => {
  // The page's content says 'old' while the block's own row will say 'new'. The template has to
  // take the row's text, as the copy shows further down.
  const block = { id: crypto.randomUUID(), type: 'paragraph', children: [{ text: 'old' }] };
  const inner = { id: crypto.randomUUID(), type: 'database', children: [] };
  const page = await send('POST', '/v1/pages', { title: 'Trip', content: JSON.stringify([block, inner]) });
  await send('POST', '/v1/blocks', { ...block, parent_id: page.id, properties: { children: [{ text: 'new' }] } });
  await send('POST', '/v1/blocks', {
    id: inner.id,
    type: 'database',
    parent_id: page.id,
    properties: { title: 'Bags' },
  });
  const property = { database_id: inner.id, property_id: 'title', property_name: 'Thing', property_type: 'title' };
  await send('POST', '/database-schema', property);
  await send('POST', '/v1/pages', { type: 'database_row', database_id: inner.id, title: 'Rucksack' });
  await send('PUT', `/v1/pages/${page.id}`, { properties: { is_favorite: true } });

  // The template is a new page with its own id, and the source page stays a page. Hence the two
  // lists below: the new id is among the templates and not among the pages.
  const template = await send('POST', `/v1/templates/${page.id}/create-template`);
  expect(template.metadata).toMatchObject({ is_template: true });
  expect(template.metadata.is_favorite).toBeUndefined();
  expect((await listTemplates()).map((entry) => entry.id)).toContain(template.id);
  expect((await send<PageRecord[]>('GET', '/v1/pages')).map((entry) => entry.id)).not.toContain(template.id);

  const copy = await send('POST', `/v1/templates/${template.id}/instantiate`, {});
  expect(copy.metadata.is_template).toBeUndefined();
  const [text, database] = blocksOf(copy);
  expect(text?.children).toEqual([{ text: 'new' }]);
  // With a reused id, the copy would show the original database. The new one must bring its own
  // column and row, looked up here by its new id.
  expect(database?.id).not.toBe(inner.id);
  const { schemas } = await send<{ schemas: object[] }>('GET', `/database-schema/${database?.id}`);
  expect(schemas).toMatchObject([{ property_name: 'Thing' }]);
  const { data: rows } = await anna.client.from('blocks').select('title_text').eq('database_id', database?.id);
  expect(rows).toEqual([{ title_text: 'Rucksack' }]);
});

it('gives each of many new rows its own copy of a database in the template, also of one inside a toggle', async () => {
  const create = (fields: object) => send('POST', '/v1/pages', fields);
  const databaseId = (await create({ title: 'Trips', type: 'database' })).id;
  const row = await create({ title: 'Trip', type: 'database_row', database_id: databaseId });
  const inner = await create({ title: 'Packing', type: 'database', parent_id: row.id });
  await create({ title: 'Tent', type: 'database_row', database_id: inner.id });
  // The database lies one level down, beside a text run, so a search of the top-level blocks alone
  // would miss it.
  const toggle = { id: 'toggle', type: 'toggle', children: [{ text: 'To pack' }, { id: inner.id, type: 'database' }] };
  await send('PUT', `/v1/pages/${row.id}`, { content: JSON.stringify([toggle]) });
  const { id: templateId } = await send('POST', `/v1/templates/${row.id}/create-template`);
  await send('POST', '/v1/database-rows', { databaseId, templateId, rows: Array(7).fill({}) });
  const { data } = await anna.client.from('blocks').select('database_id').eq('title_text', 'Tent');
  // Each copy of the inner database has its own 'Tent' row, so distinct database ids count the
  // databases: the original, the one in the template and one for each of 7 rows, 9 in all. Two
  // rows sharing one would give 8.
  expect(new Set(data?.map((copy) => copy.database_id)).size).toBe(2 + 7);
});

it('says that new rows are stored when what their template holds cannot be made, and reminds of their dates', async () => {
  const databaseId = (await send('POST', '/v1/pages', { title: 'Trips', type: 'database' })).id;
  const due = {
    property_id: 'due',
    property_name: 'Due',
    property_type: 'date',
    property_config: { reminder: 'at_time' },
  };
  await send('PUT', `/database-schema/${databaseId}/reorder`, { properties: [due] });
  const template = await send('POST', '/v1/pages', { type: 'database_row', database_id: databaseId });
  await send('POST', '/v1/pages', { title: 'Packing', type: 'database', parent_id: template.id });
  // The year 2999 keeps the reminders in the future whenever the test runs.
  const rows = Array(2).fill({ due: '2999-05-01T09:00' });
  // Replaces the filling for one call. The rejection waits for `afterCommit`, so the rows are
  // already stored when the fault shows; thrown at once, it would undo them.
  const fill = vi
    .spyOn(rowFilling, 'start')
    .mockImplementationOnce(async (sql) =>
      sql.afterCommit(() => Promise.reject(new Error('A fault in the copied database'))),
    );
  const reply = await anna.api('/v1/database-rows', {
    method: 'POST',
    body: { databaseId, templateId: template.id, rows },
  });
  fill.mockRestore();
  expect([reply.status, await reply.json()]).toMatchObject([
    500,
    { error: expect.stringContaining('rows were added') },
  ]);
  // Without a wildcard, `like` matches the whole id. The other test with a `due` column runs
  // later, so it cannot add to the two reminders.
  const { data } = await anna.client.from('reminders').select('target_block_id').like('source_property_id', 'due');
  expect(data).toHaveLength(2);
});

it('answers a repeated request for new rows only when the databases in them are complete', async () => {
  const create = (fields: object) => send('POST', '/v1/pages', fields);
  const databaseId = (await create({ title: 'Trips', type: 'database' })).id;
  const template = await create({ title: 'Trip', type: 'database_row', database_id: databaseId });
  const inner = await create({ title: 'Packing', type: 'database', parent_id: template.id });
  const things = Array(120).fill({ title: 'Sock' });
  await send('POST', '/v1/database-rows', { databaseId: inner.id, rows: things });
  const templateId = template.id;
  const countSocks = async () => {
    const socks = anna.client.from('blocks').select('id', { count: 'exact', head: true }).eq('title_text', 'Sock');
    return (await socks).count;
  };
  // The databases of few rows are made at once and filled later; those of many are all made later.
  for (const [request_id, count, total] of [
    ['few', 2, 3],
    ['many', 7, 10],
  ] as const) {
    const rows = Array(count).fill({});
    // Imitates a request cut off midway: the rows and the request id are committed, but work put
    // off with `afterCommit` is dropped, so the databases in the rows stay unfinished.
    await server.context.database.asUser({ userId: anna.id, email: null }, async (sql) => {
      const [first = ''] = await createRows({ ...sql, afterCommit() {} }, databaseId, rows, { templateId });
      await rememberCreated(sql, request_id, first);
    });
    // The same request id again, now through the API: it must add no rows, yet finish the
    // databases before it answers.
    await send('POST', '/v1/database-rows', { databaseId, templateId, rows, request_id });
    // For 'few', the template's 120 socks and 2 copies make 3 × 120 = 360. 'many' adds 7 copies to
    // these, so 10 × 120 = 1200. Rows added twice would overshoot, unfilled databases fall short.
    expect(await countSocks(), request_id).toBe(total * things.length);
  }
});

it('fills an empty page, and adds to one that has text', async () => {
  // Found by title, because templates stored by the tests above come before the built-in ones.
  const template = (await listTemplates()).find((entry) => entry.title === 'Daily Journal');
  const apply = (page: PageRecord) => send('POST', `/v1/templates/${template?.id}/apply/${page.id}`);
  const empty = { id: crypto.randomUUID(), type: 'paragraph', children: [{ text: '' }] };
  const page = await send('POST', '/v1/pages', { title: 'Untitled', content: JSON.stringify([empty]) });
  // The empty paragraph gets a row of its own too, so the check of the page's children can tell
  // whether the row went together with the block.
  await send('POST', '/v1/blocks', { ...empty, parent_id: page.id, properties: { children: empty.children } });
  const filled = await apply(page);
  expect(filled).toMatchObject({ title: 'Daily Journal', icon: '📝' });
  expect(blocksOf(filled)).toHaveLength(3);
  expect((await send(`GET`, `/v1/pages/${page.id}?include=children`)).children).toEqual([]);

  const written = [{ ...empty, id: 'mine', children: [{ text: 'Dear diary' }] }];
  const diary = await send('POST', '/v1/pages', { title: 'Diary', content: JSON.stringify(written) });
  const longer = await apply(diary);
  // Only a placeholder title gives way to the template's, so 'Diary' stays. The written paragraph
  // remains first, and the template's 3 blocks follow it, which makes 4.
  expect(longer.title).toBe('Diary');
  expect(blocksOf(longer).map((block) => block.id)[0]).toBe('mine');
  expect(blocksOf(longer)).toHaveLength(4);
});

it('keeps row templates with their database, one of them the default', async () => {
  const database = await send('POST', '/v1/pages', { title: 'Tasks', type: 'database' });
  const numbered = { database_id: database.id, property_id: 'nr', property_type: 'unique_id', property_name: 'Nr' };
  await send('POST', '/database-schema', numbered);
  const create = (name: string) =>
    send('POST', '/v1/templates', {
      ...{ name, description: 'For bugs', content: [], icon: '🐛' },
      ...{ properties: { nr: { number: 7 }, status: 'open' }, template_type: 'database_row', database_id: database.id },
    });
  const [bug, idea] = [await create('Bug'), await create('Idea')];
  // The second call has to take the mark from 'Idea', which keeps the key with the value false.
  await send('POST', `/v1/templates/${idea.id}/set-default`, { databaseId: database.id });
  await send('POST', `/v1/templates/${bug.id}/set-default`, { databaseId: database.id });
  const query = `?databaseId=${database.id}&type=database_row`;
  const defaults = async () =>
    (await listTemplates(query)).map((entry) => [entry.title, entry.metadata.is_default, entry.metadata.description]);
  expect(await defaults()).toEqual([
    ['Idea', false, 'For bugs'],
    ['Bug', true, 'For bugs'],
  ]);

  const row = await send('POST', `/v1/templates/${bug.id}/instantiate`, { parentId: database.id });
  expect(row).toMatchObject({ type: 'database_row', database_id: database.id, title: 'Bug' });
  // The 7 given to the template is not inherited, and the two templates used up no number, so the
  // first real row gets 1.
  expect(row.properties).toMatchObject({ status: 'open', nr: { number: 1 }, metadata: { description: 'For bugs' } });
  // When the client chooses the id, a repeated request returns the page already made instead of
  // failing on the duplicate key.
  const named = { parentId: database.id, id: crypto.randomUUID() };
  for (const attempt of ['first', 'repeated']) {
    expect((await send('POST', `/v1/templates/${bug.id}/instantiate`, named)).id, attempt).toBe(named.id);
  }

  // From the trash, a template can make no more rows, neither singly nor in a batch.
  await send('DELETE', `/v1/pages/${bug.id}`);
  const again = { method: 'POST', body: { parentId: database.id } };
  expect((await anna.api(`/v1/templates/${bug.id}/instantiate`, again)).status).toBe(404);
  const batch = { method: 'POST', body: { databaseId: database.id, rows: [{}], templateId: bug.id } };
  expect((await anna.api('/v1/database-rows', batch)).status).toBe(404);

  // Ben gets the same 404 as for a template that does not exist. The row made from 'Bug' carries
  // no template mark, so this route refuses to delete it even for Anna.
  expect((await ben.api(`/v1/templates/${bug.id}`, { method: 'DELETE' })).status).toBe(404);
  expect((await anna.api(`/v1/templates/${row.id}`, { method: 'DELETE' })).status).toBe(404);
  // This works on a template in the trash too. As 'Bug' was the default, the database's reference
  // to it must be cleared as well.
  await send('DELETE', `/v1/templates/${bug.id}`);
  expect(await defaults()).toEqual([['Idea', false, 'For bugs']]);
  expect((await send('GET', `/v1/pages/${database.id}`)).metadata.default_template_id).toBeNull();
});

it('begins a row with the default template, also one that is made outside of its database', async () => {
  const database = await send('POST', '/v1/pages', { title: 'Errands', type: 'database' });
  const columns = { title: 'title', status: 'status', due: 'date' };
  for (const [property_id, property_type] of Object.entries(columns)) {
    const property_config = property_type === 'status' ? { options: [{ id: 'open', name: 'Open' }] } : {};
    await send('POST', '/database-schema', {
      ...{ database_id: database.id, property_id, property_name: property_id, property_type, property_config },
    });
  }
  const paragraph = (text: string) => ({ id: crypto.randomUUID(), type: 'paragraph', children: [{ text }] });
  const template = await send('POST', '/v1/templates', {
    ...{ template_type: 'database_row', database_id: database.id, name: 'Usual' },
    ...{ properties: { status: 'ready', due: { start: '2040-05-01', reminder: 'at_time' } } },
    content: [paragraph('Whom to ask')],
  });
  await send('POST', `/v1/templates/${template.id}/set-default`, { databaseId: database.id });
  const summaryOf = (page: PageRecord) => [
    page.title,
    page.properties.status,
    blocksOf(page).map(({ children }) => children),
  ];
  const text = [{ text: 'Whom to ask' }];

  const row = { type: 'database_row', database_id: database.id, from_default_template: true, request_id: 'sidebar' };
  // 'New Page' is a placeholder, so the template's title replaces it.
  const made = await send('POST', '/v1/pages', { ...row, title: 'New Page' });
  expect(summaryOf(made)).toEqual(['Usual', 'ready', [text]]);
  // The window was closed while the name and the first line were typed.
  const typed = { title: 'Heating', content: [paragraph('It is cold')] };
  // The same request id leads back to the same row, now with the typed title and the typed line
  // above the template's text, which must not be added a second time.
  const named = await send('POST', '/v1/pages', { ...row, ...typed });
  expect([named.id, ...summaryOf(named)]).toEqual([made.id, 'Heating', 'ready', [[{ text: 'It is cold' }], text]]);
  const shared = await send('POST', '/v1/pages', {
    ...{ ...row, request_id: 'share', title: 'A find' },
    content: [paragraph('From the web')],
  });
  expect(summaryOf(shared)).toEqual(['A find', 'ready', [[{ text: 'From the web' }], text]]);

  const sentence = { text: 'Call the plumber tomorrow', database_id: database.id, timezone: 'UTC' };
  const { task } = await send<{ task: PageRecord }>('POST', '/v1/tasks/from-natural-language', sentence);
  expect(summaryOf(await send('GET', `/v1/pages/${task.id}`))).toEqual(['Call the plumber', 'ready', [text]]);

  // `made` was requested twice and must still have a single reminder. The first 10 characters are
  // the date, so the hour does not matter.
  for (const { id } of [made, shared]) {
    const { reminders } = await send<{ reminders: { due_at: string }[] }>('GET', `/v1/reminders?target_block_id=${id}`);
    expect(reminders.map(({ due_at }) => due_at.slice(0, 10))).toEqual(['2040-05-01']);
  }

  await send('DELETE', `/v1/pages/${template.id}`);
  // With the default template in the trash, the row starts empty and keeps its placeholder title.
  // The new request id matters: 'sidebar' would bring back the earlier row.
  const plain = await send('POST', '/v1/pages', { ...row, request_id: 'later', title: 'New Page' });
  expect(summaryOf(plain)).toEqual(['New Page', undefined, []]);
});

it('ensures one home database, collects loose recordings in it and never loses it', async () => {
  const ensure = (migrate: boolean) =>
    send<{ database: PageRecord; created: boolean; migrated_count: number }>('POST', '/v1/talvodocs/home/ensure', {
      migrate,
    });
  const recording = await send('POST', '/v1/pages', { title: 'Call', properties: { audioFilePath: 'a/b.webm' } });
  const page = await send('POST', '/v1/pages', { title: 'Placed by hand' });
  // Two simultaneous requests must agree on one database. Sorting puts false before true, so it
  // does not matter which of them created it.
  const [first, second] = await Promise.all([ensure(false), ensure(false)]);
  expect([first.created, second.created].sort()).toEqual([false, true]);
  expect(second.database.id).toBe(first.database.id);
  expect((await ensure(true)).migrated_count).toBe(1);
  expect(await send('GET', `/v1/pages/${recording.id}`)).toMatchObject({
    type: 'database_row',
    database_id: first.database.id,
  });
  expect(await send('GET', `/v1/pages/${page.id}`)).toMatchObject({ type: 'page' });

  for (const query of ['', '?permanent=true']) {
    const refused = await anna.api(`/v1/pages/${first.database.id}${query}`, { method: 'DELETE' });
    expect((await refused.json()).error).toBe('The permanent TalvoDocs home database cannot be deleted.');
  }
  // The refusal must also hold for a delete on the table itself. One statement removes both rows
  // or neither, so the page named beside the home survives.
  const { error } = await anna.client.from('blocks').delete().in('id', [page.id, first.database.id]);
  expect(error?.message).toBe('The permanent TalvoDocs home database cannot be deleted.');
  expect(await send('GET', `/v1/pages/${page.id}`)).toMatchObject({ type: 'page' });

  const deletions: Record<string, (id: string) => Promise<unknown>> = {
    'to the trash': (id) => send('DELETE', `/v1/pages/${id}`),
    'for good': (id) => send('DELETE', `/v1/pages/${id}?permanent=true`),
    'as a row of the table': async (id) => anna.client.from('blocks').delete().eq('id', id).throwOnError(),
  };
  for (const [how, remove] of Object.entries(deletions)) {
    for (const besides of [0, 120]) {
      const above = await send('POST', '/v1/pages', { title: 'Above' });
      const below = await send('POST', '/v1/pages', { title: 'Below', parent_id: above.id });
      const others = Array.from({ length: besides }, () => ({ type: 'paragraph', parent_id: below.id }));
      if (besides) await anna.client.from('blocks').insert(others).throwOnError();
      // Ties the home to both pages about to go: it is placed in 'Below', which lies in 'Above',
      // and names 'Above' as its database. Neither tie may carry it off.
      await send('PUT', `/v1/pages/${first.database.id}`, { parent_id: below.id, database_id: above.id });
      await remove(above.id);
      const { database } = await ensure(false);
      expect(database, `${how}, beside ${besides}`).toMatchObject({ id: first.database.id, parent_id: null });
    }
  }
  // The recording is a row of the home, so this mark would show that one of the deletions had
  // reached through the home to its rows.
  expect((await send('GET', `/v1/pages/${recording.id}`)).trashed_with).toBeUndefined();
});
