// @vitest-environment happy-dom
import { clearMocks, mockIPC } from '@tauri-apps/api/mocks';
import { afterEach, expect, it } from 'vitest';
import { desktopShell } from './desktop';

afterEach(clearMocks);

it('asks the desktop shell by the names that it knows', async () => {
  const calls: unknown[] = [];
  // One command gets a list and all others get null, which also stands for no waiting links and no
  // update.
  mockIPC((command, details) => {
    calls.push([command, details]);
    return command === 'read_auth_account_membership' ? ['ada'] : null;
  });
  // No fake is provided here, so this loads the real plugins, whose calls then end in the mock
  // above.
  const shell = await desktopShell();
  expect(await shell.readAccountMembership()).toEqual(['ada']);
  await shell.writeAccountMembership(['bob']);
  expect(await shell.currentDeepLinks()).toEqual([]);
  expect(await shell.checkForUpdate()).toBeNull();
  const file = { fileName: 'a.md', mimeType: 'text/markdown', base64: 'QQ==' };
  await shell.saveExport(file);
  // The number and order of the calls must match, while their details may hold more than is named
  // here.
  expect(calls).toMatchObject([
    ['read_auth_account_membership', {}],
    ['write_auth_account_membership', { accountIds: ['bob'] }],
    ['plugin:deep-link|get_current', {}],
    ['plugin:updater|check', {}],
    ['save_page_export', file],
  ]);
});
