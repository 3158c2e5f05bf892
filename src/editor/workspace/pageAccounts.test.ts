// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { PageService } from '../../data/pages/PageService';
import {
  getMappedAccountForPage,
  PAGE_ACCOUNT_MAP_KEY,
  PAGE_ACCOUNT_MAP_LIMIT,
  rememberPageAccount,
} from './pageAccountMap';
import { resolvePageAccountAccess } from './pageAccounts';

beforeEach(() => localStorage.clear());

/** Accounts "ada", who is signed in, "ben" and "eve"; their tokens are their names. */
function rememberAccounts(canOpen: string): void {
  // Ada is in the session and among the remembered accounts as well, so each case also covers an
  // account that is listed twice.
  const session = { access_token: 'ada', user: { id: 'ada' } };
  vi.spyOn(BackendClient.auth, 'getSession').mockResolvedValue({ data: { session }, error: null } as never);
  const accounts = ['ada', 'ben', 'eve'].map((id) => ({ accountId: id, user: { id }, token: { access_token: id } }));
  vi.spyOn(BackendClient.auth, 'getRememberedAccounts').mockResolvedValue({ data: { accounts }, error: null } as never);
  vi.spyOn(PageService, 'probePageAccess').mockImplementation(async (_pageId, token) => {
    // Eve's probe rejects instead of answering false, which stands for an account that cannot be
    // asked. The result has to be the same as for a plain no.
    if (token === 'eve' && !canOpen.includes('eve')) throw new Error('offline');
    // A substring test on the list of names, which works because no name is part of another.
    return canOpen.includes(token);
  });
}

describe('the accounts that can open a page', () => {
  it.each([
    ['nobody', '', { status: 'none' }],
    ['the signed-in one among others', 'ada ben', { status: 'active' }],
    ['one other', 'ben', { status: 'switch', account: { accountId: 'ben' } }],
  ])('%s', async (_name, canOpen, access) => {
    rememberAccounts(canOpen);
    expect(await resolvePageAccountAccess('p')).toMatchObject(access);
    // Four entries come in, one from the session and three remembered, but ada is asked once,
    // which leaves three probes.
    expect(PageService.probePageAccess).toHaveBeenCalledTimes(3);
  });

  it('several others: the one that opened it last comes first, and no token leaves', async () => {
    rememberAccounts('ben eve');
    // Without this entry ben would come first, as the two rank alike and the sort keeps their
    // remembered order.
    rememberPageAccount('p', 'eve');
    const access = await resolvePageAccountAccess('p');
    expect(access).toMatchObject({ status: 'choose', accounts: [{ accountId: 'eve' }, { accountId: 'ben' }] });
    // toMatchObject ignores extra keys, so a token left in the result would pass the check above.
    expect(JSON.stringify(access)).not.toContain('accessToken');
  });
});

it('remembers the newest pages only, and starts anew from a text that cannot be read', () => {
  localStorage.setItem(PAGE_ACCOUNT_MAP_KEY, 'no list');
  expect(getMappedAccountForPage('p')).toBeNull();
  const entries = Array.from({ length: PAGE_ACCOUNT_MAP_LIMIT }, (_, at) => [
    `p${at}`,
    { accountId: 'a', updatedAt: at },
  ]);
  // Fills the map to its limit with times 0 to 199. The new entry makes 201, so p0 with time 0
  // falls out and p1 stays.
  localStorage.setItem(PAGE_ACCOUNT_MAP_KEY, JSON.stringify(Object.fromEntries(entries)));
  rememberPageAccount('new', 'ada');
  expect(['new', 'p1', 'p0'].map(getMappedAccountForPage)).toEqual(['ada', 'a', null]);
});
