import { sharedFilesOf } from '../../core/shares/pendingShare';
import type { SharePayload } from '../../core/shares/shareTypes';
import { isPlainRecord } from '../../shared/json';

const REPLAY_MS = 60_000;

/** When each share was saved: the shell delivers a share again on its own. */
const recentlySaved = new Map<string, number>();

export function buildShareFingerprint(share: SharePayload): string {
  if (!isPlainRecord(share)) return '';
  return JSON.stringify({
    title: share.title || '',
    text: share.text || '',
    url: share.url || '',
    mimeType: share.mimeType || '',
    streamUris: Array.isArray(share.streamUris) ? share.streamUris : [],
    sharedFiles: sharedFilesOf(share).map((file) => ({
      name: file.name || '',
      mimeType: file.mimeType || '',
      uri: file.uri || '',
      cachePath: file.cachePath || '',
      dataLength: file.dataBase64?.length ?? file.storedData?.length ?? 0,
    })),
  });
}

export function rememberShareFingerprint(fingerprint: string): void {
  recentlySaved.set(fingerprint, Date.now());
}

/** Whether a share is new: neither one of those in hand, nor saved within the last minute. */
export function shouldAcceptSharePayload(share: SharePayload, inHand: ReadonlySet<string>): boolean {
  const fingerprint = buildShareFingerprint(share);
  for (const [saved, time] of recentlySaved) if (Date.now() - time > REPLAY_MS) recentlySaved.delete(saved);
  return fingerprint !== '' && !inHand.has(fingerprint) && !recentlySaved.has(fingerprint);
}
