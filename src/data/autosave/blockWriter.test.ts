/*
 * Runs block changes through the writer against a test server and compares the rows that end up
 * stored. Signing in and loading happen once, while each test gets a fresh page in `pageId`, which
 * the helpers read when they are called. Most tests pass no reply from a page update, so the
 * writer has to store everything itself.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type SignedIn, signInToTestServer, storedBlock } from '../testing/signedIn';
import type { BlockChange } from './blockWriter';

let workspace: SignedIn;
let services: Awaited<ReturnType<typeof load>>;
let pageId: string;

async function load() {
  const [{ finishBlockChanges }, { PageService }] = await Promise.all([
    import('./blockWriter'),
    import('../pages/PageService'),
  ]);
  return {
    // A null reply confirms nothing, so every change is written here. The page is a parameter
    // because the cost test writes to pages of its own.
    write: (written: BlockChange[], page: string) => finishBlockChanges({ written, removed: [] }, page, null),
    remove: (removed: string[]) => finishBlockChanges({ written: [], removed }, pageId, null),
    finishBlockChanges,
    PageService,
  };
}

beforeAll(async () => {
  workspace = await signInToTestServer();
  services = await load();
}, 60_000);
// `workspace` is still undefined when signing in failed; the `?.` keeps that first error from
// being followed by a second one.
afterAll(() => workspace?.server.close());
beforeEach(async () => {
  pageId = (await services.PageService.createPage({ content: '[]' })).id;
});

const properties = (text: string) => ({ children: [{ text }] });

/**
 * Call it inside a test: the parent is the `pageId` of that moment.
 */
function newBlock(text = '', blockId = crypto.randomUUID() as string): BlockChange {
  return {
    blockId,
    operation: 'create',
    payload: { type: 'paragraph', parentId: pageId, properties: properties(text) },
  };
}

describe('blockWriter', () => {
  // The second create lacks `mayExist`, so it is tried as new, conflicts, and only then goes
  // through the comparison with the stored row.
  it('brings a block that is stored already to its latest text', async () => {
    const block = newBlock('old');
    await services.write([block], pageId);
    await services.write([{ ...block, payload: { ...block.payload, properties: properties('new') } }], pageId);
    expect(await storedBlock(workspace, block.blockId)).toMatchObject({ properties: properties('new') });
  });

  // `mayExist` skips the plain create. The stored block is looked up, nothing differs, and no
  // replacement is sent.
  it('writes nothing when a deletion was taken back before it was saved', async () => {
    const block = newBlock('same');
    await services.write([block], pageId);
    const before = await storedBlock(workspace, block.blockId);
    await services.write([{ ...block, mayExist: true }], pageId);
    expect(await storedBlock(workspace, block.blockId)).toEqual(before);
  });

  // The block was never stored, which looks the same to the writer as one deleted elsewhere. The
  // payload names a type, so it can be created again, and the missing parent falls back to the
  // page.
  it('brings back a block that another window deleted while it was being edited', async () => {
    const { blockId } = newBlock();
    const payload = { type: 'quote', properties: properties('still here') };
    await services.write([{ blockId, operation: 'update', payload }], pageId);
    expect(await storedBlock(workspace, blockId)).toMatchObject({ parent_id: pageId, ...payload });
  });

  it('writes and removes row by row when the server did not take the blocks along with the page', async () => {
    const [added, gone] = [newBlock('added'), newBlock('gone')];
    await services.write([gone], pageId);
    // This reply lacks `block_changes_saved`, so both the new block and the removal are still to
    // be done.
    await services.finishBlockChanges({ written: [added], removed: [gone.blockId] }, pageId, { id: pageId });
    const stored = await workspace.server.context.database.asService((sql) =>
      sql.query('select id from talvo_mindra.blocks where parent_id = $1', [pageId]),
    );
    expect(stored).toEqual([{ id: added.blockId }]);
  });

  it('keeps a stored icon that an edit does not mention', async () => {
    const { blockId, payload } = newBlock('a');
    await services.write(
      [{ blockId, operation: 'create', payload: { ...payload, properties: { icon: 'A' } } }],
      pageId,
    );
    await services.write([{ blockId, operation: 'update', payload: { properties: properties('b') } }], pageId);
    expect(await storedBlock(workspace, blockId)).toMatchObject({
      properties: { icon: 'A', ...properties('b') },
    });
    // An explicit null counts as a mention and clears the icon. The other properties are replaced
    // as a whole, so the text "b" goes too.
    await services.write([{ blockId, operation: 'update', payload: { properties: { icon: null } } }], pageId);
    expect((await storedBlock(workspace, blockId))?.properties).toEqual({ icon: null });
  });

  it('saves text with characters that the database refuses', async () => {
    const block = newBlock('a\0b\ud83d');
    await services.write([block], pageId);
    expect((await storedBlock(workspace, block.blockId))?.properties).toEqual(properties('ab\ufffd'));
  });

  it('deletes a block with all below it, and does not mind when it is gone', async () => {
    const [parent, child] = [newBlock(), newBlock()];
    await services.write([parent], pageId);
    await services.write([{ ...child, payload: { ...child.payload, parentId: parent.blockId } }], pageId);
    await services.remove([parent.blockId]);
    // The repeat must not throw, since a removal may be sent again after a lost reply.
    await services.remove([parent.blockId]);
    expect(await storedBlock(workspace, child.blockId)).toBeNull();
    expect((await services.PageService.getPage(pageId)).children).toEqual([]);
  });

  it('costs the same on a short page and on a long one', async () => {
    const costs = [];
    for (const length of [10, 2000]) {
      const page = await services.PageService.createPage({ content: '[]' });
      const blocks = Array.from({ length }, () => newBlock('Some words of a paragraph.'));
      // `newBlock` put them under the shared page; they have to move to the one being measured.
      for (const { payload } of blocks) payload.parentId = page.id;
      await services.write(blocks, page.id);
      const block = newBlock('x');
      block.payload.parentId = page.id;

      const cost = async (work: Promise<void>) => {
        workspace.requests.length = 0;
        await work;
        const { requests } = workspace;
        const bytes = requests.reduce((sum, { sent, received }) => sum + sent + received, 0);
        return { requests: requests.length, bytes };
      };
      // The awaits run one after another, which matters because all three measurements empty and
      // read the same request log.
      costs.push({
        create: await cost(services.write([block], page.id)),
        update: await cost(services.write([{ ...block, operation: 'update' }], page.id)),
        delete: await cost(services.remove([block.blockId])),
      });
    }
    expect(costs[1]).toEqual(costs[0]);
    // A create that succeeds leaves nothing to compare, so the writer returns without looking
    // anything up.
    expect(costs[0]?.create.requests).toBe(1);
  });
});
