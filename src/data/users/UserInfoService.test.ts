import { expect, test, vi } from 'vitest';
import { UserInfoService } from './UserInfoService';

const getUser = vi.hoisted(() => vi.fn(async () => ({ data: { user: { id: 'ada', email: 'ada@example.com' } } })));
vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: { auth: { getUser } } }));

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
