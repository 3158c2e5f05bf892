// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { PageService } from '../../data/pages/PageService';
import { hasFailedRequests, repeatFailedRequests } from '../../kit/failedRequests';
import { usePageLinkPreview } from './usePageLinkPreview';

// Vitest lifts this call above the imports, so modules that import the client get the empty object
// from the start.
vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: {} }));

it('reads a linked page again when the server is back, but not one that it refused', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const page = { id: 'p', type: 'page', title: 'Packing', icon: null, properties: {}, content: [] };
  const getPage = vi.spyOn(PageService, 'getPage');
  // The first call fails as a lost connection and the second one answers, so the page can only
  // come from a repeated load.
  getPage.mockRejectedValueOnce(new TypeError('Failed to fetch')).mockResolvedValueOnce(page as never);
  const { result, rerender } = renderHook((id: string) => usePageLinkPreview(id, null), { initialProps: 'p' });
  await waitFor(() => expect(result.current.error).toBe('Could not load page preview'));
  // Runs the load that the hook left on hold, and act waits for the state that follows.
  await act(async () => repeatFailedRequests());
  expect(result.current).toMatchObject({ preview: { title: 'Packing' }, error: null });

  // A refusal is an answer, so the error shows but nothing may be left to repeat.
  getPage.mockRejectedValueOnce(new Error('Page not found'));
  rerender('gone');
  await waitFor(() => expect(result.current.error).toBe('Could not load page preview'));
  expect(hasFailedRequests()).toBe(false);
});
