/*
 * Fulfils the contract of `DesktopShell` with Tauri's plugins, and with the shell's own commands
 * for account membership and file export. `desktopShell()` imports it on demand, unless another
 * implementation has been provided.
 */
import { getVersion } from '@tauri-apps/api/app';
import { invoke } from '@tauri-apps/api/core';
import { listen } from '@tauri-apps/api/event';
import { getCurrent, onOpenUrl } from '@tauri-apps/plugin-deep-link';
import { fetch as shellFetch } from '@tauri-apps/plugin-http';
import { isPermissionGranted, requestPermission, sendNotification } from '@tauri-apps/plugin-notification';
import { openUrl } from '@tauri-apps/plugin-opener';
import { relaunch } from '@tauri-apps/plugin-process';
import { check } from '@tauri-apps/plugin-updater';
import type { DesktopShell } from './desktop';

export const desktopPlugins: DesktopShell = {
  readAccountMembership: () => invoke('read_auth_account_membership'),
  writeAccountMembership: (accountIds) => invoke('write_auth_account_membership', { accountIds }),
  // The plugin answers null when there are no links; callers get an empty list instead.
  currentDeepLinks: async () => (await getCurrent()) ?? [],
  onDeepLinks: (listener) => onOpenUrl(listener),
  fetch: (input, init) => shellFetch(input, init),
  openUrlInDesktopShell: (url, application) => openUrl(url, application),
  isNotificationPermitted: () => isPermissionGranted(),
  requestNotificationPermission: () => requestPermission(),
  sendNotification: async (notification) => sendNotification(notification),
  checkForUpdate: async () => {
    const update = await check();
    // Null, for no update, passes through. Otherwise the plugin's object is reduced to what
    // `DesktopUpdate` names, with missing notes as an empty text.
    return (
      update && {
        currentVersion: update.currentVersion,
        version: update.version,
        notes: update.body ?? '',
        downloadAndInstall: (onProgress) => update.downloadAndInstall(onProgress),
      }
    );
  },
  relaunch: () => relaunch(),
  appVersion: () => getVersion(),
  // The event's own data is dropped, since the listener takes no argument.
  onCheckForUpdates: (listener) => listen('talvo://check-for-updates', () => listener()),
  // The payload's fields become the command's arguments themselves, not one nested object.
  saveExport: (payload) => invoke('save_page_export', { ...payload }),
};
