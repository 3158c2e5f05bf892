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

it('restores a page without its parent to where it can be found, and deletes parent and child together', async () => {
  const { logger } = await import('../../shared/logger');
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { PageService } = await import('../../data/pages/PageService');
  const { deletePermanently, restorePageFromTrash } = await import('./trashActions');
  const parent = await PageService.createPage({ title: 'Parent' });
  const child = await PageService.createPage({ title: 'Child', parent_id: parent.id });
  for (const { id } of [child, parent]) await PageService.moveToTrash(id);

  await restorePageFromTrash(child, new Set([parent.id]));
  expect((await PageService.getAllPages({ force: true })).map(({ title }) => title)).toEqual(['Child']);

  await PageService.moveBlock(child.id, parent.id);
  await Promise.all([parent, child].map(deletePermanently));
  await expect(PageService.getPage(child.id)).rejects.toThrow('not exist');
});
