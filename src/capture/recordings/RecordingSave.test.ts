// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { RecordingSave } from './RecordingSave';
import { createUploadedRecordingPage, type RecordingDetails } from './recordingsService';

vi.mock('../../shared/logger');
vi.mock('./recordingsService', () => ({
  uploadRecordingMedia: vi.fn(async () => ({ signedUrl: 'https://files.example/a.webm' })),
  createUploadedRecordingPage: vi.fn(),
}));

it('goes on when the network returns, but never in the account of another person', async () => {
  const signIn = (id: string) =>
    vi.spyOn(BackendClient.auth, 'getSession').mockResolvedValue({
      data: { session: { access_token: 't', refresh_token: 'r', user: { id } } },
      error: null,
    });
  const create = vi.mocked(createUploadedRecordingPage).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  create.mockResolvedValue({ page: { id: 'page' } } as Awaited<ReturnType<typeof createUploadedRecordingPage>>);
  const details: RecordingDetails = {
    mode: 'audio',
    fileName: 'a.webm',
    filePath: 'ada/a.webm',
    mimeType: 'audio/webm',
  };
  const save = new RecordingSave('ada', details, () => new Blob(['sound']));
  await save.run();

  const asked = signIn('ben');
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect([create.mock.calls.length, save.store.getState().phase]).toEqual([1, 'failed']);

  signIn('ada');
  window.dispatchEvent(new Event('online'));
  await vi.waitFor(() => expect(save.store.getState().phase).toBe('saved'));
});
