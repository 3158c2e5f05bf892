import { expect, test, vi } from 'vitest';
import { UserInfoService } from './UserInfoService';

/**
 * The factory of vi.mock runs before ordinary constants exist, so what it uses has to be hoisted
 * too.
 */
const getUser = vi.hoisted(() => vi.fn(async () => ({ data: { user: { id: 'ada', email: 'ada@example.com' } } })));
const { profile, from } = vi.hoisted(() => {
  const profile = { username: '' };
  const maybeSingle = async () => ({ data: profile, error: null });
  return { profile, from: () => ({ select: () => ({ eq: () => ({ maybeSingle }) }) }) };
});
vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: { auth: { getUser }, from } }));

test('cells that ask for their authors together share one lookup', async () => {
  const authors = await Promise.all(['ada', 'ada', 'somebody-else'].map(UserInfoService.getUserInfo));
  expect(authors.map(({ displayName }) => displayName)).toEqual(['ada', 'ada', 'somebody...']);
  expect(getUser).toHaveBeenCalledTimes(1);
});

test('a text that could not wait for a name is told when it is known', async () => {
  UserInfoService.clearCache();
  const known = new Promise<void>((resolve) => UserInfoService.subscribe(resolve));
  expect(UserInfoService.nameOf('ada')).toBe('ada...');
  await known;
  expect(UserInfoService.nameOf('ada')).toBe('ada');
});

test('the username of the profile stands for the signed-in person', async () => {
  UserInfoService.clearCache();
  // The factory returns this same object, so the next lookup reads the new username.
  profile.username = 'countess';
  expect(await UserInfoService.getUserInfo('ada')).toEqual({ displayName: 'countess', email: 'ada@example.com' });
});
