/*
 * Checks linking, unlinking and listing of related rows over requests to a test server. The first
 * hook signs in and then loads the services. Before each test, two new databases, a relation
 * property from Tasks to Projects and one task are made. Tests add project rows with `addRows`,
 * link some, and read the lists back through `readAll`, which follows cursors to the end. They
 * share the variables below and the request log in `signedIn.requests`, which a test empties
 * before it counts.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../testing/signedIn';
import type { RelatedPage, RelatedPageList, RelationListOptions } from './relationLists';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;
let tasks: string;
let projects: string;
let task: string;
let propertyId: string;

/**
 * Imports inside the function run when `beforeAll` calls it, after the sign-in. Static imports
 * would evaluate these modules before the test server is there.
 */
async function loadServices() {
  const { logger } = await import('../../shared/logger');
  const { DatabaseService } = await import('../databases/DatabaseService');
  const { PageService } = await import('../pages/PageService');
  const { followLinks, RelationEngine } = await import('./RelationEngine');
  const { BacklinkService } = await import('../comments/BacklinkService');
  return { followLinks, BacklinkService, logger, DatabaseService, PageService, RelationEngine };
}

beforeAll(async () => {
  signedIn = await signInToTestServer();
  services = await loadServices();
}, 60_000);
// The optional chaining matters when the sign-in failed: `signedIn` is then still undefined and
// the hook must not add a second error.
afterAll(() => signedIn?.server.close());

/**
 * Inserts all titles with one request. The returned ids come from the local records, so they keep
 * the order of `titles`, and `rows[7]` is the row with the eighth title.
 */
async function addRows(databaseId: string, titles: string[]): Promise<string[]> {
  const { DatabaseService } = services;
  const rows = titles.map((title) =>
    DatabaseService.buildNewRowData(databaseId, {
      rowId: crypto.randomUUID(),
      userId: signedIn.user.id,
      initialProps: { title: [{ type: 'text', text: { content: title }, plain_text: title }] },
    }),
  );
  const { error } = await signedIn.user.client.from('blocks').insert(rows);
  if (error) throw error;
  return rows.map(({ id }) => id);
}

// New databases for every test keep links and rows of one test out of the next. Projects has to
// exist before the property, since the relation's config needs its id.
beforeEach(async () => {
  const create = async (title: string) => (await services.PageService.createPage({ title, type: 'database' })).id;
  [tasks, projects] = [await create('Tasks'), await create('Projects')];
  const property = await services.DatabaseService.createDatabaseProperty(tasks, {
    name: 'Projects',
    type: 'relation',
    config: { database_id: projects },
  });
  propertyId = property.property_id;
  [task = ''] = await addRows(tasks, ['Task']);
});

/** Everything that a person sees who reads on to the end. */
async function readAll(
  kind: 'getRelatedPages' | 'getAvailablePages',
  options: RelationListOptions = {},
): Promise<RelatedPage[][]> {
  const pages: RelatedPage[][] = [];
  // The loop has no condition of its own. It ends when a page reports `hasMore` as false, or when
  // the guard at the bottom fails.
  for (let cursor: string | null = null; ; ) {
    // `options` comes last, so a test can replace the limit of 20, as the one that reads two names
    // at a time does.
    const page: RelatedPageList = await services.RelationEngine[kind](task, propertyId, {
      limit: 20,
      cursor,
      ...options,
    });
    pages.push(page.results);
    cursor = page.nextCursor;
    if (!page.hasMore) return pages;
    // Ends a reading whose cursor never gets anywhere: when the twentieth page still promises
    // more, the test fails instead of looping on.
    expect(pages.length).toBeLessThan(20);
  }
}
const titles = (pages: RelatedPage[][]) => pages.flat().map((row) => row.title);
const range = (count: number) => Array.from({ length: count }, (_, index) => index);

describe('linked rows', () => {
  it('are listed over two pages; one less after one was removed', async () => {
    const { BacklinkService, RelationEngine } = services;
    const rows = await addRows(
      projects,
      range(25).map((index) => `Project ${index}`),
    );
    expect(await RelationEngine.linkPages(task, rows, propertyId)).toMatchObject({ success: 25 });
    const pages = await readAll('getRelatedPages');
    expect(pages.map((page) => page.length)).toEqual([20, 5]);
    // The lengths add up to 25 and the set holds 25 different ids, so no row is missing and none
    // comes twice.
    expect(new Set(pages.flat().map((row) => row.id))).toEqual(new Set(rows));
    const first = await RelationEngine.getRelatedPages(task, propertyId, { limit: 20, includeCount: true });
    // In the default order the cursor is the time when the link of the page's last row, at index
    // 19, was made. It isn't the creation time of the row itself.
    expect(first.nextCursor).toBe(first.results[19]?.relationCreatedTime);
    // The count covers all 25 links, although this page holds 20.
    expect(first.totalCount).toBe(25);
    // Read before unlinking on purpose. If the unlinking did not also invalidate the target's
    // backlinks, the last check could get this kept answer instead of an empty list.
    expect(await BacklinkService.getBacklinks(rows[7] ?? '')).toMatchObject([{ source_page_id: task }]);
    // Two single ids resolve to undefined, while the list given to `linkPages` above returned the
    // server's reply.
    expect(await RelationEngine.unlinkPages(task, rows[7] ?? '', propertyId)).toBeUndefined();
    // Uses the same options as the first reading and thus the same cache keys. Getting 24 shows
    // that the unlinking dropped the kept pages.
    expect((await readAll('getRelatedPages')).flat()).toHaveLength(24);
    expect(await BacklinkService.getBacklinks(rows[7] ?? '')).toEqual([]);
  });

  it.each(['created_time', 'last_edited_time', 'title'] as const)(
    'appear once each in the order of their %s, also where many are equal',
    async (sortBy) => {
      // The 45 equal titles span more than two pages of 20, so page borders fall between rows that
      // the title alone cannot order. With Alpha and Zeta there are 47 rows, read as 20, 20 and 7.
      const rows = await addRows(projects, [...range(45).map(() => 'Untitled'), 'Alpha', 'Zeta']);
      await services.RelationEngine.linkPages(task, rows, propertyId);
      for (const sortOrder of ['asc', 'desc'] as const) {
        const pages = await readAll('getRelatedPages', { sortBy, sortOrder });
        expect(pages.map((page) => page.length)).toEqual([20, 20, 7]);
        // Page lengths alone would also fit if one row came twice and another was skipped. The 47
        // different ids rule that out.
        expect(new Set(pages.flat().map((row) => row.id)).size).toBe(47);
        // A second reading goes the same way.
        expect(await readAll('getRelatedPages', { sortBy, sortOrder })).toEqual(pages);
        if (sortBy === 'title') expect(titles(pages).at(0)).toBe(sortOrder === 'asc' ? 'Alpha' : 'Zeta');
      }
    },
  );

  it('never include a template, which is not offered for linking either', async () => {
    const [house = '', garden] = await addRows(projects, ['House', 'Garden']);
    const template = await signedIn.user.send<{ id: string }>('POST', `/v1/templates/${house}/create-template`);
    const offered = (await readAll('getAvailablePages')).flat();
    expect(new Set(offered.map(({ id }) => id))).toEqual(new Set([house, garden]));
    // The other side of a two-way relation is linked to the template like this.
    await services.RelationEngine.linkPages(task, [template.id, house], propertyId);
    // The link to the template is accepted, as `linkPages` would throw otherwise. It is the
    // reading that leaves the template out.
    expect(titles(await readAll('getRelatedPages'))).toEqual(['House']);
  });

  it('follow what another window links', async () => {
    const { followLinks, RelationEngine } = services;
    const [house = ''] = await addRows(projects, ['House']);
    // Keeps an empty list under the default options. The last check asks with the same options and
    // would get this list again if the news from the server had not cleared it.
    expect((await RelationEngine.getRelatedPages(task, propertyId)).results).toEqual([]);
    const pairs = [{ from_page_id: task, to_page_id: house }];
    const seen = vi.fn();
    const stop = followLinks(seen, () => {});
    // Repeated because the subscription may not be listening yet when the first change is sent.
    // Removing before adding makes each round a real change, even when the link is already there.
    await vi.waitFor(async () => {
      // These requests go to the server directly and not through `linkPages`, so this window
      // learns of them through the subscription alone.
      for (const action of ['remove', 'add'])
        await signedIn.user.send('POST', '/database-schema/relations/links', {
          property_id: propertyId,
          action,
          pairs,
        });
      expect(seen).toHaveBeenLastCalledWith([task, house]);
    }, 10_000);
    stop();
    expect((await RelationEngine.getRelatedPages(task, propertyId)).results).toMatchObject([{ id: house }]);
  });

  it('ask for little when a table opens', async () => {
    const rows = await addRows(tasks, range(50).map(String));
    signedIn.requests.length = 0;
    await Promise.all(rows.map((row) => services.RelationEngine.getRelatedPages(row, propertyId, { limit: 20 })));
    // One list request for each of the 50 rows, plus two that they share: the batched lookup of
    // their database and the reading of the relation.
    expect(signedIn.requests.length).toBeLessThanOrEqual(50 + 2);
    await Promise.all(rows.map((row) => services.RelationEngine.getRelatedPages(row, propertyId, { limit: 20 })));
    // The log was not emptied in between, so the same bound now covers both rounds. Lists without
    // any rows are kept as well.
    expect(signedIn.requests.length).toBeLessThanOrEqual(50 + 2);
  });
});

it('offers every row that is not linked yet, once', async () => {
  const rows = await addRows(
    projects,
    range(150).map((index) => `Project ${index}`),
  );
  await services.RelationEngine.linkPages(task, rows.slice(0, 120), propertyId);
  const pages = await readAll('getAvailablePages', { sortBy: 'title', sortOrder: 'asc' });
  expect(new Set(pages.flat().map((row) => row.id))).toEqual(new Set(rows.slice(120)));
  // With 120 of 150 rows linked, 30 are left. The count has to say so even though the page is
  // limited to one row.
  const counted = await services.RelationEngine.getAvailablePages(task, propertyId, { includeCount: true, limit: 1 });
  expect(counted.totalCount).toBe(30);
});

it('offers no row of a database that lies in the trash, by itself or with the page that holds it', async () => {
  const { PageService } = services;
  const folder = (await PageService.createPage({ title: 'Folder' })).id;
  await PageService.updatePage(projects, { parent_id: folder });
  await addRows(projects, ['House']);
  // Reads past the kept lists, so that each answer shows the state at that moment.
  const offered = async () => titles(await readAll('getAvailablePages', { useCache: false }));
  // First the database itself goes to the trash, then the page around it. Restoring after each
  // round lets the next one start with House on offer.
  for (const id of [projects, folder]) {
    expect(await offered()).toEqual(['House']);
    await PageService.moveToTrash(id);
    expect(await offered()).toEqual([]);
    await PageService.restoreFromTrash(id);
  }
});

it('offers rows by their names, whatever letters these begin with', async () => {
  // Capitals and small letters are mixed because a plain comparison of character codes would put
  // Cherry and Date before apple. Blueberry is made through `createPage`, so rows from both ways
  // must sort together.
  await addRows(projects, ['banana', 'Cherry', 'apple', 'Date']);
  await services.PageService.createPage({ title: 'Blueberry', type: 'database_row', database_id: projects });
  const names = ['apple', 'banana', 'Blueberry', 'Cherry', 'Date'];
  // Two at a time gives pages of 2, 2 and 1, so the cursor has to follow the same order as the
  // sorting.
  expect(titles(await readAll('getAvailablePages', { sortBy: 'title', sortOrder: 'asc', limit: 2 }))).toEqual(names);
});

// Letter case does not count, while `%`, `*` and quotes stand for themselves: `100%` must not find
// "100 times", and `a*b` must not find "axb".
it.each([
  ['text', ['A text', 'Text']],
  ['100%', ['100% sure']],
  ['say "hi"', ['Say "hi"']],
  ['a*b', ['a*b']],
  ['nothing', []],
])('finds the rows whose title holds %s', async (search, expected) => {
  await addRows(projects, [
    'A text',
    'Text',
    '100% sure',
    '100 times',
    'Say "hi"',
    'a*b',
    'axb',
    ...range(30).map(String),
  ]);
  const found = await readAll('getAvailablePages', { search, sortBy: 'title', sortOrder: 'asc', useCache: false });
  expect(titles(found).sort()).toEqual(expected);
});

it('says what is wrong with a change of links, and sends no impossible one', async () => {
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const { RelationEngine } = services;
  const change = (from: number, to: number) =>
    RelationEngine.linkPages(range(from).map(String), range(to).map(String), propertyId);
  signedIn.requests.length = 0;
  // 41 times 25 makes 1025 pairs, above the limit of 1000, and 0 times 1 makes none. Both are
  // refused before a request is sent, which the empty log confirms.
  await expect(change(41, 25)).rejects.toThrow('Select between 1 and 1000 relation pairs per operation');
  await expect(change(0, 1)).rejects.toThrow('Select between 1 and 1000 relation pairs per operation');
  expect(signedIn.requests).toEqual([]);
  await expect(change(1, 1)).rejects.toThrow('This relation does not exist for every chosen row.');
  const connection = globalThis.fetch;
  // The request itself succeeds here, but the body reports a failed pair. That must reject too,
  // since a change counts only when every pair is confirmed.
  vi.stubGlobal('fetch', async () => Response.json({ success: 0, failed: 1, errors: [] }));
  await expect(change(1, 1)).rejects.toThrow('Unable to confirm every relation change.');
  // Puts the real connection back; the calls below need the server again.
  vi.stubGlobal('fetch', connection);

  // A property without a relation is no error: the lookup gives null and the list is empty.
  expect(await RelationEngine.getRelationByProperty(task, 'title')).toBeNull();
  expect(await RelationEngine.getRelatedPages(task, 'title')).toMatchObject({ results: [], hasMore: false });
  const stats = await signedIn.user.client.rpc('get_relation_stats', { p_database_id: tasks });
  expect(stats.data).toMatchObject([{ total_relations: 1, one_way_relations: 1 }]);
});
