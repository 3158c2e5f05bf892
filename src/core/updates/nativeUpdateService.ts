/*
 * Looks for releases through the desktop shell, installs them, and finds out at a later start
 * which version to confirm. An installation leaves a record in the local storage just before the
 * relaunch; the next start takes that record, or else compares the running version with the last
 * one seen. Outside the desktop shell the exported functions do nothing and report nothing.
 */
import { desktopShell } from '../../platform/desktop';
import { isDesktopShell } from '../../platform/shells';
import type { StopListening } from '../../platform/types';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { localStore } from '../safeStorage';

const SUCCESS_KEY = 'talvomindra.native-update.success';
const LAST_SEEN_KEY = 'talvomindra.native-update.last-seen-version';

export interface DownloadProgress {
  downloadedBytes: number;
  /** 0 while the size is not known. */
  totalBytes: number;
}

export interface DesktopUpdateOffer {
  currentVersion: string;
  latestVersion: string;
  /** Downloads and installs the release, then relaunches the app. */
  install(onProgress: (progress: DownloadProgress) => void): Promise<void>;
}

const warn = (text: string, detail: unknown) => logger.warn(`[nativeUpdateService] ${text}`, detail);

/**
 * Null stands both for "no desktop shell" and for "no newer release". A failed check rejects, and
 * the caller decides whether to show it.
 */
export async function checkForDesktopUpdate(): Promise<DesktopUpdateOffer | null> {
  if (!isDesktopShell()) return null;
  const shell = await desktopShell();
  const release = await shell.checkForUpdate();
  if (!release) return null;
  return {
    currentVersion: release.currentVersion,
    latestVersion: release.version,
    async install(onProgress) {
      // Both counts belong to one call, so a second attempt starts at zero again.
      let downloadedBytes = 0;
      let totalBytes = 0;
      await release.downloadAndInstall((step) => {
        // A missing or unreadable size becomes 0, meaning unknown. With a size of 10, a chunk of 3
        // reports 3 of 10; an event other than these two fills the count up to 10, but only where
        // the size is known.
        if (step.event === 'Started') totalBytes = Number(step.data.contentLength) || 0;
        else if (step.event === 'Progress') downloadedBytes += step.data.chunkLength || 0;
        else if (totalBytes > 0) downloadedBytes = totalBytes;
        onProgress({ downloadedBytes, totalBytes });
      });
      // Has to come before the relaunch, which ends this run of the app. If it cannot be stored,
      // the relaunch still goes on, and the next start can notice the update by comparing
      // versions.
      if (!localStore.setJson(SUCCESS_KEY, { version: release.version })) {
        warn('Could not store update completion state:', release.version);
      }
      await shell.relaunch();
    },
  };
}

/**
 * Where storage is blocked, merely reading the property can throw, hence the try around it.
 */
function canReachStorage(): boolean {
  try {
    return Boolean(window.localStorage);
  } catch (error) {
    warn('Could not access update completion storage:', error);
    return false;
  }
}

function takeInstalledVersion(): string | null {
  const stored = localStore.getText(SUCCESS_KEY);
  if (!stored) return null;
  const version = nonEmptyText(asRecord(localStore.getJson(SUCCESS_KEY)).version);
  // Removed before the version is judged, so a damaged record is logged once and does not come
  // back at the next start.
  localStore.remove(SUCCESS_KEY);
  if (!version) warn('Could not consume update completion state:', stored);
  return version;
}

async function readChangedVersion(): Promise<string | null> {
  try {
    const version = await (await desktopShell()).appVersion();
    // With nothing remembered, the comparison fails too, so a fresh installation is reported. Any
    // difference counts, also a change to an older version.
    return version === localStore.getText(LAST_SEEN_KEY) ? null : version;
  } catch (error) {
    warn('Could not compare the installed version:', error);
    return null;
  }
}

/** The version to confirm after an update or a fresh installation; each is reported once. */
export async function consumeUpdateCompletion(): Promise<{ version: string } | null> {
  if (!isDesktopShell()) return null;
  if (!canReachStorage()) return null;
  // The shell is asked for its version only if there is no usable record.
  const version = takeInstalledVersion() ?? (await readChangedVersion());
  if (!version) return null;
  // Needed after a record as well: without it the next call would find a changed version and
  // report the same one again.
  if (!localStore.setText(LAST_SEEN_KEY, version)) warn('Could not remember the installed version:', version);
  return { version };
}

export async function onDesktopUpdateMenuRequest(handler: () => void): Promise<StopListening> {
  return isDesktopShell() ? (await desktopShell()).onCheckForUpdates(handler) : () => {};
}
