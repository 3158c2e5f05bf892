/*
 * Feeds loadProviderCredentials three refusals through a stubbed fetch and expects a rejection
 * with message, code and status 409. The bodies differ in where the text and code stand: at the
 * top level, nested under error and details, or nowhere because the body is HTML, which leaves the
 * request's own fallback message and a null code.
 */
import { expect, it, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { loadProviderCredentials } from './credentialApi';

vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: { auth: { getSession: vi.fn() } } }));
vi.mock('../../core/config', () => ({ buildApiUrl: (path: string) => `http://127.0.0.1/api${path}` }));
vi.mock('../../shared/logger');

it.each([
  ['{"error":"No","message":"No","code":"a"}', { message: 'No', code: 'a' }],
  ['{"error":{"message":"No"},"details":{"code":"b"}}', { message: 'No', code: 'b' }],
  ['<html>', { message: 'Failed to load provider credentials', code: null }],
])('reports the refusal %s', async (body, expected) => {
  vi.mocked(BackendClient.auth.getSession).mockResolvedValue(Object({ data: { session: { access_token: 'token' } } }));
  vi.stubGlobal('fetch', async () => new Response(body, { status: 409 }));
  await expect(loadProviderCredentials()).rejects.toMatchObject({ ...expected, status: 409 });
});
