/*
 * Checks the account labels on plain objects: which text is used when fields are missing, where a
 * picture is found, and how the signed-in account is merged with the remembered ones.
 */
import { expect, it, test } from 'vitest';
import {
  buildAccountList,
  getAccountAvatarUrl,
  getAccountDisplayName,
  getAccountEmailLabel,
  getAccountInitials,
} from './accountLabels';

/**
 * Not marked as current, so a mark in the result can only come from the signed-in user.
 */
const listed = (id: string, email: string) => ({
  accountId: id,
  user: { id, sub: id, email, name: '', full_name: '' },
  savedAt: 0,
  isCurrent: false,
});

test.each([
  [
    'two words',
    { id: '1', email: 'a@b.c', user_metadata: { full_name: 'ada king lovelace' } },
    'ada king lovelace',
    'AK',
  ],
  ['an address alone', { id: '1', email: 'grace@example.com' }, 'grace', 'G'],
  ['nothing', { id: '1' }, 'Signed-in account', 'SA'],
])('an account with %s has a name and initials', (_name, user, name, initials) => {
  expect([getAccountDisplayName(user), getAccountInitials(user)]).toEqual([name, initials]);
});

it('finds the picture wherever the provider left it', () => {
  const identities = [{ identity_data: { picture: 'https://a.example/1.png' } }];
  expect(getAccountAvatarUrl({ user: { id: '1', identities } })).toBe('https://a.example/1.png');
  expect(getAccountAvatarUrl({ id: '1' })).toBe('');
});

it('lists the current account once, first and marked', () => {
  // The signed-in account comes last among the remembered ones, so keeping their order or both
  // copies would fail here.
  const accounts = buildAccountList({ id: '1', email: 'me@b.c' }, [listed('2', 'other@b.c'), listed('1', 'me@b.c')]);
  expect(accounts.map((account) => [getAccountEmailLabel(account), account.isCurrent])).toEqual([
    ['me@b.c', true],
    ['other@b.c', false],
  ]);
});
