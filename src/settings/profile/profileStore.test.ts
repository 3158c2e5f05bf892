// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { lastSaveEnded, saveForm } from './profileStore';

it('makes nobody wait for the save of another account, which is repeated once that is back', async () => {
  signInAs('ann');
  let breakOff = (_reason: Error) => {};
  const save = vi.fn((): Promise<string> => new Promise((_resolve, reject) => (breakOff = reject)));
  const saved = saveForm('ann', save);
  // `breakOff` rejects the pending save only once `save` has run and replaced the empty function,
  // so the test waits for that call.
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(1));

  signInAs('ben');
  await lastSaveEnded('ben');
  breakOff(new Error('Unauthorized'));
  // Set before ann returns, so that the repeated call resolves and `saved` can settle with its
  // value.
  save.mockResolvedValue('stored');
  signInAs('ann');
  await lastSaveEnded('ann');
  expect(await saved).toBe('stored');
});
