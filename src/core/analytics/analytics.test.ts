// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ensureAnalyticsSessionId } from './analyticsSession';
import { classifyRetrieval } from './retrievals';
import { trackBusinessMetric } from './trackBusinessMetric';

/**
 * Vitest moves vi.mock above the imports, so the state that its factory uses has to be hoisted as
 * well.
 */
const backend = vi.hoisted(() => ({
  userId: 'u1' as string | null,
  insertError: null as { message: string } | null,
  inserted: [] as unknown[],
  invoked: [] as unknown[],
}));

vi.mock('../backend/BackendClient', () => ({
  BackendClient: {
    auth: {
      getSession: async () => ({
        data: { session: backend.userId ? { user: { id: backend.userId } } : null },
        error: null,
      }),
    },
    from: () => ({
      // A refusal is returned as a value and not thrown, which is the case that leads to the
      // fallback.
      insert: async (row: unknown) => {
        backend.inserted.push(row);
        return { data: null, error: backend.insertError };
      },
    }),
    functions: {
      invoke: async (_name: string, { body }: { body: unknown }) => {
        backend.invoked.push(body);
        return { data: null, error: null };
      },
    },
  },
}));

// A retrieval key left in localStorage would make the first retrieval of the next test a repeated
// one.
beforeEach(() => {
  window.localStorage.clear();
  window.sessionStorage.clear();
  // Changes the object in place, because the mock holds on to that same object; the arrays are new
  // for each test.
  Object.assign(backend, { userId: 'u1', insertError: null, inserted: [], invoked: [] });
});

it('tells a repeated retrieval from the first', () => {
  expect(classifyRetrieval('u1')).toEqual(['useful_retrieval']);
  // The first call stored the key 'u1', so the second finds it. Without a key there is nothing to
  // look up, and the retrieval never counts as repeated.
  expect(classifyRetrieval('u1')).toEqual(['useful_retrieval', 'repeat_retrieval']);
  expect(classifyRetrieval(null)).toEqual(['useful_retrieval']);
});

// The day is the UTC date: 10:00 and 23:59 on 1 January share an id, while 00:01 on 2 January gets
// a new one only two minutes later.
it('starts a new analytics session each day', () => {
  const first = ensureAnalyticsSessionId(new Date('2026-01-01T10:00:00Z'));
  expect(ensureAnalyticsSessionId(new Date('2026-01-01T23:59:00Z'))).toBe(first);
  expect(ensureAnalyticsSessionId(new Date('2026-01-02T00:01:00Z'))).not.toBe(first);
});

describe('recording an event', () => {
  it('stores it for the signed-in user, with the contract version of its own', async () => {
    // The version is written after the caller's metadata is spread, so the forged one is
    // overwritten and source_id stays.
    await trackBusinessMetric('useful_retrieval', { source_id: 'p', growth_contract_version: 'forged' });
    expect(backend.inserted).toMatchObject([
      {
        event_type: 'useful_retrieval',
        user_id: 'u1',
        metadata: { source_id: 'p', growth_contract_version: 'growth_contract.v1' },
      },
    ]);
    expect(backend.invoked).toEqual([]);
  });

  it('sends the same row to the fallback when the table refuses it', async () => {
    backend.insertError = { message: 'permission denied' };
    await trackBusinessMetric('useful_retrieval');
    // The fallback gets the very row that was refused, with the same session id and visit details.
    expect(backend.invoked).toEqual([{ type: 'business_event', data: backend.inserted[0] }]);
  });

  // The two calls stop at different checks: 'page_view' before the session is even asked for, the
  // second because the session has no user.
  it('records nothing outside the contract or without a user', async () => {
    await trackBusinessMetric('page_view');
    backend.userId = null;
    await trackBusinessMetric('useful_retrieval');
    expect(backend.inserted).toEqual([]);
  });
});
