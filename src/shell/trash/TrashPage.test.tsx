// @vitest-environment happy-dom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { expect, it, vi } from 'vitest';
import { reportSavedPage } from '../../data/live/savedPages';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { TrashPage } from './TrashPage';

// Vitest hoists this call above the imports, so the page already gets the stub when its module
// loads and the refresh after each action does nothing here.
vi.mock('../pages/workspaceSync', () => ({ refreshWorkspace: async () => {} }));

/**
 * The id equals the title, so a test can address a page by its visible name. All records share one
 * updated_at, which leaves the order of the list to the ids, and a null parent_id lets a restore
 * skip the search for a trashed page above.
 */
const page = (title: string): PageRecord => ({
  id: title,
  type: 'page',
  parent_id: null,
  database_id: null,
  teamspace_id: null,
  position: 0,
  title,
  metadata: {},
  icon: null,
  cover: null,
  properties: {},
  created_at: '',
  updated_at: '',
});

const client = new QueryClient();
const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>
    <MemoryRouter>{children}</MemoryRouter>
  </QueryClientProvider>
);

it('does not call the trash empty when it could not be read', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  // Only the first read fails; the retry gets an empty list.
  vi.spyOn(PageService, 'getTrashedPages').mockRejectedValueOnce(new Error('offline')).mockResolvedValue([]);
  render(<TrashPage />, { wrapper });
  const retry = await screen.findByRole('button', { name: 'Try again' });
  // A failed read leaves the pages null, which must not look like a trash that was read and found
  // empty.
  expect(screen.queryByText('Trash is empty')).toBeNull();
  await userEvent.click(retry);
  expect(await screen.findByText('Trash is empty')).toBeTruthy();
});

it('follows what leaves the trash: in a restore that fails in part, and in another window', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  let trash = ['Plans', 'Notes', 'Drafts'].map(page);
  const leave = (id: string) => {
    trash = trash.filter((one) => one.id !== id);
  };
  // Pages that were deleted at the same time come in any order.
  vi.spyOn(PageService, 'getTrashedPages').mockImplementation(async () => {
    // Each read turns the order around, so the rows keep their places only if the page sorts them
    // itself.
    trash = trash.toReversed();
    return trash;
  });
  vi.spyOn(PageService, 'restoreFromTrash').mockImplementation(async (id) => {
    if (id === 'Notes') throw new Error('offline');
    leave(id);
    return page(id);
  });
  render(<TrashPage />, { wrapper });
  const titles = () => screen.getAllByRole('listitem').map((item) => item.querySelector('strong')?.textContent);
  await userEvent.click(await screen.findByLabelText('Select Plans'));
  expect(titles()).toEqual(['Drafts', 'Notes', 'Plans']);
  await userEvent.click(screen.getByLabelText('Select Notes'));
  await userEvent.click(screen.getByRole('button', { name: 'Restore 2 item(s)' }));
  // Plans has left the trash and Notes has not. The selection still holds both ids, but the button
  // counts only pages that are still listed, so 2 becomes 1.
  await screen.findByRole('button', { name: 'Delete 1' });
  expect(titles()).toEqual(['Drafts', 'Notes']);

  // Drafts leaves without any action of the page. The reported record has no in_trash, so the
  // reload happens only because Drafts is still listed.
  leave('Drafts');
  reportSavedPage(page('Drafts'));
  await waitFor(() => expect(screen.queryByText('Drafts')).toBeNull());
  expect(screen.getByText('Notes')).toBeTruthy();
});
