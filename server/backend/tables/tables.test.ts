/*
 * Drives the tables interface from outside, through client calls against one server that is
 * started for the whole run. The tests share that server, the signed-in user ada and the rows in
 * `blocks`, and nothing restores what a test has changed. Their order therefore matters: the count
 * of four blocks holds only before later tests insert pages, and later tests still refer to
 * `home`.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startTestServer, type TestClient, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let ada: TestUser;
let client: TestClient;

beforeAll(async () => {
  server = await startTestServer();
  ada = await server.signUp('ada@example.com');
  client = ada.client;
  // The rows differ in what the filters need: one title holds a comma, quotes and brackets, one
  // position is null, one row is in the trash, and two titles begin with Home.
  const { error } = await client.from('blocks').insert([
    { id: 'plan', type: 'database', position: 2, properties: { title: 'Plan, "A" (new)', is_favorite: true } },
    { id: 'home', type: 'page', position: 1, properties: { title: 'Home', is_favorite: false } },
    { id: 'form', type: 'page', position: null, properties: { title: 'Form', metadata: { is_template: true } } },
    { id: 'bin', type: 'page', position: 3, properties: { title: 'Home old' }, in_trash: true },
  ]);
  expect(error).toBeNull();
}, 60_000);
afterAll(() => server.close());

const blocks = () => client.from('blocks').select('id');
type Query = ReturnType<typeof blocks>;

describe('filters', () => {
  // Each case gives a name, a filter and the expected ids. With positions 2, 1, null and 3, the
  // range above 1 and up to 3 keeps plan and bin, and the null of form satisfies neither bound. In
  // the nested case bin comes through the inner and-group, since home is not in the trash, and
  // form through the JSON.
  test.each<[string, (query: Query) => PromiseLike<{ data: { id: string }[] | null; error: unknown }>, string]>([
    ['equal', (q) => q.eq('type', 'database'), 'plan'],
    ['not equal', (q) => q.neq('type', 'page'), 'plan'],
    ['in a list', (q) => q.in('properties->>title', ['Home', 'Plan, "A" (new)']), 'plan home'],
    ['not in a list', (q) => q.not('id', 'in', '("plan",home)'), 'form bin'],
    ['null', (q) => q.is('position', null), 'form'],
    ['not null', (q) => q.not('position', 'is', null), 'plan home bin'],
    ['above and at most', (q) => q.gt('position', 1).lte('position', 3), 'plan bin'],
    ['below', (q) => q.lt('updated_at', '2000-01-01T00:00:00Z'), ''],
    ['pattern, any case', (q) => q.ilike('properties->>title', 'home%'), 'home bin'],
    ['pattern, exact case', (q) => q.like('properties->>title', '%(new)'), 'plan'],
    ['JSON containment', (q) => q.contains('properties', { metadata: { is_template: true } }), 'form'],
    [
      'several groups that must all hold',
      (q) =>
        q
          .or('properties->metadata->>is_template.is.null,properties->metadata->>is_template.neq.true')
          .or('in_trash.eq.false,in_trash.is.null'),
      'plan home',
    ],
    [
      'groups inside groups, with quotes and JSON in them',
      (q) => q.or('and(type.eq.page,id.in.(home,"bin"),in_trash.is.true),properties.cs.{"title":"Form"}'),
      'form bin',
    ],
  ])('%s', async (_, filter, expected) => {
    const { data, error } = await filter(blocks().order('created_at').order('id'));
    expect(error).toBeNull();
    // Both sides are sorted, so the cases test which rows come and not their order;
    // filter(Boolean) drops the blank piece that split leaves when no id is expected.
    expect(data?.map(({ id }) => id).sort()).toEqual(expected.split(' ').filter(Boolean).sort());
  });
});

test('columns can be renamed and reached into, rows ordered by several columns, and counted beyond the page', async () => {
  // By type downwards the pages come before the database, and by position downwards with nulls
  // last they are bin, home, form. Range 1 to 2 counts from 0 and includes both ends, so bin is
  // skipped and plan falls beyond the range.
  const { data, count } = await client
    .from('blocks')
    .select('id, made:created_at, properties->>title, flag:properties->is_favorite', { count: 'exact' })
    .order('type', { ascending: false })
    .order('position', { ascending: false, nullsFirst: false })
    .range(1, 2);
  // Without a name of its own, a JSON path is called after its last key, here title. The flag is
  // null for form because its properties lack is_favorite.
  expect(data).toEqual([
    { id: 'home', made: expect.stringMatching(/^\d{4}-.*T.*\+00:00$/), title: 'Home', flag: false },
    { id: 'form', made: expect.any(String), title: 'Form', flag: null },
  ]);
  expect(count).toBe(4);
  expect(await client.from('blocks').select('*', { count: 'exact', head: true }).eq('type', 'page')).toMatchObject({
    count: 3,
    data: null,
  });
});

test('linked rows come along through a named foreign key, filter the rows, and order them', async () => {
  const pages = ['from', 'x', 'y', 'z'].map((id) => ({ id, type: 'database_row', properties: { title: `Row ${id}` } }));
  await client.from('blocks').insert(pages.map((page) => ({ ...page, in_trash: page.id === 'z' })));
  const relation = { id: crypto.randomUUID(), from_database_id: 'plan', to_database_id: 'plan', from_property_id: 'p' };
  expect((await client.from('relations').insert(relation)).error).toBeNull();
  const links = ['y', 'x', 'z'].map((id) => ({ relation_id: relation.id, from_page_id: 'from', to_page_id: id }));
  expect((await client.from('relation_links').insert(links)).error).toBeNull();

  // Both page columns of a link hold block ids, so the key's name tells which one to follow. The
  // filters with the prefix page test the linked block, and inner makes a link without a matching
  // block disappear as a whole, which is why the count below is 2 and not 3.
  const { data, error, count } = await client
    .from('relation_links')
    .select('page:blocks!relation_links_to_page_id_fkey!inner(id, created_time:created_at, properties)', {
      count: 'exact',
    })
    .eq('relation_id', relation.id)
    .eq('page.in_trash', false)
    .ilike('page.properties->>title', '%row%')
    .order('page(properties->>title)', { ascending: true })
    .limit(10);
  expect(error).toBeNull();
  expect(data).toEqual([
    { page: { id: 'x', created_time: expect.any(String), properties: { title: 'Row x' } } },
    { page: { id: 'y', created_time: expect.any(String), properties: { title: 'Row y' } } },
  ]);
  expect(count).toBe(2);
});

test('writes give back their rows, and an upsert replaces the row with the same key', async () => {
  const settings = (theme: string) =>
    client
      .from('user_settings')
      .upsert({ user_id: ada.id, settings: { theme } }, { onConflict: 'user_id' })
      .select('user_id, settings')
      .single();
  // This first call makes the row that the second one runs into; a single row at the end shows
  // that it was replaced and not added.
  await settings('dark');
  expect((await settings('light')).data).toEqual({ user_id: ada.id, settings: { theme: 'light' } });
  expect((await client.from('user_settings').select('id')).data).toHaveLength(1);

  const changed = await client.from('blocks').update({ position: 9 }).eq('id', 'home').select('id, position');
  expect(changed.data).toEqual([{ id: 'home', position: 9 }]);
  expect((await client.from('blocks').update({ position: 9 }).eq('id', 'nowhere').select()).data).toEqual([]);
  // Without a select the delete has no rows to give back, hence 204. From here on bin is gone.
  expect(await client.from('blocks').delete().eq('id', 'bin')).toMatchObject({ error: null, status: 204 });
});

test('failures carry the codes and names by which clients tell them apart', async () => {
  // The client's queries are sent only when awaited, so this object merely describes them and the
  // loop below runs them one after another.
  const failures = {
    'no row for a single one': client.from('blocks').select().eq('id', 'nowhere').single(),
    'several rows for a single one': client.from('blocks').select().single(),
    'a taken id': client.from('blocks').insert({ id: 'home', type: 'page' }),
    'an unknown column written': client.from('blocks').update({ last_edited_time: 1 }).eq('id', 'home'),
    'an unknown column read': client.from('blocks').select('color'),
    'an unknown table': client.from('secrets').select(),
    'a schema that is closed': client
      .schema('auth' as 'talvo_mindra')
      .from('users')
      .select(),
    'a write without a filter': client.from('blocks').update({ position: 1 }).not('id', 'is', null).or('id.foo.1'),
    'somebody signed out': server.clientWith().from('blocks').select(),
  };
  const seen: Record<string, unknown> = {};
  for (const [name, request] of Object.entries(failures)) {
    const { error, status } = await request;
    seen[name] = [status, error?.code, error?.message];
  }
  // The write named as unfiltered does carry a test on id; what refuses it is the unknown operator
  // foo, with the code for malformed text.
  expect(seen).toEqual({
    'no row for a single one': [406, 'PGRST116', expect.any(String)],
    'several rows for a single one': [406, 'PGRST116', expect.any(String)],
    'a taken id': [409, '23505', expect.stringContaining('blocks_pkey')],
    'an unknown column written': [
      400,
      'PGRST204',
      expect.stringContaining("Could not find the 'last_edited_time' column"),
    ],
    'an unknown column read': [400, '42703', 'column blocks.color does not exist'],
    'an unknown table': [404, 'PGRST205', expect.any(String)],
    'a schema that is closed': [406, 'PGRST106', expect.any(String)],
    'a write without a filter': [400, 'PGRST100', expect.any(String)],
    'somebody signed out': [401, '42501', expect.any(String)],
  });
  expect((await client.from('blocks').select().eq('id', 'nowhere').maybeSingle()).error).toBeNull();
});

test('procedures take named arguments and give values or rows', async () => {
  expect((await client.rpc('get_comment_count', { p_block_id: 'home' })).data).toBe(0);
  expect((await client.rpc('get_synced_instances', { p_source_block_id: 'home' })).data).toEqual([]);
  const sync = { p_source_block_id: 'home', p_content: null, p_properties: { title: 'x' } };
  expect((await client.rpc('sync_block_content', sync)).data).toBe(0);
  expect((await client.rpc('get_comment_count', { block: 'home' })).error).toMatchObject({ code: 'PGRST202' });
  // It reads the columns of any database, for triggers only.
  const named = { database_id: 'home', stored: { Secret: 1 }, earlier: null };
  // The refusal is about permission, code 42501, and not PGRST202, so the function was found under
  // these argument names.
  expect((await client.rpc('values_by_id', named)).error).toMatchObject({ code: '42501' });
});

test('a business event refused by the table is taken by its function, as the caller', async () => {
  // The body claims another user_id; the row stored below must carry ada's id, taken from the
  // caller.
  const body = { type: 'business_event', data: { event_type: 'page_created', user_id: 'somebody', browser: 'x' } };
  expect((await client.functions.invoke('talvo-mindra-analytics-ingest', { body })).error).toBeNull();
  const stored = await server.context.database.asService((sql) =>
    sql.query('select event_type, user_id, browser from talvo_mindra.app_business_metrics'),
  );
  expect(stored).toEqual([{ event_type: 'page_created', user_id: ada.id, browser: 'x' }]);
});

test('a reply that would hold too much is refused before it is read, and what it would have confirmed is not written', async () => {
  const children = [1, 2, 3, 4, 5].map((place) => ({ id: `part-${place}`, type: 'text', parent_id: 'long' }));
  expect(
    (await client.from('blocks').insert({ id: 'long', type: 'page', content: 'x'.repeat(14 * 2 ** 20) })).error,
  ).toBe(null);
  expect((await client.from('blocks').insert(children)).error).toBe(null);
  // Five names for one column: 14 MiB of stored text would become 70 MiB in the reply.
  const fiveTimes = 'a:content,b:content,c:content,d:content,e:content';
  const replies = [
    await client.from('blocks').select(fiveTimes).eq('id', 'long'),
    await client.from('blocks').select('id,parent:parent_id(content)').eq('parent_id', 'long'),
    await client.from('blocks').update({ position: 7 }).eq('id', 'long').select(fiveTimes),
  ];
  expect(replies.map(({ status, error }) => [status, error?.code])).toEqual(replies.map(() => [413, 'too_large']));
  // Reading the content once is still allowed. The position is null as at the insert, so the
  // refused update left no 7 behind.
  const { data } = await client.from('blocks').select('position, content').eq('id', 'long').single();
  expect([data?.position, data?.content.length]).toEqual([null, 14 * 2 ** 20]);
}, 30_000);

test('a long pattern finds the same in a text of megabytes as in a short one', async () => {
  // The sentence mixes the wildcards of like and its escape character with signs that mean
  // something in regular expressions, so each has to be taken literally.
  const sentence =
    'A (rather) long sentence, which is 100% meant + quoted as it_stands: C:\\dir [sic]. What more is there to say?';
  const padding = 'a'.repeat(3 * 2 ** 20);
  const pages = { sentence, padded: `${padding}\n${sentence}\n${padding}` };
  for (const [id, content] of Object.entries(pages)) {
    expect((await client.from('blocks').insert({ id, type: 'page', parent_id: 'home', content })).error).toBeNull();
  }
  // An error is returned as a value and so shows up in the comparison. The parent filter keeps
  // blocks of other tests out, and ordering by id puts padded before sentence.
  const find = async (operator: 'like' | 'ilike', pattern: string) => {
    const { data, error } = await blocks().eq('parent_id', 'home').filter('content', operator, pattern).order('id');
    return error ?? data?.map(({ id }) => id).join(' ');
  };
  // `$&` is the matched character, so `100%` becomes `100\%` and stops being a wildcard.
  const escaped = sentence.replace(/[%_\\]/g, '\\$&');
  // Six underscores stand for the six letters of rather, so that pattern still matches; dropping
  // the t of it makes the next one fail. Without percent signs at the ends the whole text must
  // match, which leaves only the short page. In the last, 5000 letters fit almost anywhere in the
  // padding before the missing b fails them, so a plain search would compare a great deal.
  const patterns: Parameters<typeof find>[] = [
    ['like', `%${escaped}%`],
    ['like', `%${escaped.toLowerCase()}%`],
    ['ilike', `%${escaped.toLowerCase()}%`],
    ['like', `%${escaped.replace('rather', '______')}%`],
    ['like', `%${escaped.replace('it', 'i')}%`],
    ['like', escaped],
    ['like', `%${'a'.repeat(5000)}b%`],
  ];
  expect(await Promise.all(patterns.map((pattern) => find(...pattern)))).toEqual([
    'padded sentence',
    '',
    'padded sentence',
    'padded sentence',
    '',
    'sentence',
    '',
  ]);
});
