// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UpdateProgress } from '../../platform/desktop';
import { FakeDesktopShell } from '../../platform/fakes/desktop';
import { localStore } from '../safeStorage';
import { NativeUpdateNotice } from './NativeUpdateNotice';
import { consumeUpdateCompletion } from './nativeUpdateService';

/**
 * Each test gets a new shell, and the storage is emptied afterwards, so no remembered version
 * reaches the next test.
 */
let shell: FakeDesktopShell;
beforeEach(() => {
  shell = new FakeDesktopShell().install();
});
afterEach(() => {
  cleanup();
  shell.remove();
  localStorage.clear();
});

const button = (name: string) => screen.findByRole('button', { name });
const press = async (name: string) => userEvent.click(await button(name));

test('a release is downloaded with progress, tried again after a failure, and confirmed after the relaunch', async () => {
  // Holds the callbacks of the latest download. Trying again calls downloadAndInstall anew and
  // replaces them.
  let download = { report(_: UpdateProgress) {}, finish() {}, fail(_: Error) {} };
  shell.update = {
    currentVersion: '1.0.0',
    version: '1.1.0',
    notes: '',
    downloadAndInstall: (report) =>
      new Promise((finish, fail) => {
        download = { report, finish, fail };
      }),
  };
  // The storage is empty, so version 1.0.0 counts as newly installed. Its notice covers the offer
  // until it is dismissed.
  render(<NativeUpdateNotice />);
  await screen.findByText('Version 1.0.0 is now installed.');
  await press('Dismiss');
  await press('Download and install');
  expect(await button('Starting update...')).toHaveProperty('disabled', true);
  // The rejection leaves the installation before its relaunch, which is why the count below is
  // still 0.
  download.fail(new Error('Bad signature'));
  await screen.findByText('Bad signature');
  expect(shell.relaunches).toBe(0);

  await press('Try again');
  act(() => {
    download.report({ event: 'Started', data: { contentLength: 10 } });
    // 3 of 10 bytes make the 30% expected below.
    download.report({ event: 'Progress', data: { chunkLength: 3 } });
  });
  await button('Downloading 30%');
  download.finish();
  await button('Installing...');
  expect(shell.relaunches).toBe(1);

  // The first call takes the record left by the installation and remembers 1.1.0. The second finds
  // neither a record nor a changed version.
  shell.appVersion = async () => '1.1.0';
  expect(await consumeUpdateCompletion()).toEqual({ version: '1.1.0' });
  expect(await consumeUpdateCompletion()).toBeNull();
});

test('a failed check is silent at the start, and told when the menu asked for it', async () => {
  // Uses up the confirmation of the first start; otherwise its notice would be on the page and
  // hide what this test looks for.
  await consumeUpdateCompletion();
  shell.checkForUpdate = () => Promise.reject(new Error('Offline'));
  await act(async () => render(<NativeUpdateNotice />));
  expect(screen.queryByRole('status')).toBeNull();

  // The menu runs the check that keeps its outcome in the state, unlike the one at the start,
  // whose failure is only logged.
  act(() => shell.chooseCheckForUpdates());
  await screen.findByText('Could not check for updates');
  shell.checkForUpdate = async () => null;
  await press('Try again');
  await screen.findByText('TalvoMindra is up to date.');
  await press('Dismiss');
  expect(screen.queryByRole('status')).toBeNull();
});

test('a damaged record of an update is dropped, and the installed version decides', async () => {
  // A lone brace is not valid JSON, so no version comes out of it and the shell's 1.0.0 is
  // reported instead.
  localStorage.setItem('talvomindra.native-update.success', '{');
  expect(await consumeUpdateCompletion()).toEqual({ version: '1.0.0' });
  expect(localStorage.getItem('talvomindra.native-update.success')).toBeNull();
});

test('an update is confirmed even when the storage is too full to remember it', async () => {
  localStorage.setItem('talvomindra.native-update.success', '{"version":"1.1.0"}');
  // Only remembering the version fails. The record was already taken by then, so its version is
  // still returned.
  vi.spyOn(localStore, 'setText').mockReturnValueOnce(false);
  expect(await consumeUpdateCompletion()).toEqual({ version: '1.1.0' });
});
