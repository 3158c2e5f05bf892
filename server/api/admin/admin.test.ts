import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  ADMIN_OPERATIONS,
  isAdminReport,
  isGrowthReport,
  isHealthReport,
  SYSTEM_HEALTH,
} from '../../../src/shared/adminReports';
import type { ApiKeyRecord } from '../../../src/shared/apiKeys';
import { PRESETS_KEY } from '../../../src/shared/promptOverrides';
import { isOperator } from '../../operators';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { authenticate } from '../authenticate';

let server: TestServer;
let owner: TestUser;
let bob: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  owner = await server.signUp('owner@example.com');
  bob = await server.signUp('bob@example.com');
}, 60_000);
afterAll(() => server.close());

type Keys = { key: string; apiKeys: [ApiKeyRecord] };
const query = (text: string, params?: unknown[]) => server.context.database.asService((sql) => sql.query(text, params));

async function operate(user: TestUser, body: Record<string, unknown>, name = ADMIN_OPERATIONS) {
  const { data, error } = await user.client.functions.invoke(name, { body });
  return error ? error.context.status : data;
}

test('an API key acts as its owner, without the rights of an operator, until it is revoked', async () => {
  const { key, apiKeys } = await owner.send<Keys>('POST', '/v1/api-keys', { name: '  Backup  ' });
  const path = `/v1/api-keys/${apiKeys[0].id}`;
  expect(apiKeys).toMatchObject([{ name: 'Backup', status: 'active', lastFour: key.slice(-4), lastUsedAt: null }]);
  expect(JSON.stringify(await query('select * from talvo_mindra.api_keys'))).not.toContain(key.slice(8, -4));

  const headers = { Authorization: `Bearer ${key}` };
  const page = await (await bob.api('/v1/pages', { method: 'POST', headers, body: { title: 'By script' } })).json();
  expect((await owner.api(`/v1/pages/${page.id}`)).status).toBe(200);
  expect((await bob.api(`/v1/pages/${page.id}`)).status).toBe(404);
  const caller = await authenticate(server.context, key);
  expect(caller && (await isOperator(server.context.database, caller))).toBe(false);
  const diagnostics = await owner.api('/v1/ai/logs', { headers });
  expect(await diagnostics.json()).toMatchObject({ error: 'An API key cannot do this. Sign in instead.' });

  expect((await owner.api(path, { method: 'PATCH', body: { name: ' ' } })).status).toBe(400);
  const renamed = await owner.send<Keys>('PATCH', path, { name: 'Nightly' });
  expect(renamed.apiKeys).toMatchObject([{ name: 'Nightly', lastUsedAt: expect.any(String) }]);

  const stream = await owner.api(`/platform/realtime?channel=workspace:${owner.id}`, { headers });
  expect((await owner.send<Keys>('DELETE', path)).apiKeys).toMatchObject([{ status: 'revoked' }]);
  const refused = await owner.api('/v1/pages', { headers });
  expect([refused.status, (await refused.json()).error]).toEqual([401, 'This API key is unknown or was revoked.']);
  await owner.send('POST', '/v1/pages', { title: 'Written afterwards' });
  expect(await stream.text()).not.toContain('Written afterwards');
});

test('many people have no username, and a username belongs to one', async () => {
  const name = async (user: TestUser, username: string) =>
    (await user.client.from('profiles').upsert({ id: user.id, username })).error?.code;
  const outcomes = [await name(owner, ''), await name(bob, ''), await name(owner, 'ada'), await name(bob, 'ada')];
  expect(outcomes).toEqual([undefined, undefined, undefined, '23505']);
});

test("a role counts from the moment it is given or taken; the owner's and one's own cannot be changed", async () => {
  const setRole = (by: TestUser, targetUserId: string, newRole: string) =>
    operate(by, { action: 'update-role', targetUserId, newRole });
  await setRole(owner, bob.id, 'admin');
  expect((await operate(bob, { action: 'list-users' })).users).toMatchObject([
    { email: bob.email, role: 'admin', membership_role: 'admin' },
    { email: owner.email, role: 'admin', membership_role: 'owner' },
  ]);
  const report = await operate(bob, { action: 'report-admin' });
  expect(isAdminReport(report) && report.totals).toMatchObject({ profiles: 2, activeMemberships: 2, operators: 2 });

  expect(await setRole(bob, owner.id, 'user')).toBe(403);
  expect(await setRole(bob, bob.id, 'user')).toBe(403);
  expect(await setRole(owner, bob.id, 'owner')).toBe(400);
  expect(await setRole(owner, 'nobody', 'admin')).toBe(404);
  await setRole(owner, bob.id, 'user');
  expect(await operate(bob, { action: 'list-users' })).toBe(403);
});

test('the health report counts what is stored and keeps the last twenty measurements', async () => {
  for (let read = 0; read < 21; read++) await operate(owner, {}, SYSTEM_HEALTH);
  const report = await operate(owner, {}, SYSTEM_HEALTH);
  const [{ blocks } = {}] = await query('select count(*)::int as blocks from talvo_mindra.blocks');
  expect(isHealthReport(report)).toBe(true);
  expect(report.app.vitals).toEqual({ users: 2, blocks, sessions: 2 });
  expect(report.app.latency.history).toHaveLength(20);
  expect(report.app.latency.history.at(-1).metric_value).toBe(report.app.latency.current);
  expect(report.infra).toMatchObject({ configured: false, status: 'unconfigured', cpu: null });
});

test('the growth report reads the events of its range, and says when there are too many', async () => {
  const growth = async (range: string) => {
    const report = await operate(owner, { action: 'report-growth', range });
    return isGrowthReport(report) ? report : null;
  };
  const add = (count: number, daysAgo: number) =>
    query(
      `insert into talvo_mindra.app_business_metrics (event_type, user_id, created_at, metadata)
       select 'landing_page_view', $1, now() - $2::int * interval '1 day', '{"city": "Oslo", "longitude": 10.7, "latitude": 59.9}'
       from generate_series(1, $3::int)`,
      [bob.id, daysAgo, count],
    );
  expect(await growth('7d')).toMatchObject({ eventCount: 0, totals: { traffic: null, activation: null } });
  await add(2, 1);
  await add(10_000, 20);
  expect(await growth('7d')).toMatchObject({
    eventCount: 2,
    truncated: false,
    totals: { traffic: 2, signups: null, revenue: null },
    mapPoints: [{ name: 'Oslo', coordinates: [10.7, 59.9] }],
  });
  expect(await growth('30d')).toMatchObject({ eventCount: 10_000, truncated: true });
});

test('prompts are stored whole, composed with what a preview adds, and published as snapshots', async () => {
  const published = async () => (await fetch(`${server.address}/api/prompts/presets`)).json();
  expect(await owner.send('GET', '/admin/prompts/overrides')).toMatchObject({ overrides: {} });
  expect(await published()).toMatchObject({ version: 0 });

  const preset = { key: 'short', label: 'Short', instruction: 'Cut it.', default: true, constraints: { maxWords: 50 } };
  const overrides = { base: 'Be kind.', 'outlook.rewriteDraft': 'Rewrite.', [PRESETS_KEY]: [preset], other: [1, {}] };
  expect(await owner.send('PUT', '/admin/prompts/overrides', { overrides })).toMatchObject({ overrides });
  expect((await owner.api('/admin/prompts/overrides', { method: 'PUT', body: {} })).status).toBe(400);
  expect(await owner.send('POST', '/admin/prompts/publish')).toMatchObject({ version: 1 });

  const params = { customInstruction: 'In French.', constraints: { noSignoff: true } };
  const request = { routeName: 'outlook.rewriteDraft', params, overrides: { base: 'Be brief.' } };
  expect(await owner.send('POST', '/admin/prompts/compose', request)).toEqual({
    composed: {
      name: 'outlook.rewriteDraft',
      version: 1,
      systemPrompt: 'Be brief.\n\nRewrite.\n\nCut it.\n\nIn French.\n\nConstraints: {"maxWords":50,"noSignoff":true}',
    },
  });
  expect((await owner.api('/admin/prompts/compose', { method: 'POST', body: { routeName: 'x' } })).status).toBe(400);

  // Another operator may be editing the other entries.
  const changes = { changed: { base: 'Be clear.' }, removed: ['other'] };
  const { other: _, ...rest } = overrides;
  expect((await owner.send<{ overrides: object }>('PUT', '/admin/prompts/overrides', changes)).overrides).toEqual({
    ...rest,
    base: 'Be clear.',
  });

  await owner.send('PUT', '/admin/prompts/overrides', { overrides: {} });
  expect(await published()).toMatchObject({ version: 1, presets: [preset] });
});
