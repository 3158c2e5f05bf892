/*
 * Checks restoring and permanent deletion through the real PageService against a test server,
 * which is signed in to once and closed at the end. The tests share that server, so each creates
 * its own pages and looks only at those. Every test starts with setUp, which silences the error
 * log and hands out the actions with helpers to trash pages and to see where they ended up.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../../data/testing/signedIn';

let signedIn: SignedIn;
beforeAll(async () => {
  signedIn = await signInToTestServer();
});
afterAll(async () => {
  await signedIn.server.close();
  vi.unstubAllGlobals();
});

/**
 * Imports the modules here and not at the top, so this file asks for them only after beforeAll has
 * signed in.
 */
async function setUp() {
  const { logger } = await import('../../shared/logger');
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { PageService } = await import('../../data/pages/PageService');
  const trash = async (...pages: Array<{ id: string }>) => {
    // One after another, so a test decides the order, such as a child before the page that holds
    // it.
    for (const { id } of pages) await PageService.moveToTrash(id);
  };
  // Gives the parent's id, null at the top level, or a fixed text while the page is trashed itself
  // or held by a trashed page above.
  const parentOf = async ({ id }: { id: string }) => {
    const { parent_id, in_trash, trashed_with } = await PageService.getPageViaApi(id);
    return in_trash || trashed_with ? 'in the trash' : parent_id;
  };
  return { PageService, trash, parentOf, ...(await import('./trashActions')) };
}

it('restores pages to where they can be found, however far up the trash holds them', async () => {
  const { PageService, trash, parentOf, restorePages } = await setUp();
  const top = await PageService.createPage({ title: 'Top' });
  const middle = await PageService.createPage({ title: 'Middle', parent_id: top.id });
  const low = await PageService.createPage({ title: 'Low', parent_id: middle.id });

  await trash(low, middle, top);
  // Deliberately out of order. A page waits while the trashed page above it is in the same list,
  // so each finds its parent back in place.
  await restorePages([low, top, middle]);
  expect(await Promise.all([low, middle, top].map(parentOf))).toEqual([middle.id, top.id, null]);

  await trash(low, top);
  // Top stays in the trash, so Low moves to the top level instead of returning to a place nobody
  // can reach.
  await restorePages([low]);
  expect(await parentOf(low)).toBeNull();
});

it('keeps a row in the trash while its database is there', async () => {
  const { PageService, trash, parentOf, restorePages } = await setUp();
  const database = await PageService.createPage({ title: 'Tools', type: 'database' });
  const row = await PageService.createPage({ title: 'Spade', type: 'database_row', database_id: database.id });
  await trash(row, database);
  // A row cannot move to the top level as a page can, so it is refused until its database returns
  // with it.
  await expect(restorePages([row])).rejects.toThrow('Restore "Tools" first');
  expect((await PageService.getTrashedPages()).map(({ id }) => id)).toContain(row.id);
  await restorePages([row, database]);
  expect(await parentOf(row)).toBe(database.id);
});

it('deletes parent and child together, but no page that was restored meanwhile', async () => {
  const { PageService, trash, deletePages } = await setUp();
  const parent = await PageService.createPage({ title: 'Parent' });
  const child = await PageService.createPage({ title: 'Child', parent_id: parent.id });
  const restored = await PageService.createPage({ title: 'Restored' });
  await trash(child, parent);
  // Restored was never trashed, so the server refuses it. The rejection comes after all three
  // requests have ended, which lets the next lines check the outcome.
  await expect(deletePages([restored, parent, child])).rejects.toThrow('"Restored" was not deleted');
  await expect(PageService.getPage(child.id)).rejects.toThrow('not exist');
  expect((await PageService.getPage(restored.id)).title).toBe('Restored');
});

it('says of a large page what is left of it', async () => {
  const { PageService, deletePages } = await setUp();
  const { ApiError } = await import('../../core/backend/apiRequest');
  const page = await PageService.createPage({ title: 'Archive' });
  // The code, not the status 409, selects the message.
  vi.spyOn(PageService, 'deletePermanently').mockRejectedValue(new ApiError('Kept', 409, 'changed_meanwhile'));
  await expect(deletePages([page])).rejects.toThrow('"Archive" was deleted, except for what was changed meanwhile');
});
