/*
 * Tries the workspace tables and their database functions through the clients of signed-in users,
 * against a test server that is started once. The tests share that server and its two accounts,
 * and nothing is cleared between them, so each one uses block ids of its own. Anna is the default
 * writer; Ben stands for somebody else, whose queries come back empty or refused where he has no
 * right. A test typically inserts blocks, adds what points at them, and compares what a function
 * or a filtered query returns.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../testing';

let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

/** The rows of a successful answer. */
async function rows<Row>(
  query: PromiseLike<{ data: Row; error: { message: string } | null }>,
): Promise<NonNullable<Row>> {
  const { data, error } = await query;
  // An empty list passes, since only null and undefined count as no rows. The checks for Ben rely
  // on that: a query that finds nothing he may see gives `[]`, while one that ends in an error
  // throws here.
  if (error || data === null || data === undefined) throw new Error(error?.message ?? 'No rows');
  return data;
}
const addBlocks = (blocks: object[], user = anna) =>
  rows(user.client.from('blocks').insert(blocks).select('id, updated_at'));

it('lists linked rows page by page, joined with the rows themselves', async () => {
  await addBlocks([
    { id: 'tasks', type: 'database' },
    { id: 'people', type: 'database' },
    { id: 'task', type: 'database_row', database_id: 'tasks', parent_id: 'tasks' },
    ...['Ada', 'Bea', 'Cem', 'Dan'].map((title) => ({
      ...{ id: title, type: 'database_row', database_id: 'people', parent_id: 'people' },
      properties: { title: [{ type: 'text', plain_text: title }] },
    })),
  ]);
  const [relation] = await rows(
    anna.client
      .from('relations')
      .insert({ from_database_id: 'tasks', to_database_id: 'people', from_property_id: 'who' })
      .select('*'),
  );
  const links = ['Ada', 'Bea', 'Cem', 'Dan'].map((person) => ({
    relation_id: relation.id,
    from_page_id: 'task',
    to_page_id: person,
  }));
  await rows(anna.client.from('relation_links').insert(links).select('id'));
  await rows(anna.client.from('blocks').update({ in_trash: true }).eq('id', 'Cem').select('id'));

  // Takes the time of the last row seen as a cursor and asks for strictly older links. Newest
  // first, the links are Dan, Cem, Bea, Ada. Cem is in the trash and drops out before the limit of
  // two, so the first page holds Dan and Bea and the second only Ada. Without `!inner`, the filter
  // on `page` would keep the link to Cem in the list, with an empty page.
  const page = (before?: string) => {
    const query = anna.client
      .from('relation_links')
      .select('created_time, page:blocks!relation_links_to_page_id_fkey!inner(id, properties, created_time:created_at)')
      .eq('relation_id', relation.id)
      .eq('page.in_trash', false);
    return rows(
      (before ? query.lt('created_time', before) : query).order('created_time', { ascending: false }).limit(2),
    );
  };
  // Links that were made in one step have times of their own, so that paging by time loses none.
  const first = await page();
  const second = await page(first.at(-1)?.created_time);
  expect([...first, ...second]).toMatchObject([
    { page: { id: 'Dan' } },
    { page: { id: 'Bea' } },
    { page: { id: 'Ada' } },
  ]);
  // The link to Cem still counts here although its page is in the trash: four links, not three.
  expect(await rows(anna.client.rpc('get_relation_stats', { p_database_id: 'tasks' }))).toEqual([
    { total_relations: 1, total_links: 4, two_way_relations: 0, one_way_relations: 1 },
  ]);
  expect(await rows(anna.client.rpc('get_backlinks', { target_page_id: 'Ada' }))).toMatchObject([
    { source_page_id: 'task', link_type: 'relation' },
  ]);
});

it('names the pages that mention a page or link to it, to those who may read them', async () => {
  await addBlocks([
    { id: 'target', type: 'page', properties: { title: 'Target' } },
    { id: 'source', type: 'page', properties: { title: 'Source', icon: '🌱' } },
    { id: 'link', type: 'page_link', parent_id: 'source', properties: { page_id: 'target' } },
  ]);
  // Two mentions from the same page, in blocks `b` and `c`, give one backlink, shown with block
  // `b`. The link from that page stays an entry of its own, because its type differs.
  const mention = { source_block_id: 'b', source_page_id: 'source', mention_type: 'page', target_id: 'target' };
  await rows(
    anna.client
      .from('mentions')
      .insert([mention, { ...mention, source_block_id: 'c' }])
      .select('id'),
  );
  const source = { source_page_id: 'source', source_page_title: 'Source', source_page_icon: '🌱' };
  expect(await rows(anna.client.rpc('get_backlinks', { target_page_id: 'target' }))).toMatchObject([
    { ...source, link_type: 'link' },
    { ...source, link_type: 'mention', source_block_id: 'b' },
  ]);
  expect(await rows(ben.client.rpc('get_backlinks', { target_page_id: 'target' }))).toEqual([]);
});

it('finds a link inside another block, and takes no word of the text for one', async () => {
  const link = { id: 'inner', type: 'page_link', children: [], properties: { page_id: 'bed' } };
  const columns = [
    { id: 'columns', type: 'column_list', children: [{ id: 'column', type: 'column', children: [link] }] },
  ];
  // `words-page` holds a `page_link` and the id `bed`, but in different blocks: the link goes to
  // `shed`, and `bed` belongs to a piece of text. A plain search for both words would report this
  // page, and also `plain-page`, whose content is not even JSON.
  const other = { ...link, id: 'other', properties: { page_id: 'shed' } };
  const line = { id: 'line', type: 'paragraph', children: [{ text: 'A bed', page_id: 'bed' }] };
  await addBlocks([
    { id: 'bed', type: 'page' },
    { id: 'columns-page', type: 'page', content: JSON.stringify(columns) },
    { id: 'words-page', type: 'page', content: JSON.stringify([other, line]) },
    { id: 'plain-page', type: 'page', content: 'a "page_link" to the bed' },
  ]);
  expect(await rows(anna.client.rpc('get_backlinks', { target_page_id: 'bed' }))).toMatchObject([
    { source_page_id: 'columns-page', source_block_id: 'inner', link_type: 'link' },
  ]);
});

it('counts a mention as a backlink only while the text of its page holds it, and at once when it is new', async () => {
  const content = (text: object) => JSON.stringify([{ id: 'line', type: 'paragraph', children: [text] }]);
  await addBlocks([
    { id: 'garden', type: 'page' },
    { id: 'linked', type: 'page', content: content({ text: '@Old name', page_id: 'garden' }) },
    { id: 'named', type: 'page', content: content({ text: 'See @Garden' }) },
    { id: 'emptied', type: 'page', content: content({ text: '' }) },
    { id: 'unsaved', type: 'page', content: content({ text: '' }) },
  ]);
  const mention = { source_block_id: 'line', mention_type: 'page', target_id: 'garden', display_text: 'Garden' };
  const earlier = new Date(Date.now() - 60_000).toISOString();
  const mentions = ['linked', 'named', 'emptied', 'unsaved'].map((source_page_id) => ({
    ...mention,
    source_page_id,
    created_at: source_page_id === 'unsaved' ? new Date().toISOString() : earlier,
  }));
  await rows(anna.client.from('mentions').insert(mentions).select('id'));
  const found = await rows(anna.client.rpc('get_backlinks', { target_page_id: 'garden' }));
  const pages = found.map(({ source_page_id }: { source_page_id: string }) => source_page_id);
  expect(pages.sort()).toEqual(['linked', 'named', 'unsaved']);
});

it('offers nothing below a page in the trash as a backlink or as a database to relate to', async () => {
  await addBlocks([
    { id: 'kept', type: 'page' },
    { id: 'attic', type: 'page' },
    { id: 'box', type: 'page', parent_id: 'attic' },
    { id: 'inventory', type: 'database', parent_id: 'box' },
    { id: 'label', type: 'page_link', parent_id: 'box', properties: { page_id: 'kept' } },
  ]);
  const offered = async () => [
    await rows(anna.client.rpc('get_backlinks', { target_page_id: 'kept' })),
    await rows(anna.client.from('live_pages').select('id').eq('id', 'inventory')),
  ];
  expect(await offered()).toMatchObject([[{ source_page_id: 'box' }], [{ id: 'inventory' }]]);
  expect(await rows(ben.client.from('live_pages').select('id').eq('id', 'inventory'))).toEqual([]);
  // Only `attic` is marked here. `box`, `inventory` and `label` are not touched by this update, so
  // being in the trash has to reach them through their parents.
  await rows(anna.client.from('blocks').update({ in_trash: true }).eq('id', 'attic').select('id'));
  expect(await offered()).toEqual([[], []]);
});

it('brings changes of a synced block to its copies, which stay copies', async () => {
  await addBlocks([
    { id: 'page', type: 'page' },
    { id: 'original', type: 'synced_block', parent_id: 'page', properties: { synced_from: null } },
    { id: 'copy', type: 'synced_block', parent_id: 'page', properties: { synced_from: 'original' } },
  ]);
  // The original is listed as an instance of itself, marked by `is_original`.
  // `get_synced_instances` has to leave that row out and return the copy alone.
  await rows(
    anna.client
      .from('synced_blocks')
      .insert([
        { source_block_id: 'original', instance_block_id: 'original', is_original: true },
        { source_block_id: 'original', instance_block_id: 'copy', is_original: false },
      ])
      .select('id'),
  );
  const named = { p_source_block_id: 'original' };
  expect(await rows(anna.client.rpc('get_synced_instances', named))).toMatchObject([{ instance_block_id: 'copy' }]);
  // The content comes wrapped in an object, and the copy must end up with the inner list as text.
  // The properties sent here have no `synced_from`, yet the copy has to keep its own, or it would
  // lose the tie to its original.
  const change = {
    p_content: JSON.stringify({ content: [{ id: 'x' }] }),
    p_properties: { children: [{ text: 'new' }] },
  };
  expect(await rows(ben.client.rpc('sync_block_content', { ...named, ...change }))).toBe(0);
  expect(await rows(anna.client.rpc('sync_block_content', { ...named, ...change }))).toBe(1);
  expect(await rows(anna.client.from('blocks').select('properties, content').eq('id', 'copy').single())).toMatchObject({
    properties: { children: [{ text: 'new' }], synced_from: 'original' },
    content: '[{"id": "x"}]',
  });
});

it('gives each write of a block a later revision, whatever clock the writer has', async () => {
  const [block] = await addBlocks([{ id: 'clock', type: 'page' }]);
  let last = Date.parse(block?.updated_at);
  // One clock far behind, one far ahead, and one behind again. If the time sent were stored as it
  // is, the first write would already go backwards. The check after the loop allows at most a
  // minute past now, which shows that the year 2100 was not taken over either.
  for (const updated_at of ['2000-01-01T00:00:00Z', '2100-01-01T00:00:00Z', '2000-01-01T00:00:00Z']) {
    const saved = await rows(anna.client.from('blocks').update({ updated_at }).eq('id', 'clock').select().single());
    expect(Date.parse(saved.updated_at)).toBeGreaterThan(last);
    last = Date.parse(saved.updated_at);
  }
  expect(last).toBeLessThan(Date.now() + 60_000);
});

it('lets people answer on a page that belongs to nobody, and change their own words only', async () => {
  await addBlocks([{ id: 'open', type: 'page' }]);
  await server.context.database.asService((sql) =>
    sql.query(`update talvo_mindra.blocks set created_by = null where id = 'open'`),
  );
  const comment = { block_id: 'cell', page_id: 'open', content: 'Hello' };
  const [question] = await rows(anna.client.from('comments').insert([comment]).select('*'));
  const answer = { ...comment, parent_comment_id: question.id, created_by: ben.id };
  await rows(ben.client.from('comments').insert([answer]).select('id'));
  const forged = await ben.client.from('comments').insert([{ ...answer, created_by: anna.id }]);
  // 42501 is PostgreSQL's code for insufficient privilege. The same answer under Ben's own id was
  // accepted just before, so it is the borrowed author that is refused.
  expect(forged.error?.code).toBe('42501');
  // Changing or deleting another person's comment raises no error here: it matches no row. The
  // count of 2 below confirms that the question and its answer are both still there.
  expect(await rows(ben.client.from('comments').update({ content: 'No' }).eq('id', question.id).select())).toEqual([]);
  expect(await rows(ben.client.from('comments').delete().eq('id', question.id).select())).toEqual([]);
  expect(await rows(anna.client.rpc('get_comment_count', { p_block_id: 'cell' }))).toBe(2);
  // A question takes its answers along.
  await rows(anna.client.from('comments').delete().eq('id', question.id).select());
  expect(await rows(anna.client.rpc('get_comment_count', { p_block_id: 'cell' }))).toBe(0);
});

it('tells with which page others went to the trash, and nothing of those of other people', async () => {
  await addBlocks([
    { id: 'office', type: 'page', in_trash: true },
    { id: 'plans', type: 'page', parent_id: 'office' },
    { id: 'stock', type: 'database', parent_id: 'plans', in_trash: true },
    { id: 'home', type: 'page' },
  ]);
  // `stock` is marked itself but still answers with `office`, the topmost page in the trash above
  // it, and the unmarked `plans` does the same. `home` is not in the trash and gives null;
  // `nowhere` does not exist and gives no row.
  const page_ids = ['stock', 'plans', 'office', 'home', 'nowhere'];
  const places = async (user: TestUser) =>
    (await rows(user.client.rpc('places_in_trash', { page_ids }))).map(Object.values).toSorted();
  const inOffice = ['office', 'plans', 'stock'].map((id) => [id, 'office']);
  expect(await places(anna)).toEqual([['home', null], ...inOffice]);
  expect(await places(ben)).toEqual([]);
});
