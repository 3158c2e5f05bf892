// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { ApiError } from '../../core/backend/apiRequest';
import { NotificationProvider } from '../../core/notices/NotificationProvider';
import { getPageViaApi } from '../../data/pages/pageApi';
import { samplePage } from '../../data/testing/samplePage';
import { TrashNotice } from './TrashNotice';

// Spreads the real module and replaces getPageViaApi alone, so its other exports keep working.
// Vitest hoists this call above the imports, so they already load with the mock in place.
vi.mock('../../data/pages/pageApi', async (load) => ({ ...(await load<object>()), getPageViaApi: vi.fn() }));

it('offers to restore a page until it is deleted for good', async () => {
  vi.mocked(getPageViaApi).mockResolvedValue(samplePage('a', { in_trash: true }));
  // Builds a new element on each call, as React can skip a rerender that is given the very same
  // element.
  const notice = () => <TrashNotice page={samplePage('a', { in_trash: true })} />;
  const { rerender } = render(notice(), { wrapper: NotificationProvider });
  // textContent joins the sentence and the button's label without a space, hence "trash.Restore".
  expect(screen.getByRole('status').textContent).toBe('This page is in the trash.Restore');

  vi.mocked(getPageViaApi).mockRejectedValue(new ApiError('This page does not exist.', 404));
  rerender(notice());
  await vi.waitFor(() => expect(screen.getByRole('status').textContent).toBe('This page was permanently deleted.'));
});
