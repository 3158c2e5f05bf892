/*
 * Drives `writeRows` against a test server and checks the rows that end up in its database.
 * Signing in comes first, then the modules are loaded, and each test gets an empty page of its
 * own. The helpers `write` and `remove` send one side of a change to whichever page `pageId` holds
 * at the time of the call. Rows get random ids, so tests do not meet each other's blocks.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { JsonRecord } from '../../shared/records';
import { type SignedIn, signInToTestServer, storedBlock } from '../testing/signedIn';

let workspace: SignedIn;
let services: Awaited<ReturnType<typeof load>>;
let pageId: string;

/**
 * Called after the sign-in, so that this file does not itself load the two modules before there is
 * a server.
 */
async function load() {
  const [{ writeRows }, { PageService }] = await Promise.all([import('./writeRows'), import('../pages/PageService')]);
  return {
    write: (...upsert: Row[]) => writeRows({ upsert, remove: [] }, pageId),
    remove: (...remove: string[]) => writeRows({ upsert: [], remove }, pageId),
    writeRows,
    PageService,
  };
}

beforeAll(async () => {
  workspace = await signInToTestServer();
  services = await load();
}, 60_000);
// When the sign-in fails there is no workspace, and closing it must not add a second error.
afterAll(() => workspace?.server.close());
beforeEach(async () => {
  pageId = (await services.PageService.createPage({ content: '[]' })).id;
});

const properties = (text: string) => ({ children: [{ text }] });

type Row = { id: string; type: string; properties: JsonRecord };

const newRow = (text = ''): Row => ({ id: crypto.randomUUID(), type: 'paragraph', properties: properties(text) });

describe('rows that the server does not take along with the text', () => {
  it('come to their latest text, and are made again when another window has deleted them', async () => {
    const row = newRow('old');
    // The first text finds no stored row and creates it; the second finds one that differs and
    // replaces it.
    for (const text of ['old', 'new']) await services.write({ ...row, properties: properties(text) });
    expect(await storedBlock(workspace, row.id)).toMatchObject({ parent_id: pageId, properties: properties('new') });
    await services.remove(row.id);
    // `row` still holds "old", so the row made anew shows what this call sent and not the "new"
    // that was deleted.
    await services.write({ ...row, type: 'quote' });
    expect(await storedBlock(workspace, row.id)).toMatchObject({ type: 'quote', properties: properties('old') });
  });

  it('are left alone when nothing differs', async () => {
    const row = newRow('same');
    await services.write(row);
    const before = await storedBlock(workspace, row.id);
    await services.write(row);
    expect(await storedBlock(workspace, row.id)).toEqual(before);
  });

  it('are written and removed in one go, databases never', async () => {
    const [added, gone, database] = [newRow('added'), newRow('gone'), { ...newRow('own'), type: 'database' }];
    await services.write(gone, database);
    // The empty properties would wipe the text "own" if the stored database were written like
    // other rows. It was created above only because no row had its id yet.
    const upsert = [added, { ...database, properties: {} }];
    await services.writeRows({ upsert, remove: [gone.id] }, pageId);
    await services.remove(database.id);
    const stored = await workspace.server.context.database.asService((sql) =>
      sql.query('select id, properties from talvo_mindra.blocks where parent_id = $1 order by type desc', [pageId]),
    );
    // Descending types put "paragraph" before "database", which gives this order. The row `gone`
    // must not appear.
    expect(stored).toEqual([added, database].map(({ id, properties }) => ({ id, properties })));
  });

  it('keep a stored icon that an edit does not mention', async () => {
    const row = newRow();
    await services.write({ ...row, properties: { icon: 'A' } });
    await services.write({ ...row, properties: properties('b') });
    expect(await storedBlock(workspace, row.id)).toMatchObject({ properties: { icon: 'A', ...properties('b') } });
  });

  it('keep text with characters that the database refuses', async () => {
    // The NUL character is dropped and the lone half of a surrogate pair becomes U+FFFD, so four
    // characters are stored as three.
    const row = newRow('a\0b\ud83d');
    await services.write(row);
    expect((await storedBlock(workspace, row.id))?.properties).toEqual(properties('ab\ufffd'));
  });

  it('go with all below them', async () => {
    const [parent, child] = [newRow(), newRow()];
    await services.write(parent);
    // The parent's id is passed as the page id, which is what puts the child below it.
    await services.writeRows({ upsert: [child], remove: [] }, parent.id);
    await services.remove(parent.id);
    // Nothing is stored by now, so the id passes the filter by type, and the deletion finds no
    // rows and ends without an error.
    await services.remove(parent.id);
    expect(await storedBlock(workspace, child.id)).toBeNull();
    expect((await services.PageService.getPage(pageId)).children).toEqual([]);
  });

  it('cost the same on a short page and on a long one', async () => {
    const costs = [];
    for (const length of [10, 2000]) {
      pageId = (await services.PageService.createPage({ content: '[]' })).id;
      await services.write(...Array.from({ length }, () => newRow('Some words of a paragraph.')));
      // Ids have a fixed length and "x" and "y" are one character each, so the byte counts can be
      // compared exactly.
      const row = newRow('x');
      const cost = async (work: Promise<void>) => {
        workspace.requests.length = 0;
        await work;
        const { requests } = workspace;
        const bytes = requests.reduce((sum, { sent, received }) => sum + sent + received, 0);
        return { requests: requests.length, bytes };
      };
      // The three run one after another on the same row, in this order: the update and the
      // deletion need the row that the first one creates.
      costs.push({
        create: await cost(services.write(row)),
        update: await cost(services.write({ ...row, properties: properties('y') })),
        delete: await cost(services.remove(row.id)),
      });
    }
    // Filling the page has already marked it as a parent, so creating one more row sends no
    // request for the mark. After the deletion one remaining child at most is read, however many
    // there are.
    expect(costs[1]).toEqual(costs[0]);
  });
});
