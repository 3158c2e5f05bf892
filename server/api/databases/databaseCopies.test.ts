/*
 * Copies databases through the API and, where timing matters, by calling the copying code
 * directly, then compares the copies with their originals. The usual path is to build a database
 * with `createTasks`, make a block for its copy with `copyBlocks`, save that block in a page, and
 * read the rows, links or columns found under the block's new id. The tests share one server, so
 * they make their own databases, and those that look into jobs.sliced_tasks need the tests before
 * them to leave no tasks behind.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import type { EditorBlock, PageRecord } from '../../../src/shared/records';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { createBlock } from '../pages/blocks';
import { createOnce } from '../pages/createOnce';
import { copyDatabases, rowCopying } from './databaseCopies';

let server: TestServer;
let anna: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
}, 60_000);
afterAll(() => server.close());

const create = (fields: object, user = anna) => user.send<PageRecord>('POST', '/v1/pages', fields);
const load = (id: string) => anna.send<PageRecord>('GET', `/v1/pages/${id}?include=children`);
const blocksOf = ({ content }: PageRecord): EditorBlock[] => JSON.parse(content ?? '[]');
const addProperty = (database_id: string, property_id: string, property_type: string, property_config = {}) =>
  anna.send('POST', '/database-schema', { database_id, property_id, property_type, property_config });
const rowsOf = async (databaseId: string, user = anna) =>
  (await user.send<{ rows: DatabaseRow[] }>('POST', '/v1/database-query', { scope: 'database', databaseId })).rows;

/**
 * Makes a database with the rows Dig and Sow, numbered 1 and 2, a relation to itself, and one link
 * from Sow to Dig. The relation's id contains the database's id, because links are added by
 * property id alone and several such databases exist side by side.
 */
async function createTasks(parent_id?: string) {
  const tasks = await create({ title: 'Tasks', type: 'database', parent_id });
  await addProperty(tasks.id, 'number', 'unique_id');
  await addProperty(tasks.id, `after-${tasks.id}`, 'relation', { database_id: tasks.id });
  const rows: PageRecord[] = [];
  for (const [position, title] of ['Dig', 'Sow'].entries()) {
    const content = [{ id: `text-${tasks.id}-${title}`, type: 'paragraph', children: [{ text: `About ${title}` }] }];
    const properties = { number: { type: 'unique_id', number: position + 1 } };
    rows.push(await create({ title, type: 'database_row', database_id: tasks.id, position, content, properties }));
  }
  const pairs = [{ from_page_id: rows[1]?.id, to_page_id: rows[0]?.id }];
  await anna.send('POST', '/database-schema/relations/links', {
    property_id: `after-${tasks.id}`,
    action: 'add',
    pairs,
  });
  return { tasks, rows };
}

it('gives the copy of a page its own inline database, with columns, rows, their text and their links', async () => {
  const page = await create({ title: 'Garden' });
  const { tasks, rows } = await createTasks(page.id);
  // Saving the page makes the database under the id of the block that copyBlocks returned, which
  // is why the id can be read from the page's content.
  const copy = await create({ title: 'Garden copy', content: copyBlocks([{ id: tasks.id, type: 'database' }]) });
  const copyId = blocksOf(copy)[0]?.id ?? '';

  expect(await load(copyId)).toMatchObject({ title: 'Tasks', parent_id: copy.id });
  const { schemas } = await anna.send<{ schemas: SchemaProperty[] }>('GET', `/database-schema/${copyId}`);
  // The relation pointed at its own database, so the copied one must point at the copy and not
  // back at the original.
  expect(schemas).toMatchObject([{ property_type: 'unique_id' }, { property_config: { database_id: copyId } }]);
  const [dig, sow] = await Promise.all((await rowsOf(copyId)).map(({ id }) => load(id)));
  expect([dig?.title, sow?.title]).toEqual(['Dig', 'Sow']);
  expect(sow?.content).toContain('About Sow');
  // The original block ids start with `text-` and the database's id, so finding that here would
  // mean that the copied text had kept them.
  expect(sow?.content).not.toContain(`text-${tasks.id}`);
  const { data: links } = await anna.client.from('relation_links').select('to_page_id').eq('from_page_id', sow?.id);
  // copyLinks computes both ends with copyId, so the copied Sow links to the copied Dig.
  expect(links).toEqual([{ to_page_id: dig?.id }]);
  expect((await rowsOf(tasks.id)).map(({ id }) => id)).toEqual(rows.map(({ id }) => id));
});

it('relates databases that are copied together to each other, and still to those that are not', async () => {
  const page = await create({ title: 'Trade' });
  const companies = await create({ title: 'Companies', type: 'database', parent_id: page.id });
  const company = await create({ title: 'Acme', type: 'database_row', database_id: companies.id });
  const inside = await createTasks(page.id);
  const outside = await createTasks();
  // Adds a relation to Companies and links its one row to both tasks. The pairs are sent as Sow,
  // then Dig, while the values below are expected as Dig, then Sow.
  const relate = async (id: string, { tasks, rows }: typeof inside, two_way: boolean) => {
    await addProperty(companies.id, id, 'relation', { database_id: tasks.id, two_way });
    const pairs = rows.toReversed().map((row) => ({ from_page_id: company.id, to_page_id: row.id }));
    await anna.send('POST', '/database-schema/relations/links', { property_id: id, action: 'add', pairs });
  };
  const retype = (databaseId: string, type: string) =>
    anna.send('PATCH', `/database-schema/${databaseId}/was%20a%20relation`, { type });
  await relate('both ways', inside, true);
  await relate('one way', inside, false);
  await relate('was a relation', inside, false);
  // As a text column, it has its relation settings under `kept_settings`. They must be redirected
  // to the copies too, which shows once the column is turned back into a relation.
  await retype(companies.id, 'text');
  await relate('outside', outside, true);
  // Too many for one slice, so the company is copied long before the tasks that it is linked to.
  await anna.send('POST', '/v1/database-rows', { databaseId: inside.tasks.id, rows: Array(120).fill({}) });

  const originals = [companies, inside.tasks].map(({ id }) => ({ id, type: 'database' }));
  // Of two copies that are pasted at once, neither may be mixed with the other.
  const content = [...copyBlocks(originals), ...copyBlocks(originals)];
  // The blocks come as Companies, Tasks, Companies, Tasks. createDatabaseCopies opens a second
  // group at the third block, because its source is already in the first group, so each Companies
  // copy is related to the Tasks copy beside it.
  await create({ title: 'Trade copy', content });
  // Places 0 and 2 hold the two copies of Companies, the database that has this column.
  for (const { id } of content.filter((_, index) => index % 2 === 0)) await retype(id, 'relation');
  const linksOf = ({ computed = {} }: DatabaseRow = { id: '', properties: {} }) =>
    Object.fromEntries(Object.entries(computed).map(([id, { value }]) => [id, value]));
  for (const [copy = '', tasks = ''] of [content.slice(0, 2), content.slice(2)].map((pair) =>
    pair.map(({ id }) => id),
  )) {
    const [copiedCompany] = await rowsOf(copy);
    const [dig, sow] = await rowsOf(tasks);
    const copied = [dig, sow].map((row, index) => ({ id: row?.id, name: ['Dig', 'Sow'][index] }));
    // The relations to the copied Tasks must list copied rows. The one to the database outside
    // keeps the original rows, since copyLinks leaves the target id alone when its database is not
    // among the copies.
    expect(linksOf(copiedCompany)).toEqual({
      'both ways': copied,
      'one way': copied,
      'was a relation': copied,
      outside: outside.rows.map(({ id, title }) => ({ id, name: title })),
    });
    // A two-way relation must also read back from the other side. The search goes through all
    // values, because the id of the property on that side is not known here.
    expect(Object.values(linksOf(sow))).toContainEqual([{ id: copiedCompany?.id, name: 'Acme' }]);
  }
});

it('keeps what a copied page links to, mentions and lists below it', async () => {
  const [target, page] = [await create({ title: 'Target' }), await create({ title: 'Garden' })];
  const blocks: EditorBlock[] = [
    { id: crypto.randomUUID(), type: 'paragraph', children: [{ text: 'Ask @Ben "B" Smith' }] },
    { id: crypto.randomUUID(), type: 'page_link', children: [], properties: { page_id: target.id } },
  ];
  const titles = ['Jobs', 'Tools', 'Plants', 'Beds', 'Seeds'];
  // Each block goes to the front, so the content runs from Seeds to Jobs, the reverse of the order
  // of creation. The copies must follow the age of the originals: createDatabaseCopies adds 0
  // milliseconds for Jobs and up to 4 for Seeds.
  for (const title of titles) {
    const { id } = await create({ title, type: 'database', parent_id: page.id, position: 0 });
    const database = { id, type: 'database' };
    // Beds lies inside a toggle, so its copy is made only if inner blocks are searched too.
    blocks.unshift(title === 'Beds' ? { id: crypto.randomUUID(), type: 'toggle', children: [database] } : database);
  }
  // No block has the id 'line', so the copied mention can only find its paragraph by the text.
  // 'Somebody deleted' stands in no text and must not be carried over.
  const mention = { source_page_id: page.id, source_block_id: 'line', mention_type: 'person' };
  const texts = ['Ben "B" Smith', 'Somebody deleted'];
  await anna.client.from('mentions').insert(texts.map((display_text) => ({ ...mention, display_text })));

  const content = copyBlocks(blocks);
  const copy = await create({ content, properties: { metadata: { duplicated_from: page.id } } });
  const { data: backlinks } = await anna.client.rpc('get_backlinks', { target_page_id: target.id });
  // The original page was never saved with these blocks, so the copy is the only page that links
  // to the target.
  expect(backlinks).toMatchObject([{ source_page_id: copy.id, link_type: 'link' }]);
  expect(await anna.send('GET', `/v1/mentions/page/${copy.id}`)).toMatchObject([
    { source_block_id: content.at(-2)?.id, mention_type: 'person', display_text: texts[0] },
  ]);
  const below = anna.client.from('blocks').select('title_text').eq('parent_id', copy.id).eq('type', 'database');
  expect((await below.order('created_at')).data?.map(({ title_text }) => title_text)).toEqual(titles);
  // Five blocks with databases, a paragraph and a page link make seven. The databases stored below
  // the page must not be added to them again.
  expect(blocksOf(await load(copy.id))).toHaveLength(blocks.length);
});

it('copies a database once when the save is repeated, also into one of its own rows', async () => {
  const { tasks, rows } = await createTasks();
  const [block] = copyBlocks([{ id: tasks.id, type: 'database' }]);
  const patch = { content: [block], block_changes: { upsert: [block], remove: [] } };
  // On the second save the block's id is taken, so the insert in createDatabaseCopies returns
  // nothing and no rows are copied again.
  for (let time = 0; time < 2; time += 1) await anna.send('PUT', `/v1/pages/${rows[0]?.id}`, patch);
  expect(await rowsOf(block?.id ?? '')).toHaveLength(2);
});

it('copies a database page for its owner and for nobody else, and numbers the copy of a row anew', async () => {
  const { tasks, rows } = await createTasks();
  const fields = { title: 'Tasks copy', type: 'database', properties: { _copyOf: tasks.id } };
  expect(await rowsOf((await create(fields)).id)).toHaveLength(2);
  const ben = await server.signUp('ben@example.com');
  // Ben's request succeeds, but naming anna's database in `_copyOf` brings him none of its rows.
  expect(await rowsOf((await create(fields, ben)).id, ben)).toEqual([]);

  // The row arrives with Dig's number, 1. As 1 and 2 are taken, it must get 3.
  const row = await create({ type: 'database_row', database_id: tasks.id, properties: rows[0]?.properties });
  expect(row.properties.number).toMatchObject({ number: 3 });
});

it('copies a large database in slices, in order and with links between the slices, also into its own row', async () => {
  const { tasks, rows } = await createTasks();
  const added = Array.from({ length: 250 }, (_, index) => ({ title: `Task ${index}` }));
  await anna.send('POST', '/v1/database-rows', { databaseId: tasks.id, rows: added });
  // Sorts by position and then by age, as copyDatabases does when it lists the rows, so that both
  // lists can be compared place by place.
  const listRows = async (databaseId: unknown) => {
    const query = anna.client.from('blocks').select('id, title_text').eq('database_id', databaseId);
    return (await query.order('position').order('created_at')).data ?? [];
  };
  const originals = await listRows(tasks.id);
  // The first and the last of 252 rows are copied in different slices. Their link can be made
  // because copyConnections comes after copyRows, when both copies exist.
  const pairs = [{ from_page_id: originals[0]?.id, to_page_id: originals.at(-1)?.id }];
  const link = { property_id: `after-${tasks.id}`, action: 'add', pairs };
  await anna.send('POST', '/database-schema/relations/links', link);

  const [block] = copyBlocks([{ id: tasks.id, type: 'database' }]);
  // The copy is placed in a row of the very database it copies. copyRows drops blocks whose id is
  // in `made`, or the copied row would hold the copy again.
  await anna.send('PUT', `/v1/pages/${rows[0]?.id}`, {
    content: [block],
    block_changes: { upsert: [block], remove: [] },
  });
  const copies = await listRows(block?.id);
  expect(copies.map((row) => row.title_text)).toEqual(originals.map((row) => row.title_text));
  const links = await anna.client.from('relation_links').select('to_page_id').eq('from_page_id', copies[0]?.id);
  expect(links.data).toEqual([{ to_page_id: copies.at(-1)?.id }]);
  expect((await load(copies[0]?.id)).content).not.toContain('database');
});

it('answers a repeated request for a copy only when the copy is complete', async () => {
  const page = await create({ title: 'Garden' });
  const { tasks } = await createTasks(page.id);
  await anna.send('POST', '/v1/database-rows', { databaseId: tasks.id, rows: Array(400).fill({}) });
  const copy = { request_id: 'copy', content: copyBlocks([{ id: tasks.id, type: 'database' }]) };
  const unfinished = () => server.context.database.asService((sql) => sql.query('select from jobs.sliced_tasks'));
  // Each reply looks for open tasks as soon as it arrives. The query selects no columns, so a task
  // left over would still show as an empty object in the list.
  const replies = [create(copy), create(copy)].map(async (reply) => [(await reply).id, await unfinished()]);
  const [first, repeated] = await Promise.all(replies);
  expect(first).toEqual([expect.any(String), []]);
  expect(repeated).toEqual(first);
});

it('says of a copy that was given up that it lacks rows, until a repeated request can complete it', async () => {
  const { tasks, rows } = await createTasks();
  await anna.send('POST', '/v1/database-rows', { databaseId: tasks.id, rows: Array(148).fill({}) });
  const { database } = server.context;
  const caller = { userId: anna.id, email: null };
  const listTasks = () =>
    database.asService((sql) => sql.query<{ id: string; owner: string }>('select id, owner from jobs.sliced_tasks'));
  const content = () => copyBlocks([{ id: tasks.id, type: 'database' }]);
  // As after a restart: both copies have begun, and the jobs that fill them have not run yet.
  const begin = (request_id: string) =>
    database.asUser(caller, (sql) => {
      // finishDatabaseCopies hands its work to `afterCommit`. With an empty one that work is
      // dropped, and the tasks stay in jobs.sliced_tasks.
      const cutOff = { ...sql, afterCommit() {} };
      return createOnce(cutOff, request_id, () => createBlock(cutOff, { type: 'page', content: content() }));
    });
  const [kept, deleted] = [await begin('kept'), await begin('deleted')];
  const moveToTrash = (in_trash: boolean) => anna.client.from('blocks').update({ in_trash }).eq('id', tasks.id);
  // copyRows checks the source database only when it finds fewer rows than it was given. Without a
  // missing row, the trashed database would go unnoticed.
  await anna.client.from('blocks').delete().eq('id', rows[0]?.id);
  await moveToTrash(true);

  // onFailure ignores the payload and clears the whole table of tasks whose target database is
  // gone.
  const giveUp = async () => {
    for (const payload of await listTasks()) await rowCopying.onFailure?.(server.context, payload, null);
  };
  await giveUp();
  // Both targets still exist, so both tasks were kept. The repeated request tries the rest again
  // and fails with the reason, instead of returning a copy that is half filled.
  await expect(create({ request_id: 'kept' })).rejects.toThrow('lacks some of its rows');
  await anna.client.from('blocks').delete().eq('id', deleted.id);
  // The second page is deleted by now, so its task has lost its target and goes, while the task of
  // the kept copy stays.
  await giveUp();
  expect(await listTasks()).toHaveLength(1);

  // With its database out of the trash, the deleted row counts as a single missing row and is
  // passed over.
  await moveToTrash(false);
  expect((await create({ request_id: 'kept' })).id).toBe(kept.id);
  const copied = anna.client
    .from('blocks')
    .select('id')
    .eq('database_id', blocksOf(await load(kept.id))[0]?.id);
  // There were 2 + 148 = 150 rows, less the one deleted before its turn.
  expect((await copied).data).toHaveLength(149);
  expect(await listTasks()).toEqual([]);
});

it('gives a row that is added while the copy still fills no unique id of a row to come', async () => {
  const { tasks, rows } = await createTasks();
  await anna.send('POST', '/v1/database-rows', { databaseId: tasks.id, rows: Array(148).fill({}) });
  const copy = await create({ title: 'Copy', type: 'database' });
  const { database } = server.context;
  const caller = { userId: anna.id, email: null };
  // As after a restart: the copy has begun, and the job that fills it has not run yet.
  await database.asUser(caller, (sql) => copyDatabases({ ...sql, afterCommit() {} }, { [tasks.id]: copy.id }));
  // Two rows join the copy before its 150 are there, one bringing the number 1 along and one with
  // none. Neither may end up with a number that a row still to come holds.
  await create({ type: 'database_row', database_id: copy.id, properties: rows[0]?.properties });
  await anna.send('POST', '/v1/database-rows', { databaseId: copy.id, rows: [{}] });
  const [task] = await database.asUser(caller, (sql) => sql.query('select id, owner from jobs.sliced_tasks'));
  await rowCopying.run(server.context, { attempt: 1, payload: task ?? {}, signal: new AbortController().signal });

  const { data } = await anna.client
    .from('blocks')
    .select('number:properties->number->number')
    .eq('database_id', copy.id);
  const numbers = (data ?? []).map(({ number }) => Number(number));
  // A row without a number has become 0 and a number given twice leaves a gap, so either breaks
  // the comparison with 1 to 152. The compare function matters, as sort would otherwise put 10
  // before 2.
  expect(numbers.sort((one, other) => one - other)).toEqual(Array.from({ length: 152 }, (_, index) => index + 1));
});

it('passes over a row that is deleted during a copy, but says when the whole database is', async () => {
  const { tasks } = await createTasks();
  const copy = await create({ title: 'Copy', type: 'database' });
  // Asks for an id that no block has, as if the row had been deleted after the ids were listed.
  // `copies` is left out, so copyConnections falls back to this one pair of databases.
  const copyMissingRow = () =>
    server.context.database.asUser({ userId: anna.id, email: null }, (sql) =>
      rowCopying.start(sql, ['deleted row'], { from: tasks.id, to: copy.id, made: [] }),
    );
  // Both databases exist, so checkSourceRemains finds two blocks and lets the missing row pass.
  await copyMissingRow();
  await anna.client.from('blocks').delete().eq('id', tasks.id);
  // Now only the target is left, which is the one case in which checkSourceRemains throws.
  await expect(copyMissingRow()).rejects.toThrow('lacks some of its rows');
});
