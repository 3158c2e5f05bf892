/*
 * Checks that a save runs only while its writer is signed in, and that leaving an account reports
 * what could not be stored. The tests switch accounts in the middle of a save and watch when the
 * save function is called and who is listed as waiting. Fake timers stand in for the waits.
 * Sources and saves under way are kept for the whole module, so what one test registers is still
 * there in the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { saveWhenReachable } from '../data/autosave/reconnect';
import { signedInUser } from './accountCaches';
import { finishAccountSaves, registerUnsaved, saveAs, trackAccountSave, waitingWriters } from './accountSaves';
import { setActiveSession } from './auth/activeSession';
import { signInAs } from './testing/signInAs';

beforeEach(() => {
  vi.useFakeTimers();
  signInAs('ann');
});
afterEach(() => vi.useRealTimers());

it('a save waits for its writer, also when the session ends on the way, and reports what the server refuses', async () => {
  const save = vi.fn().mockResolvedValue('saved');
  // Only the first call ends the session and fails. The visit counter has moved by then, so the
  // error leads to another run that waits for ann, not to a rejection.
  save.mockImplementationOnce(async () => {
    signInAs();
    throw new Error('Please sign in again.');
  });
  const saved = saveAs('ann', save);
  await vi.advanceTimersByTimeAsync(0);
  signInAs('ben');
  // Neither ben's sign-in nor a minute of waiting may start the second run.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(save).toHaveBeenCalledTimes(1);
  expect(waitingWriters.getState()).toEqual(['ann']);

  signInAs('ann');
  expect(await saved).toBe('saved');
  expect(waitingWriters.getState()).toEqual([]);
  // Here the account does not change during the save, so the error goes straight to the caller.
  await expect(saveAs('ann', () => Promise.reject(new Error('refused')))).rejects.toThrow('refused');
});

it('what is saved only after the session has ended still waits for whoever wrote it', async () => {
  signInAs('ada');
  setActiveSession(null);
  const savedBy: unknown[] = [];
  const saving = saveWhenReachable(async () => savedBy.push(signedInUser()));
  signInAs('bob');
  // Gives a save that bob's sign-in had wrongly released a turn to run before ada is back.
  await Promise.resolve();
  signInAs('ada');
  await saving;
  expect(savedBy).toEqual(['ada']);
});

it('leaving an account waits for its saves, and names what is not stored after three seconds', async () => {
  const unsaved = new Set(['the page "Plan"']);
  const store = (milliseconds: number) =>
    new Promise<void>((resolve) => {
      setTimeout(() => resolve(void unsaved.clear()), milliseconds);
    });
  let takes = 2500;
  registerUnsaved({ flush: () => store(takes), list: () => [...unsaved] });
  const leave = async () => {
    const left = finishAccountSaves();
    // The timers fire only when time is advanced, so the call is started first and awaited after.
    // 4000 ms is beyond both the 3000 ms of patience and the 3150 ms limit for other windows.
    await vi.advanceTimersByTimeAsync(4000);
    return left;
  };
  expect(await leave()).toEqual([]);
  // 2500 ms fitted into the patience of 3000 ms; 60,000 ms does not, so the list still holds the
  // new page.
  takes = 60_000;
  unsaved.add('the page "List"');
  expect(await leave()).toEqual(['the page "List"']);

  unsaved.clear();
  // This save never settles and no source names it, so the general wording stands in for a name.
  // It is counted for ann, which is why ben is told of nothing afterwards.
  void trackAccountSave(new Promise(() => {}));
  expect(await leave()).toEqual(['your last change']);
  signInAs('ben');
  expect(await leave()).toEqual([]);
});
