// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ComponentProps, useLayoutEffect } from 'react';
import { afterEach, beforeEach, describe, expect, it, type MockInstance, vi } from 'vitest';
import { BackendClient } from '../../../core/backend/BackendClient';
import { embedFrame } from '../../../core/links/embedFrame';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import { signInAs } from '../../../core/testing/signInAs';
import { resolveStoredMediaLocation, toSafeStorageFileName } from '../../../data/blocks/mediaStorage';
import { UserInfoService } from '../../../data/users/UserInfoService';
import type { PropertyValue } from '../../../shared/databaseTypes';
import { MediaCards } from './MediaCards';
import { UserDisplay } from './UserDisplay';

/**
 * Draws the cell with defaults for one property. `props` come last, so a test can replace each of
 * them; unless it does, `loadValue` gives the same value that was drawn, as if nothing had changed
 * in the store.
 */
const show = (value: PropertyValue, props: Partial<ComponentProps<typeof MediaCards>> = {}) =>
  render(
    <NotificationProvider>
      <MediaCards
        cellKey="row note"
        name="Note"
        value={value}
        onUpdate={vi.fn()}
        loadValue={async () => value}
        {...props}
      />
    </NotificationProvider>,
  );

afterEach(cleanup);

describe('files', () => {
  const FILES = [
    { id: 'one', name: 'one.txt', url: 'https://files.example/one.txt' },
    { id: 'two', name: 'two.txt', url: 'https://files.example/two.txt' },
  ];

  // Signs in a user with the id `ann` and puts `upload` in place of the storage call, so that each
  // test decides how its uploads end. The id returns as the folder in the paths expected below.
  function storeWith(upload: () => Promise<{ data: null; error: null }>): void {
    vi.spyOn(BackendClient.auth, 'getSession').mockResolvedValue({
      data: { session: { access_token: 't', refresh_token: 'r', user: { id: 'ann' } } },
      error: null,
    });
    vi.spyOn(BackendClient.storage, 'from').mockReturnValue({ upload } as unknown as ReturnType<
      typeof BackendClient.storage.from
    >);
  }

  it('changes their order and closes the preview of a deleted one', async () => {
    const onUpdate = vi.fn();
    show(FILES, { onUpdate });
    await userEvent.click(screen.getByRole('button', { name: 'Open one.txt full screen' }));
    await userEvent.click(screen.getByRole('button', { name: 'Move one.txt media down' }));
    expect(onUpdate.mock.lastCall?.[0].map(({ id }: { id: string }) => id)).toEqual(['two', 'one']);
    // The preview follows the file and not its place in the list: `one.txt` is second by now and
    // still shown.
    expect(screen.getByRole('dialog', { name: 'one.txt media preview' })).toBeTruthy();
    await userEvent.click(screen.getByRole('button', { name: 'Delete one.txt', hidden: true }));
    expect(screen.queryByRole('dialog')).toBeNull();
    // The deleted file's card can't take the focus back, so the button for adding files is
    // expected to have it.
    await waitFor(() => expect(document.activeElement?.getAttribute('aria-label')).toBe('Add files to Note'));
  });

  it('goes back to a file after its preview, also when the press that opened it was elsewhere', async () => {
    show(FILES);
    // A bare `click()` does not move the focus as `userEvent.click` does, so the way back can't
    // depend on which element had the focus before the preview opened.
    screen.getByRole('button', { name: 'Open two.txt full screen' }).click();
    await screen.findByRole('dialog', { name: 'two.txt media preview' });
    await userEvent.keyboard('{Escape}');
    await waitFor(() => expect(document.activeElement?.getAttribute('aria-label')).toBe('Open two.txt full screen'));
  });

  // Both ways must end in the same upload. The drop lands on the card of an existing file and has
  // to bubble up to the area around it; `types` names `Files`, as a browser does when files are
  // dragged.
  it.each([
    ['chosen', (file: File) => userEvent.upload(screen.getByLabelText('Files for Note'), file)],
    [
      'dropped',
      (file: File) =>
        fireEvent.drop(screen.getByTitle('one.txt'), { dataTransfer: { types: ['Files'], files: [file] } }),
    ],
  ])('stores a %s file in the folder of its owner', async (_how, add) => {
    const upload = vi.fn(async () => ({ data: null, error: null }));
    storeWith(upload);
    const onUpdate = vi.fn();
    show(FILES, { onUpdate });
    await add(new File(['x'], 'my plan.txt', { type: 'text/plain' }));
    await waitFor(() => expect(onUpdate).toHaveBeenCalled());
    // The 36 characters are a UUID with its hyphens. Only the stored path has `my_plan.txt`; the
    // item added to the value keeps the name `my plan.txt`.
    expect(upload).toHaveBeenCalledWith(expect.stringMatching(/^ann\/[\w-]{36}-my_plan\.txt$/), expect.any(File), {
      contentType: 'text/plain',
      upsert: false,
    });
    const added = onUpdate.mock.lastCall?.[0].at(-1);
    expect(added).toMatchObject({ name: 'my plan.txt', media_type: 'file' });
    expect(resolveStoredMediaLocation(added.url)?.filePath).toMatch(/^ann\//);
  });

  it('names the files that were not stored, and stores the others', async () => {
    let uploads = 0;
    storeWith(async () => {
      uploads += 1;
      // Counts the calls that reach the storage, so the second one, for `b.txt`, is the one that
      // fails.
      if (uploads === 2) throw new Error('Failed to fetch');
      return { data: null, error: null };
    });
    vi.spyOn(console, 'error').mockReturnValue(undefined);
    const onUpdate = vi.fn();
    show([], { onUpdate });
    // The nameless entry becomes a file of no bytes called `empty.txt`, which is refused for what
    // it is. The list ends with a good file to show that neither a failure nor a refusal stops the
    // ones after it.
    const files = ['a.txt', 'b.txt', '', 'c.txt'].map((name) => new File(name ? ['x'] : [], name || 'empty.txt'));
    await userEvent.upload(screen.getByLabelText('Files for Note'), files);
    await waitFor(() => expect(onUpdate).toHaveBeenCalled());
    expect(onUpdate.mock.lastCall?.[0].map(({ name }: { name: string }) => name)).toEqual(['a.txt', 'c.txt']);
    // A failed upload is reported with advice to try again, a refused file with its own reason, so
    // the two messages must stay apart.
    expect(screen.getByText(/^Could not upload "b.txt"/)).toBeTruthy();
    expect(screen.getByText(/^"empty.txt" is empty/)).toBeTruthy();
  });

  it('asks before the window closes during an upload, which adds to what was stored since its cell went', async () => {
    // The promise runs its callback at once, so `finish` holds the real resolver before the upload
    // begins and the test can end it when it likes.
    let finish = (_reply: { data: null; error: null }) => {};
    const upload = new Promise<Parameters<typeof finish>[0]>((resolve) => {
      finish = resolve;
    });
    storeWith(() => upload);
    // `dispatchEvent` returns false when a listener called `preventDefault`, which is how a page
    // asks the browser to confirm leaving.
    const asksBeforeLeaving = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
    const onUpdate = vi.fn();
    // The cell is drawn with `one.txt` alone while `loadValue` gives both files, as if `two.txt`
    // had been stored since. Adding to the drawn value would lose it.
    show(FILES.slice(0, 1), { onUpdate, loadValue: async () => FILES });
    await userEvent.upload(screen.getByLabelText('Files for Note'), new File(['x'], 'late.txt'));
    await waitFor(() => expect(asksBeforeLeaving()).toBe(true));
    // Unmounts the cell while its upload is still running; the file must be stored all the same.
    cleanup();
    finish({ data: null, error: null });
    await waitFor(() => expect(onUpdate).toHaveBeenCalled());
    expect(onUpdate.mock.lastCall?.[0].map(({ name }: { name: string }) => name)).toEqual([
      'one.txt',
      'two.txt',
      'late.txt',
    ]);
    // The question has to go once the upload is stored, or the window would ask for as long as it
    // is open.
    expect(asksBeforeLeaving()).toBe(false);
  });

  it('keeps all files of uploads that end together when their cell is gone', async () => {
    let finish = (_reply: { data: null; error: null }) => {};
    const upload = new Promise<Parameters<typeof finish>[0]>((resolve) => {
      finish = resolve;
    });
    storeWith(() => upload);
    let stored: PropertyValue = [];
    // The pause before the write leaves room for a lost update: if both uploads read the empty
    // list before either had written, the later write would drop the first file. The additions
    // therefore have to take turns.
    const onUpdate = async (items: PropertyValue) => {
      await null;
      stored = items;
    };
    show(stored, { onUpdate, loadValue: async () => stored });
    const field = screen.getByLabelText('Files for Note');
    // Both uploads wait for the same promise, so the one `finish` below ends them together.
    for (const name of ['one.txt', 'two.txt']) await userEvent.upload(field, new File(['x'], name));
    cleanup();
    finish({ data: null, error: null });
    await waitFor(() => expect(stored).toMatchObject([{ name: 'one.txt' }, { name: 'two.txt' }]));
  });

  // An address that gets no frame counts as `null`. A page of the app's own origin must go without
  // `allow-same-origin`, since with it the framed page would share the app's origin and storage.
  it.each([
    ['javascript:alert(1)', null],
    ['data:text/html,<script>', null],
    ['https://video.example/1', expect.stringContaining('allow-same-origin')],
    [`${window.location.origin}/storage/page.html`, expect.not.stringContaining('allow-same-origin')],
  ])('frames %s only as far as it is safe', (address, sandbox) => {
    expect(embedFrame(address)?.sandbox ?? null).toEqual(sandbox);
  });

  // The bucket and path are read from a `path` query or from a signed address; other addresses
  // give `null`. The last one ends in a cut-off UTF-8 sequence, which `decodeURIComponent` throws
  // on, so it must give `null` too and not an error.
  it.each([
    [
      'https://old.example/api/platform/storage/media/view?path=ann%2Fa.png',
      { bucketName: 'media', filePath: 'ann/a.png' },
    ],
    [
      'https://x.example/storage/v1/object/sign/icons/ann/a.png?token=1',
      { bucketName: 'icons', filePath: 'ann/a.png' },
    ],
    ['https://x.example/storage/v1/object/render/icons/ann/a.png', null],
    ['https://x.example/a.png', null],
    ['https://x.example/storage/v1/object/sign/icons/%E0%A4', null],
  ])('finds the stored file behind %s', (address, location) => {
    expect(resolveStoredMediaLocation(address)).toEqual(location);
  });

  it('keeps names within what the storage takes', () => {
    // The leading `../` leaves one `_`, and so does each of `ö`, `ß`, the space and the two
    // brackets; the extension stays.
    expect(toSafeStorageFileName('../größe (1).pdf')).toBe('_gr__e__1_.pdf');
    expect(toSafeStorageFileName('')).toBe('file');
  });
});

/**
 * Runs something in a layout effect, which comes after the drawing but before the `useEffect`
 * callbacks of the same commit. `void` keeps the result of `run` from being taken for a cleanup
 * function.
 */
function AfterDrawing({ run }: { run: () => unknown }) {
  useLayoutEffect(() => void run());
  return null;
}

describe('names of users', () => {
  const READER = { displayName: 'reader', email: 'reader@x.example' };
  let getUser: MockInstance<typeof BackendClient.auth.getUser>;
  beforeEach(() => {
    getUser = vi
      .spyOn(BackendClient.auth, 'getUser')
      .mockResolvedValue({ data: { user: { id: 'ann', email: 'reader@x.example' } }, error: null });
    // The service keeps names from one test to the next, which would make the counted calls depend
    // on the order of the tests.
    UserInfoService.clearCache();
  });

  it('names the signed-in user, shortens every other id, and asks once', async () => {
    const names = await UserInfoService.getBatchUserInfo(['ann', '0123456789']);
    // The ten characters of the other id are cut to eight, followed by dots.
    expect([...names.values()].map((info) => info.displayName)).toEqual(['reader', '01234567...']);
    expect(await UserInfoService.getUserInfo('ann')).toEqual(READER);
    expect(getUser).toHaveBeenCalledTimes(1);
  });

  it('shares one lookup among callers, and asks again after it failed', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Only the first lookup fails. Its outcome must not be kept, or the last call would not reach
    // the reader's name.
    getUser.mockRejectedValueOnce(new Error('Offline'));
    await Promise.all([UserInfoService.getUserInfo('ann'), UserInfoService.getUserInfo('ann')]);
    expect(getUser).toHaveBeenCalledTimes(1);
    expect((await UserInfoService.getUserInfo('ann')).displayName).toBe('reader');
  });

  // By the time the effect in `UserDisplay` runs, `peek` already has the name, so the effect
  // starts no lookup. The name can only appear because the store's snapshot is compared again
  // after the first drawing.
  it('shows a name that another lookup finds just after the first drawing', async () => {
    const peek = vi.spyOn(UserInfoService, 'peek').mockReturnValue(undefined);
    render(
      <>
        <UserDisplay userId="ann" />
        <AfterDrawing run={() => peek.mockReturnValue(READER)} />
      </>,
    );
    expect(await screen.findByText('reader')).toBeTruthy();
    peek.mockRestore();
  });

  it('forgets the names when another user signs in', async () => {
    await UserInfoService.getUserInfo('ann');
    signInAs();
    getUser.mockResolvedValue({ data: { user: { id: 'ben', email: 'ben@x.example' } }, error: null });
    // `ann` is no longer the signed-in user, so only the shortened id is left; a kept name would
    // still give `reader`.
    expect((await UserInfoService.getUserInfo('ann')).displayName).toBe('ann...');
  });
});
