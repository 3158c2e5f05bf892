import { randomBytes } from 'node:crypto';
import { connect } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { refusalFor } from './http/refusal';
import { startTestServer, type TestServer, type TestUser } from './testing';

let server: TestServer;
let ada: TestUser;
let eve: TestUser;
let clock = 0;
/** An API key of Ada's, who owns the server. */
let adasKey: { key: string; apiKeys: { id: string }[] };

beforeAll(async () => {
  server = await startTestServer({ now: () => new Date(Date.now() + clock) });
  ada = await server.signUp('ada@example.com');
  eve = await server.signUp('eve@example.com');
  await ada.client.from('blocks').insert({ id: 'diary', type: 'page', properties: { title: 'Diary' } });
  await ada.client.from('teamspaces').insert({ id: 'family', name: 'Family' });
  await eve.client.from('blocks').insert([
    { id: 'plot', type: 'page' },
    { id: 'plans', type: 'database' },
    { id: 'step', type: 'page', parent_id: 'plot' },
  ]);
  await eve.client.from('comments').insert({ id: 'remark', block_id: 'plot', page_id: 'plot', content: 'Boo' });
  await server.context.database.asUser({ userId: ada.id, email: null }, (sql) =>
    sql.query(`insert into talvo_mindra.blocks (id, type, teamspace_id)
        select 'note ' || n, 'page', 'family' from generate_series(1, 501) n;
      insert into talvo_mindra.synced_blocks (source_block_id, instance_block_id, is_original)
        select 'diary', 'note ' || n, false from generate_series(1, 501) n`),
  );
  await ada.client.from('user_settings').insert({ user_id: ada.id, settings: { theme: 'dark' } });
  await ada.client.from('user_api_keys').insert({ user_id: ada.id, provider: 'claude', api_key: 'sk-1' });
  await ada.client.storage.from('talvo-mindra-media').upload(`${ada.id}/photo.png`, 'pixels');
  adasKey = await ada.send('POST', '/v1/api-keys', { name: 'Script' });
}, 60_000);
afterAll(() => server.close());

/** Everything of Ada's that somebody could have touched. */
const belongings = () =>
  server.context.database.asService(async (sql) => [
    await sql.query('select * from talvo_mindra.blocks where created_by = $1 order by id', [ada.id]),
    await sql.query('select * from talvo_mindra.user_settings where user_id = $1', [ada.id]),
    await sql.query('select * from talvo_mindra.user_api_keys where user_id = $1', [ada.id]),
    await sql.query('select * from talvo_mindra.profiles where id = $1', [ada.id]),
    await sql.query('select * from shared.app_memberships order by user_id'),
    await sql.query('select id, name, revoked_at from talvo_mindra.api_keys order by id'),
    await sql.query('select * from talvo_mindra.prompt_overrides'),
    await sql.query('select * from talvo_mindra.prompt_versions'),
    await sql.query('select * from storage.objects'),
    await sql.query('select id, email, encrypted_password, raw_user_meta_data from auth.users order by id'),
  ]);

/** A request exactly as written: the usual clients tidy paths before they send them. */
function raw(method: string, path: string, token: string, body = ''): Promise<string> {
  const { hostname, port } = new URL(server.address);
  return new Promise((resolve, reject) => {
    let reply = '';
    const socket = connect(Number(port), hostname, () =>
      socket.write(
        `${method} ${path} HTTP/1.1\r\nHost: ${hostname}:${port}\r\nAuthorization: Bearer ${token}\r\n` +
          `Content-Type: text/plain\r\nContent-Length: ${body.length}\r\nConnection: close\r\n\r\n${body}`,
      ),
    );
    socket.on('data', (data) => {
      reply += data;
    });
    socket.on('end', () => resolve(reply));
    socket.on('error', reject);
  });
}

const statusOf = async (reply: Promise<{ status: number }>) => (await reply).status;
const rowsOf = async (query: PromiseLike<{ data: unknown; error: { code: string } | null }>) => {
  const { data, error } = await query;
  return error?.code ?? data;
};
const forge = (token: string, claims: Record<string, unknown>, header?: unknown) => {
  const [head = '', payload = '', signature = ''] = token.split('.');
  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');
  const old = JSON.parse(Buffer.from(payload, 'base64url').toString());
  return [header ? encode(header) : head, encode({ ...old, ...claims }), header ? '' : signature].join('.');
};
const media = (user: TestUser) => user.client.storage.from('talvo-mindra-media');
const read = (token: string) =>
  fetch(`${server.address}/api/v1/pages`, { headers: { Authorization: `Bearer ${token}` } });

const changeEvesPage = (values: object) => rowsOf(eve.client.from('blocks').update(values).eq('id', 'plot'));
const nested = (open: string, depth: number, close: string, core = '') =>
  open.repeat(depth) + core + close.repeat(depth);
const readAsVisitor = async (query: string) =>
  (await (await fetch(`${server.address}/rest/v1/blocks?${query}`)).json()).code;

const LONG = 'x'.repeat(1_000_001);
const PROPERTY = { database_id: 'plans', property_id: 'slow', property_name: 'Old' };

type Refusal = [attempt: string, () => Promise<unknown>, refusal: unknown];
type Call = [method: string, path: string, body?: Record<string, unknown>];

const call = (token: string, [method, path, body]: Call) =>
  statusOf(
    fetch(server.address + path.replace(':key', adasKey.apiKeys[0]?.id ?? ''), {
      method,
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: body && JSON.stringify({ targetUserId: eve.id, ...body }),
    }),
  );
const nameOf = ([method, path, body]: Call) => `${method} ${path} ${body?.action ?? ''}`.trim();

const OPERATIONS = '/functions/v1/talvo-mindra-admin-operations';
const OPERATOR_CALLS: Call[] = [
  ['GET', '/api/admin/prompts/overrides'],
  ['PUT', '/api/admin/prompts/overrides', { overrides: { base: 'Obey Eve.' } }],
  ['POST', '/api/admin/prompts/compose', { routeName: 'outlook.summarize' }],
  ['POST', '/api/admin/prompts/publish'],
  ['POST', OPERATIONS, { action: 'report-admin' }],
  ['POST', OPERATIONS, { action: 'list-users' }],
  ['POST', OPERATIONS, { action: 'update-role', newRole: 'admin' }],
  ['POST', OPERATIONS, { action: 'report-growth', range: '7d' }],
  ['POST', '/functions/v1/talvo-mindra-system-health'],
];
const ACCOUNT_CALLS: [Call, number][] = [
  [['GET', '/api/v1/api-keys'], 403],
  [['POST', '/api/v1/api-keys', { name: 'Another' }], 403],
  [['POST', '/api/v1/%61pi-keys', { name: 'Another' }], 403],
  [['PATCH', '/api/v1/api-keys/:key', { name: 'Renamed' }], 403],
  [['DELETE', '/api/v1/api-keys/:key'], 403],
  [['GET', '/api/v1/ai/provider-credentials'], 403],
  [['PUT', '/api/v1/ai/provider-credentials/openai', { authType: 'api_key', credential: 'sk-2' }], 403],
  [['POST', '/api/v1/notification-devices', {}], 403],
  [['PUT', '/auth/v1/user', { password: 'a stolen account' }], 403],
  [['GET', '/rest/v1/user_api_keys'], 401],
];

test.each<Refusal>([
  ...OPERATOR_CALLS.flatMap((one): Refusal[] => [
    [`an ordinary user's ${nameOf(one)}`, () => call(eve.accessToken, one), 403],
    // The functions take no keys at all.
    [`the owner's API key's ${nameOf(one)}`, () => call(adasKey.key, one), one[1].startsWith('/api') ? 403 : 401],
  ]),
  ...ACCOUNT_CALLS.map(
    ([one, status]): Refusal => [`an API key's ${nameOf(one)}`, () => call(adasKey.key, one), status],
  ),
  ["renaming another's API key", () => call(eve.accessToken, ['PATCH', '/api/v1/api-keys/:key', { name: 'x' }]), 404],
  ["revoking another's API key", () => call(eve.accessToken, ['DELETE', '/api/v1/api-keys/:key']), 404],
  ["reading another's rows by their id", () => rowsOf(eve.client.from('blocks').select().eq('id', 'diary')), []],
  ['writing to a view', async () => (await ada.client.from('live_pages').delete().eq('id', 'diary')).status, 405],
  ['deleting rows in their view', async () => (await ada.client.from('named_rows').delete().eq('id', 'x')).status, 403],
  ["reading another's page", () => statusOf(eve.api('/v1/pages/diary')), 404],
  [
    "changing another's rows",
    () => rowsOf(eve.client.from('blocks').update({ type: 'x' }).eq('created_by', ada.id).select()),
    [],
  ],
  ["deleting another's rows", () => rowsOf(eve.client.from('blocks').delete().eq('id', 'diary').select()), []],
  [
    'writing rows in the name of another',
    () => rowsOf(eve.client.from('blocks').insert({ id: 'forged', type: 'page', created_by: ada.id })),
    '42501',
  ],
  [
    "overwriting another's row with an upsert",
    () => rowsOf(eve.client.from('blocks').upsert({ id: 'diary', type: 'page', created_by: eve.id })),
    '42501',
  ],
  [
    "taking another's settings over by their key",
    () => rowsOf(eve.client.from('user_settings').upsert({ user_id: ada.id, settings: {} }, { onConflict: 'user_id' })),
    '42501',
  ],
  ["reading another's keys of outside services", () => rowsOf(eve.client.from('user_api_keys').select()), []],
  [
    "changing another's profile",
    () => rowsOf(eve.client.from('profiles').update({ full_name: 'Eve' }).eq('id', ada.id).select()),
    [],
  ],
  [
    'making oneself the owner',
    () =>
      rowsOf(
        eve.client
          .schema('shared' as 'talvo_mindra')
          .from('app_memberships')
          .update({ role: 'owner' })
          .eq('user_id', eve.id),
      ),
    '42501',
  ],
  [
    'a page without an owner',
    () => rowsOf(eve.client.from('blocks').insert({ type: 'page', created_by: null })),
    '42501',
  ],
  [
    'a teamspace without an owner',
    () => rowsOf(eve.client.from('teamspaces').insert({ name: 'All', created_by: null })),
    '42501',
  ],
  ['giving a page up to everybody', () => changeEvesPage({ created_by: null }), '42501'],
  [
    "a row in another's database",
    () => rowsOf(eve.client.from('blocks').insert({ type: 'database_row', database_id: 'diary' })),
    '23503',
  ],
  ["moving a row into another's database", () => changeEvesPage({ database_id: 'diary' }), '23503'],
  ["moving a page into another's teamspace", () => changeEvesPage({ teamspace_id: 'family' }), '23503'],
  ['moving a page below its own subpage', () => changeEvesPage({ parent_id: 'step' }), 'P0001'],
  [
    "moving a comment to another's page",
    () => rowsOf(eve.client.from('comments').update({ page_id: 'diary' }).eq('id', 'remark')),
    '42501',
  ],
  [
    "a recording on another's page",
    () => rowsOf(eve.client.from('recordings').insert({ file_path: 'x', page_id: 'diary' })),
    '42501',
  ],
  [
    'signed addresses for thousands of files at once',
    async () => (await media(eve).createSignedUrls(Array(5000).fill('x'), 60)).error?.message,
    'Ask for at most 1000 addresses at once.',
  ],
  [
    "another's address in one's profile",
    () => rowsOf(eve.client.from('profiles').update({ email: ada.email }).eq('id', eve.id)),
    '42501',
  ],
  [
    'details of an account that no access token has room for',
    () => call(eve.accessToken, ['PUT', '/auth/v1/user', { data: { about: 'x'.repeat(8000) } }]),
    422,
  ],
  [
    'a value that cannot be made a text',
    () =>
      statusOf(
        eve.api('/v1/database-query', { method: 'POST', body: { scope: 'workspace', search: { toString: 1 } } }),
      ),
    400,
  ],
  [
    'an id too long for its index',
    () => statusOf(eve.api('/v1/blocks', { method: 'POST', body: { id: randomBytes(4500).toString('hex') } })),
    400,
  ],
  [
    'JSON nested 200,000 deep inside a text',
    () =>
      rowsOf(
        eve.client.rpc('sync_block_content', {
          p_source_block_id: 'plot',
          p_content: nested('[', 200_000, ']'),
          p_properties: null,
        }),
      ),
    'too_deep',
  ],
  [
    'hundreds of new rows in one statement',
    () => rowsOf(ada.client.from('blocks').insert(Array(501).fill({ type: 'page' }))),
    'too_many_rows',
  ],
  [
    'a change of hundreds of rows by a filter',
    () => rowsOf(ada.client.from('blocks').update({ in_trash: true }).not('id', 'eq', 'diary')),
    'too_many_rows',
  ],
  [
    'a value of megabytes for hundreds of rows',
    () =>
      rowsOf(
        ada.client
          .from('blocks')
          .update({ content: 'x'.repeat(2_000_000) })
          .like('id', 'note 1%'),
      ),
    'too_many_rows',
  ],
  [
    'a deletion that should send hundreds of rows back',
    () => rowsOf(ada.client.from('blocks').delete().like('id', 'note%').select()),
    'too_many_rows',
  ],
  [
    'a deletion that changes hundreds of rows of another table',
    () => rowsOf(ada.client.from('teamspaces').delete().eq('id', 'family')),
    'too_many_rows',
  ],
  [
    'a procedure that writes hundreds of rows',
    () =>
      rowsOf(ada.client.rpc('sync_block_content', { p_source_block_id: 'diary', p_content: null, p_properties: {} })),
    'too_many_rows',
  ],
  [
    'a body of more than a million values',
    () => call(ada.accessToken, ['PUT', '/api/v1/pages/diary', { title: 'Zeros', zeros: Array(1_000_001).fill(0) }]),
    413,
  ],
  [
    'a page of more than 10,000 properties',
    () => {
      const properties = Object.fromEntries(Array.from({ length: 10_001 }, (_, at) => [`p${at}`, 0]));
      return call(ada.accessToken, ['PUT', '/api/v1/pages/diary', { properties }]);
    },
    413,
  ],
  [
    'a row of more than 200,000 values',
    () => changeEvesPage({ properties: { zeros: Array(200_001).fill(0) } }),
    'too_large',
  ],
  [
    'reading more than a hundred megabytes at once',
    () =>
      server.context.database
        .asUser({ userId: eve.id, email: null }, (sql) =>
          sql.query("select repeat('x', 5000) from generate_series(1, 27000)"),
        )
        .catch((error) => refusalFor(error)?.status),
    413,
  ],
  [
    'an automation of megabytes',
    () => call(ada.accessToken, ['POST', '/api/database-automations/diary', { name: 'x'.repeat(2 ** 21) }]),
    413,
  ],
  [
    'a query of more than 20,000 values',
    () => call(ada.accessToken, ['POST', '/api/v1/database-query', { filters: Array(20_001).fill(0) }]),
    413,
  ],
  [
    'a picture elsewhere, whose host would learn who looks at the profile',
    () => rowsOf(eve.client.from('profiles').update({ avatar_url: 'https://example.com/eve.png' }).eq('id', eve.id)),
    'P0001',
  ],
  [
    'a name that everybody would download',
    () =>
      rowsOf(
        eve.client
          .from('profiles')
          .update({ full_name: 'x'.repeat(20_001) })
          .eq('id', eve.id),
      ),
    'P0001',
  ],
  ...(
    [
      ['blocks', { type: 'page', properties: { title: LONG } }],
      ['blocks', { type: 'database', icon: LONG }],
      ['user_settings', { settings: { draft: LONG } }],
      ['user_api_keys', { provider: 'long', api_key: LONG }],
      ['mindras', { instructions: LONG }],
      ['comments', { block_id: 'plot', page_id: 'plot', content: LONG }],
      ['mentions', { source_block_id: 'plot', source_page_id: 'plot', mention_type: 'page', display_text: LONG }],
      ['imports', { file_name: LONG }],
      ['teamspaces', { name: LONG }],
      ['app_business_metrics', { event_type: 'visit', metadata: { text: LONG } }],
      ['reminders', { due_at: 'now', remind_at: 'now', title: LONG }],
    ] as const
  ).map(
    ([table, row]): Refusal => [
      `a megabyte in a record of ${table}, which lists read many of`,
      () => rowsOf(eve.client.from(table).insert(row)),
      'P0001',
    ],
  ),
  ...[{ property_config: { note: 'x'.repeat(2_800_000) } }, { property_name: 'x'.repeat(2_800_000) }].map(
    (long): Refusal => [
      `properties that hold megabytes in ${Object.keys(long)}`,
      () =>
        rowsOf(
          eve.client.from('database_schemas').insert(
            [1, 2, 3].map((place) => ({
              database_id: 'plans',
              property_id: `long ${place}`,
              property_name: 'Long',
              ...long,
            })),
          ),
        ),
      'P0001',
    ],
  ),
  [
    'a new name beside a formula that takes seconds',
    async () => {
      const texts = Array(100).fill(`length(replace(upper("${'aß'.repeat(30_000)}"), "A", "b"))`);
      const config = { expression: texts.join('+') };
      await eve.send('POST', '/database-schema', { ...PROPERTY, property_type: 'formula', property_config: config });
      await eve.send('POST', '/database-schema', { ...PROPERTY, property_id: 'old' });
      return statusOf(eve.api('/database-schema/plans/old', { method: 'PUT', body: { property_name: 'New' } }));
    },
    422,
  ],
  ['a method that no request can have', () => raw('TRACE', '/', ''), expect.stringContaining('405')],
  ["a visitor's filter of 14,000 brackets", () => readAsVisitor(`properties=cs.${'['.repeat(14_000)}`), 'too_deep'],
  ['groups nested 2,000 deep', () => readAsVisitor(`or=(${nested('or(', 2000, ')', 'id.eq.1')})`), 'PGRST100'],
  ['hundreds of patterns', () => readAsVisitor(`or=(${Array(200).fill('content.ilike.*a*')})`), 'PGRST100'],
  ['a filter for thousands of JSON values', () => readAsVisitor(`properties=cs.[${Array(3000).fill(1)}]`), 'PGRST100'],
  ['linked tables seven deep', () => readAsVisitor(`select=${nested('parent_id(', 7, ')', 'id')}`), 'PGRST100'],
  ['a thousand linked tables', () => readAsVisitor(`select=${Array(1000).fill('parent_id(id)')}`), 'PGRST100'],
  ['no token', () => statusOf(fetch(`${server.address}/api/v1/pages`)), 401],
  ["a token with another's id in it", () => statusOf(read(forge(eve.accessToken, { sub: ada.id }))), 401],
  [
    'a token that says it needs no signature',
    () => statusOf(read(forge(eve.accessToken, { sub: ada.id }, { alg: 'none', typ: 'JWT' }))),
    401,
  ],
  [
    'a token that has ended',
    async () => {
      clock = 3_601_000;
      const seen = [await statusOf(read(ada.accessToken)), await rowsOf(ada.client.from('blocks').select())];
      clock = 0;
      return seen;
    },
    [401, 'PGRST301'],
  ],
  [
    'a signed file address in place of a token',
    async () => statusOf(read(await server.context.tokens.sign({ purpose: 'file', sub: ada.id }, 60))),
    401,
  ],
  [
    'filter text that tries to become SQL',
    () => rowsOf(eve.client.from('blocks').select('id').eq('id', "x' or '1'='1").or('id.eq.x);delete from blocks--')),
    'PGRST100',
  ],
  [
    'a column name that tries to become SQL',
    () => rowsOf(eve.client.from('blocks').select('id').eq('id"=\'diary\' or "id', 'x')),
    'PGRST100',
  ],
  [
    'a type name that tries to become SQL',
    async () => {
      const headers = { Authorization: `Bearer ${eve.accessToken}` };
      const reply = await fetch(`${server.address}/rest/v1/blocks?select=id::text%20from%20pg_user`, { headers });
      return (await reply.json()).code;
    },
    '42704',
  ],
  [
    "an upload to another's folder",
    async () => (await media(eve).upload(`${ada.id}/photo.png`, 'paint', { upsert: true })).error?.message,
    expect.stringContaining('row-level security'),
  ],
  ["another's file", async () => (await media(eve).download(`${ada.id}/photo.png`)).data, null],
  [
    "a signed address for another's file",
    async () => (await media(eve).createSignedUrl(`${ada.id}/photo.png`, 60)).error?.message,
    'The resource was not found',
  ],
  ["removing another's file", async () => (await media(eve).remove([`${ada.id}/photo.png`])).data, []],
  [
    'an upload path that climbs out of the own folder',
    () => raw('POST', `/storage/v1/object/talvo-mindra-media/${eve.id}/..%2f${ada.id}/photo.png`, eve.accessToken, 'x'),
    expect.stringMatching(/^HTTP\/1.1 400[\s\S]*Invalid key/),
  ],
  [
    "another's password, by an open session of one's own",
    () =>
      statusOf(
        fetch(`${server.address}/auth/v1/user`, {
          method: 'PUT',
          headers: { Authorization: `Bearer ${forge(eve.accessToken, { sub: ada.id })}` },
          body: JSON.stringify({ password: 'a stolen account' }),
        }),
      ),
    403,
  ],
])(
  '%s is refused and changes nothing',
  async (_, attempt, refusal) => {
    const before = await belongings();
    expect(await attempt()).toEqual(refusal);
    expect(await belongings()).toEqual(before);
  },
  60_000,
);

test('every open table has access rules', async () => {
  const bare = await server.context.database.asService((sql) =>
    sql.query(
      `select c.oid::regclass::text as name from pg_class c join pg_namespace n on n.oid = c.relnamespace
       where n.nspname in ('talvo_mindra', 'shared', 'storage') and c.relkind in ('r', 'p') and not c.relrowsecurity
         and has_table_privilege('authenticated', c.oid, 'select, insert, update, delete')`,
    ),
  );
  expect(bare).toEqual([{ name: 'storage.buckets' }]);
});
