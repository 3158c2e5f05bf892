// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import { ApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { signInAs } from '../../core/testing/signInAs';
import { repeatFailedRequests } from '../../kit/failedRequests';
import { RecordingSave } from './RecordingSave';
import { createUploadedRecordingPage, type RecordingDetails, uploadRecordingMedia } from './recordingsService';

// The logger is mocked as well, because failed saves log their errors.
vi.mock('../../shared/logger');
// Uploads succeed unless a test queues a rejection, so each test decides how many attempts fail.
vi.mock('./recordingsService', () => ({
  uploadRecordingMedia: vi.fn(async () => ({ signedUrl: 'https://files.example/a.webm' })),
  createUploadedRecordingPage: vi.fn(),
}));

const details: RecordingDetails = {
  mode: 'audio',
  fileName: 'a.webm',
  filePath: 'ada/a.webm',
  mimeType: 'audio/webm',
};
const signIn = (id: string) =>
  vi.spyOn(BackendClient.auth, 'getSession').mockResolvedValue({
    data: { session: { access_token: 't', refresh_token: 'r', user: { id } } },
    error: null,
  });

// The page reply is set anew for each test; the cast allows a page with nothing but the id that
// saving checks for.
beforeEach(() => {
  const reply = { page: { id: 'page' } } as Awaited<ReturnType<typeof createUploadedRecordingPage>>;
  vi.mocked(createUploadedRecordingPage).mockResolvedValue(reply);
});

it('is saved as its owner while another account is signed in, or waits for the owner', async () => {
  const upload = vi.mocked(uploadRecordingMedia).mockClear();
  const remember = vi.spyOn(BackendClient.auth, 'getRememberedAccounts');
  const user = { id: 'ada', sub: 'ada', email: 'ada@example.com', name: 'Ada', full_name: 'Ada' };
  const account = { accountId: 'ada', user, savedAt: 0, isCurrent: false, token: { access_token: "ada's" } };
  signIn('ben');
  remember.mockResolvedValue({ data: { accounts: [account] }, error: null });
  await new RecordingSave('ada', details, () => new Blob(['sound'])).run();
  // Ben is signed in, yet the upload carries the token from Ada's remembered account.
  expect(upload.mock.calls).toMatchObject([[{ accessToken: "ada's" }]]);

  // Now Ada is neither signed in nor remembered, so the save fails before it uploads: the count
  // stays at 1 from the first save.
  remember.mockResolvedValue({ data: { accounts: [] }, error: null });
  const save = new RecordingSave('ada', details, () => new Blob(['sound']));
  await save.run();
  expect([upload.mock.calls.length, save.store.getState().phase]).toEqual([1, 'failed']);
  signIn('ada');
  signInAs('ada');
  // The account change starts the next attempt in a timeout and nothing returns its promise, so
  // the phase has to be polled.
  await vi.waitFor(() => expect(save.store.getState().phase).toBe('saved'));
});

// Each row gives the number of failing uploads, their error, and the expected upload count and
// phase. With 502, one attempt and three repeats make 4; with 413 nothing is held for repeating,
// so it stays at 1.
it.each([
  ['goes on when the server returns', 1, new TypeError('Failed to fetch'), [2, 'saved']],
  ['does not send a recording over and over that never arrives', 20, new ApiError('Bad Gateway', 502), [4, 'failed']],
  ['does not repeat by itself what the server refuses', 20, new ApiError('Too large', 413), [1, 'failed']],
])('%s', async (_name, failures, error, expected) => {
  signIn('ada');
  const upload = vi.mocked(uploadRecordingMedia).mockClear();
  for (let failure = 0; failure < failures; failure++) upload.mockRejectedValueOnce(error);
  const save = new RecordingSave('ada', details, () => new Blob(['sound']));
  await save.run();
  // Six rounds are more than the three repeats allowed, so it is the save that ends the attempts
  // and not this loop.
  for (let round = 0; round < 6; round++) {
    repeatFailedRequests();
    // Lets the repeated attempt run to its end, and hold its next repeat, before the following
    // round.
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect([upload.mock.calls.length, save.store.getState().phase]).toEqual(expected);
  // Clearing the calls would leave the unused rejections queued, 16 of 20 after the second row,
  // for later uploads.
  upload.mockReset();
  // A failed save still listens for the network and the account; without this it could start again
  // during the next case.
  save.forget();
});
