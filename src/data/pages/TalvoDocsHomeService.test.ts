/*
 * Checks with a mocked apiRequest when the home database is asked for, when its remembered id is
 * enough, and that an account change discards it.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { apiRequest } from '../../core/backend/apiRequest';
import { signInAs } from '../../core/testing/signInAs';
import * as home from './TalvoDocsHomeService';

vi.mock('../../core/backend/apiRequest', () => ({ apiRequest: vi.fn() }));

beforeEach(() => {
  // Signing in anew clears the id that an earlier test left behind.
  signInAs();
  vi.mocked(apiRequest)
    .mockReset()
    .mockResolvedValue({ database: { id: 'home' }, created: true, migrated_count: 2 });
});

it('asks once for callers that come together, and not at all for an id that is known', async () => {
  const [one, other] = await Promise.all([home.ensureTalvoDocsHomeDatabase(), home.ensureTalvoDocsHomeDatabase()]);
  expect(other).toBe(one);
  expect(await home.resolveTalvoDocsHomeDatabaseId({ migrate: false })).toBe('home');
  expect(apiRequest).toHaveBeenCalledTimes(1);
  const row = { type: 'database_row', database_id: 'home', parent_id: 'home' };
  // Without `migrate: false` a known id is not enough, because the server may have items to move,
  // so a second request goes out.
  expect(await home.resolveTalvoDocsHomeRowPlacement()).toEqual(row);
  expect(apiRequest).toHaveBeenCalledTimes(2);
});

it('never gives one account the home database of another', async () => {
  const asked = home.ensureTalvoDocsHomeDatabase();
  // Switches while the request is running: its caller still gets the reply, but the id is not
  // kept.
  signInAs();
  await asked;
  // A reply without an id gives null; a remembered 'home' would show up here instead.
  vi.mocked(apiRequest).mockResolvedValue({ database: {}, created: false, migrated_count: 0 });
  expect(await home.resolveTalvoDocsHomeDatabaseId({ migrate: false })).toBeNull();
  expect(await home.resolveTalvoDocsHomeRowPlacement()).toBeNull();
});
