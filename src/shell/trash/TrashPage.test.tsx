// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { MemoryRouter } from 'react-router';
import { expect, it, vi } from 'vitest';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import { TrashPage } from './TrashPage';

it('does not call the trash empty when it could not be read', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  vi.spyOn(PageService, 'getTrashedPages').mockRejectedValueOnce(new Error('offline')).mockResolvedValue([]);
  render(<TrashPage />, { wrapper: MemoryRouter });
  const retry = await screen.findByRole('button', { name: 'Try again' });
  expect(screen.queryByText('Trash is empty')).toBeNull();
  await userEvent.click(retry);
  expect(await screen.findByText('Trash is empty')).toBeTruthy();
});
