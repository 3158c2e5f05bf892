// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { logger } from '../../shared/logger';
import { useUpload } from './useUpload';

vi.mock('../autosave/leaveGuard', () => ({ saveAsWriter: (save: () => unknown) => save() }));

/** A place for one file, with uploads that end when the test says so. */
function openPlace(place: string) {
  // `find` gives this same object each time, so a value set between choosing and arriving is what
  // the upload reads before it decides to `put`.
  const holder = { value: '' };
  const answers = new Map<string, { keep: (value: string) => void; fail: (error: Error) => void }>();
  const target = {
    place,
    find: () => holder,
    read: ({ value }: typeof holder) => value,
    // Each upload stays pending under its file's name until the test settles it, so uploads can
    // end in any order.
    send: ({ name }: File) => new Promise<string>((keep, fail) => answers.set(name, { keep, fail })),
    put: (found: typeof holder, value: string) => Object.assign(found, { value }),
    logLine: 'Upload failed:',
    describe: () => 'Try again.',
  };
  const draw = () => renderHook(() => useUpload(target));
  // The async `act` lets the upload get as far as `send`; before that `answers` has no entry, and
  // `arrive` would silently do nothing.
  const choose = (hook: ReturnType<typeof draw>, name: string) =>
    act(async () => void hook.result.current.upload(new File(['x'], name)));
  const arrive = (name: string) => act(async () => answers.get(name)?.keep(name));
  return { holder, answers, draw, choose, arrive };
}

it('keeps the file that was chosen last, whichever arrives first, also after its place was left', async () => {
  const { holder, draw, choose, arrive } = openPlace('block');
  const first = draw();
  await choose(first, 'earlier');
  first.unmount();
  const second = draw();
  expect(second.result.current.isUploading).toBe(true);
  await choose(second, 'later');
  // By now `later` is the upload recorded for the place, so this one ends before `put`.
  await arrive('earlier');
  expect(holder.value).toBe('');
  await arrive('later');
  expect([holder.value, second.result.current.isUploading]).toEqual(['later', false]);
});

it('leaves what was chosen for the place in another way, and tells of a failure when it is shown again', async () => {
  const { holder, answers, draw, choose, arrive } = openPlace('icon');
  const shown = draw();
  await choose(shown, 'picture');
  // The upload read an empty value at its start; finding `rocket` at the end, it skips `put`.
  holder.value = 'rocket';
  await arrive('picture');
  expect(holder.value).toBe('rocket');

  vi.spyOn(logger, 'error').mockImplementation(() => {});
  await choose(shown, 'other');
  shown.unmount();
  await act(async () => answers.get('other')?.fail(new Error('offline')));
  // A newly mounted hook gets the error from the store, which outlives the unmounted one.
  expect(draw().result.current).toMatchObject({ isUploading: false, error: 'Try again.' });
});
