import { vi } from 'vitest';
import { startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from '../../../server/testing';
import type { BlockRecord } from '../../shared/records';

export interface SignedIn {
  server: TestServer;
  user: TestUser;
  /** Every request that the client has sent, but those for signing in. */
  requests: { method: string; path: string; sent: number; received: number }[];
}

/**
 * A workspace server with one account, signed in on the client. Import services after this, not at the top of the
 * test: they take the server's address when they load.
 */
export async function signInToTestServer(): Promise<SignedIn> {
  const server = await startTestServer();
  const user = await server.signUp('writer@example.com');
  vi.stubEnv('VITE_BACKEND_URL', server.address);
  vi.stubEnv('VITE_API_BASE_URL', server.address);

  const requests: SignedIn['requests'] = [];
  const connection = globalThis.fetch;
  vi.stubGlobal('fetch', async (input: RequestInfo | URL, init?: RequestInit) => {
    const request = new Request(input, init);
    const { pathname, search } = new URL(request.url);
    const reply = await connection(input, init);
    if (!pathname.startsWith('/auth/')) {
      const sent = search.length + (typeof init?.body === 'string' ? init.body.length : 0);
      const received = reply.headers.get('Content-Type')?.includes('event-stream')
        ? 0
        : (await reply.clone().arrayBuffer()).byteLength;
      requests.push({ method: request.method, path: pathname, sent, received });
    }
    return reply;
  });

  const { BackendClient } = await import('../../core/backend/BackendClient');
  const { error } = await BackendClient.auth.signInWithPassword({ email: user.email, password: TEST_PASSWORD });
  if (error) throw error;
  return { server, user, requests };
}

/** A row of `blocks` as the server holds it; null when there is none. */
export async function storedBlock({ user }: SignedIn, id: string): Promise<BlockRecord | null> {
  const { data, error } = await user.client.from('blocks').select('*').eq('id', id).maybeSingle();
  if (error) throw error;
  return data;
}
