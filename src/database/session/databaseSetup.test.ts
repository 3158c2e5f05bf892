/*
 * Runs the setup of databases against a test server and checks both its outcome and the requests
 * it took. `open` calls `initializeDatabase` with a block built here, so a test decides what the
 * page claims, while `create` decides what the server holds. What `databaseSetup` remembers
 * outlasts a test, so each test takes an id of its own. The recorded requests are emptied before
 * each test, and again inside one where its preparations would count.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../../data/testing/signedIn';
import { generateUuid } from '../../shared/ids';

let signedIn: SignedIn;
let setup: typeof import('./databaseSetup');
let data: typeof import('../../data/databases/DatabaseService');
let views: typeof import('../../data/databases/DatabaseViewService');
let pages: typeof import('../../data/pages/PageService');
const notify = vi.fn();

// The modules load only after the sign-in, so they start with the test session in place. The
// `typeof import` types above load nothing.
beforeAll(async () => {
  signedIn = await signInToTestServer();
  setup = await import('./databaseSetup');
  data = await import('../../data/databases/DatabaseService');
  views = await import('../../data/databases/DatabaseViewService');
  pages = await import('../../data/pages/PageService');
}, 60_000);
// A failed sign-in leaves `signedIn` undefined, and closing must not fail on top of that.
afterAll(() => signedIn?.server.close());
beforeEach(() => {
  signedIn.requests.length = 0;
});

const block = (id: string, properties = {}) => ({ id, type: 'database', properties });
const writes = () => signedIn.requests.filter(({ method }) => method !== 'GET');
const create = async (properties = {}) =>
  (await pages.PageService.createPage({ title: 'Tasks', type: 'database', properties })).id;
const open = (id: string, options: { isReferenced?: boolean; isRetry?: boolean; properties?: object } = {}) =>
  setup.initializeDatabase(id, {
    block: block(id, options.properties),
    isReferenced: options.isReferenced ?? false,
    isRetry: options.isRetry,
    notify,
  });

it('gives a new database its first properties once, for all who show it', async () => {
  const id = await create({ _needsSetup: true, description: 'Plans' });
  const heard: boolean[] = [];
  const stop = setup.subscribeToSetup(id, () => heard.push(setup.setupState(id).isLoading));
  const [one, other] = await Promise.all([open(id), open(id)]);
  // The first call sets `running` before it returns, so the second gets the same promise and the
  // very same record.
  expect(one).toBe(other);
  // One announcement at the start and one at the end; a second attempt would have added another
  // pair.
  expect(heard).toEqual([true, false]);
  const schema = await data.DatabaseService.getDatabaseSchema(id);
  expect(schema.map(({ property_name }) => property_name).slice(0, 3)).toEqual(['Name', 'Status', 'Created time']);
  const [view, ...others] = await views.DatabaseViewService.getDatabaseViews(id);
  expect([view?.visible_properties, others]).toEqual([['title', 'status'], []]);
  const { properties } = await pages.PageService.getPage(id);
  expect(properties).toMatchObject({ _needsSetup: false, description: 'Plans', database: { id } });

  signedIn.requests.length = 0;
  // The setup is ready by now, so the answer comes from memory.
  await open(id);
  expect(signedIn.requests).toEqual([]);
  stop();
});

it('creates the block of a database that only the page knows yet', async () => {
  const id = generateUuid();
  // A block marked as new is set up without looking for a stored one first.
  await open(id, { properties: { title: 'Trips', _needsSetup: true } });
  expect((await pages.PageService.getPage(id)).title).toBe('Trips');
});

it('accepts a finished database without writing anything', async () => {
  const id = await create({ _needsSetup: false });
  signedIn.requests.length = 0;
  expect(await open(id)).toMatchObject({ id });
  expect(writes()).toEqual([]);
});

// In the first case the block claims to be new, but a reference outweighs that.
it.each([
  { isReferenced: true, properties: { _needsSetup: true }, error: /^Linked database .* not found$/ },
  { isReferenced: false, properties: {}, error: /^Database not found$/ },
])('creates nothing for a missing database: $error', async ({ error, ...options }) => {
  const id = generateUuid();
  expect(await open(id, options)).toBeNull();
  expect(setup.setupState(id)).toMatchObject({ database: null, isLoading: false, error: expect.stringMatching(error) });
  expect(writes()).toEqual([]);
});

it('asks again at once only when somebody wants another try', async () => {
  const id = generateUuid();
  // This attempt fails and starts the cooldown of five seconds, within which the next call gets
  // the held state.
  await open(id);
  signedIn.requests.length = 0;
  await open(id);
  expect(signedIn.requests).toEqual([]);
  await open(id, { isRetry: true });
  expect(signedIn.requests).not.toEqual([]);
});
