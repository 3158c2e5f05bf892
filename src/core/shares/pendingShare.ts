// The one share that is not saved yet, kept on the device across restarts and sign-ins.
import { onShare, takePendingShare } from '../../platform/shareIntake';
import { generateUuid } from '../../shared/ids';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { localStore } from '../safeStorage';
import { sharedBytes } from './sharedBytes';
import type { SharedFile, SharePayload } from './shareTypes';

const STORAGE_KEY = 'talvomindra.pendingNativeShare';
/** Files with more characters than this go to the browser's database. */
const LARGEST_INLINE_DATA = 100_000;

/** Returning false refuses the share. */
type ShareReceiver = (share: SharePayload) => unknown;

export const sharedFilesOf = ({ sharedFiles }: SharePayload): SharedFile[] =>
  Array.isArray(sharedFiles) ? sharedFiles.filter(isPlainRecord) : [];

function readStoredShare(): SharePayload | null {
  const stored = localStore.getJson(STORAGE_KEY);
  if (isPlainRecord(stored)) return stored;
  localStore.remove(STORAGE_KEY);
  return null;
}

/** The key of each file whose bytes have been written, so that storing the share again does not write them again. */
const keyOfFile = new WeakMap<SharedFile, { key: string; written: Promise<unknown> }>();
const removedKeys = new Set<string>();

const keysOf = (share: SharePayload) =>
  sharedFilesOf(share).flatMap((file) => file.storedData?.key ?? keyOfFile.get(file)?.key ?? []);
const storedKeys = () => keysOf(readStoredShare() ?? {});

function removeBytes(keys: string[]): void {
  for (const key of keys) {
    removedKeys.add(key);
    sharedBytes.remove(key).catch((error: unknown) => logger.warn('A shared file stays on this device:', error));
  }
}

/** Frees the stored files of a share that `successor` takes the place of, except those that it has too. */
export function removeReplacedFiles(share: SharePayload, successor: SharePayload): void {
  const kept = keysOf(successor);
  removeBytes(keysOf(share).filter((key) => !kept.includes(key)));
}

/** A share as local storage holds it: its large files are written to the browser's database, and named by their keys. */
export function toStoredShare(share: SharePayload): { stored: SharePayload; writes: Promise<unknown>[] } {
  const writes: Promise<unknown>[] = [];
  const toStored = (file: SharedFile): SharedFile => {
    const { dataBase64 = '', ...rest } = file;
    if (dataBase64.length <= LARGEST_INLINE_DATA) return file;
    let entry = keyOfFile.get(file);
    if (!entry || removedKeys.has(entry.key)) {
      const key = generateUuid();
      entry = { key, written: sharedBytes.write(key, dataBase64) };
      entry.written.catch((error: unknown) => {
        logger.warn('A shared file could not be stored:', error);
        removedKeys.add(key);
      });
      keyOfFile.set(file, entry);
    }
    writes.push(entry.written);
    return { ...rest, storedData: { key: entry.key, length: dataBase64.length } };
  };
  return { stored: share.sharedFiles ? { ...share, sharedFiles: sharedFilesOf(share).map(toStored) } : share, writes };
}

/** Resolves to whether the whole share is stored. A small share is stored before this returns. */
export async function persistPendingShare(share: SharePayload): Promise<boolean> {
  const before = readStoredShare() ?? {};
  const { stored, writes } = toStoredShare(share);
  const isStored = localStore.setJson(STORAGE_KEY, stored);
  if (isStored) removeReplacedFiles(before, stored);
  return (await Promise.allSettled(writes)).every(({ status }) => status === 'fulfilled') && isStored;
}

export function clearPendingAndroidShare(): void {
  takePendingShare();
  removeBytes(storedKeys());
  localStore.remove(STORAGE_KEY);
}

/** Moves a share that is still waiting in the window to storage, so that it survives the sign-in. */
export async function stashPendingAndroidShare(): Promise<void> {
  const share = window.__talvoMindraPendingAndroidShare;
  // Kept in the window when storage refuses it: a share is lost only if the app closes first.
  if (share && (await persistPendingShare(share)) && window.__talvoMindraPendingAndroidShare === share)
    takePendingShare();
}

function deliver(share: SharePayload, onShareReceived: ShareReceiver): boolean {
  if (onShareReceived(share) === false) return false;
  void persistPendingShare(share);
  return true;
}

/** Delivers the share that the shell left in the window, else the stored one; returns whether one was accepted. */
export function consumePendingAndroidShare(onShareReceived: ShareReceiver): boolean {
  const fresh = takePendingShare();
  if (fresh) return deliver(fresh, onShareReceived);
  const stored = readStoredShare();
  return stored !== null && onShareReceived(stored) !== false;
}

export function listenForAndroidShares(onShareReceived: ShareReceiver): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const consume = () => consumePendingAndroidShare(onShareReceived);
  const stopEvents = onShare((share) => {
    takePendingShare();
    deliver(share ?? {}, onShareReceived);
  });
  window.addEventListener('focus', consume, { signal });
  window.addEventListener('pageshow', consume, { signal });
  document.addEventListener('visibilitychange', () => document.visibilityState !== 'hidden' && consume(), { signal });
  consume();
  return () => {
    stopEvents();
    listening.abort();
  };
}
