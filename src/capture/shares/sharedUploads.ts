/*
 * Uploads the files of a share to storage and returns their public URLs in the order of the share.
 * A check that no file lacks its data comes before the first upload, so an incomplete share fails
 * early. Then the files go up in small groups, each read from stored bytes, inline base64 or the
 * native cache. One time limit, which grows with the number of files, covers the whole run.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import { sharedFilesOf } from '../../core/shares/pendingShare';
import { sharedBytes } from '../../core/shares/sharedBytes';
import type { SharedFile, SharePayload } from '../../core/shares/shareTypes';
import { isStoredAlready } from '../../data/blocks/mediaStorage';
import { convertFileSrc } from '../../platform/shells';
import { chunksOf } from '../../shared/chunks';
import { generateUuid } from '../../shared/ids';
import { trimmedText } from '../../shared/json';
import { withTimeout } from '../../shared/withTimeout';
import { isImageType, mimeTypeOf, streamUrisOf } from './shareSummary';

export interface UploadedSharedFile {
  name: string;
  mimeType: string;
  url: string;
  path: string;
  size: number;
}

const SHARE_UPLOAD_CONCURRENCY = 3;
const EXTENSIONS = new Map([
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
]);

const hasData = (file: SharedFile) =>
  Boolean(trimmedText(file.dataBase64) || trimmedText(file.cachePath) || file.storedData);
/**
 * Each run of other characters becomes one hyphen, then hyphens at the ends go: "my photo (1).jpg"
 * gives "my-photo-1-.jpg". Only ASCII letters count as word characters, so a name wholly in
 * another script ends up empty and callers need a fallback.
 */
const sanitize = (text: string) =>
  text
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '');

/**
 * In milliseconds: 45 seconds plus 20 for each file, at most 5 minutes. Three files get 105,000;
 * twelve get 285,000, and from thirteen on the cap holds.
 */
export const shareSaveTimeLimit = (fileCount: number): number =>
  Math.min(300_000, 45_000 + Math.max(0, fileCount) * 20_000);

/** Gives a step of a save as long as the share's files may need. */
export function withSaveTimeout<Result>(step: Promise<Result>, label: string, share: SharePayload): Promise<Result> {
  const limit = shareSaveTimeLimit(sharedFilesOf(share).filter(hasData).length);
  return withTimeout(step, limit, `${label} timed out while saving. Check your connection and try again.`);
}

export async function readSharedFileBlob(file: SharedFile, share: SharePayload): Promise<Blob | null> {
  const type = mimeTypeOf(file, share);
  // Stored data takes precedence over inline base64. If the stored read gives nothing, the cache
  // path is tried next, not dataBase64.
  const base64 = trimmedText(file.storedData ? await sharedBytes.read(file.storedData.key) : file.dataBase64);
  if (base64) {
    const text = atob(base64);
    const bytes = new Uint8Array(text.length);
    // atob gives one character per byte, so each character code is the byte itself.
    for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
    return new Blob([bytes], { type });
  }
  if (!file.cachePath?.trim()) return null;
  const url = convertFileSrc(file.cachePath);
  if (!url) throw new Error('Native file bridge is unavailable for shared file uploads.');
  const reply = await fetch(url);
  if (!reply.ok) throw new Error(`Unable to read shared file from native cache (${reply.status}).`);
  const blob = await reply.blob();
  // A blob that came without a type is wrapped again to carry the one worked out from the file and
  // the share.
  return blob.type ? blob : new Blob([blob], { type });
}

/** A share is saved whole or not at all. */
function requireAllData(share: SharePayload): void {
  const files = sharedFilesOf(share);
  const withData = files.filter(hasData).length;
  // A URI that is listed twice counts as one stream, so a repeated entry does not look like a
  // missing file.
  const streams = new Set(streamUrisOf(share)).size;
  // Takes the larger of two counts, since a stream may have produced no file entry. A share of an
  // image type with 3 distinct streams but 2 files with data gives 3 images against 2, and is
  // refused.
  const images = Math.max(
    isImageType(share.mimeType) ? streams : 0,
    files.filter((file) => isImageType(mimeTypeOf(file, share))).length,
  );
  if (Number(share.failedImageCount) > 0 || images > withData) {
    throw new Error('Android could not read every shared image. Share the images again from the source app.');
  }
  if (Number(share.failedFileCount) > 0 || Math.max(streams, files.length) > withData) {
    throw new Error(
      'Android could not read every shared file. Keep this share open or share the files again from the source app.',
    );
  }
}

async function uploadFile(file: SharedFile, share: SharePayload, folder: string): Promise<UploadedSharedFile> {
  const mimeType = mimeTypeOf(file, share);
  const kind = isImageType(mimeType) ? 'image' : 'file';
  // The cut keeps the last 200 characters, so that an extension at the end survives. The last
  // fallback covers names of which sanitizing leaves nothing.
  const safeName = sanitize(file.name || share.title || 'android-share').slice(-200) || 'shared-image';
  const extension = safeName.includes('.') ? '' : `.${EXTENSIONS.get(mimeType) ?? 'bin'}`;
  const path = `${folder}/android-shares/${Date.now()}-${generateUuid()}-${safeName}${extension}`;
  const blob = await readSharedFileBlob(file, share);
  if (!blob?.size) throw new Error(`A shared ${kind} is empty or unavailable. Share it again from the source app.`);
  const bucket = BackendClient.storage.from('dorudu-reder-images');
  const { error } = await bucket.upload(path, blob, { contentType: mimeType, upsert: false });
  // The path holds a fresh UUID, so an object that is already there stems from this same upload
  // and counts as success.
  if (error && !isStoredAlready(error)) throw error;
  const url = bucket.getPublicUrl(path).data.publicUrl;
  if (!url)
    throw new Error(
      `The shared ${kind} uploaded but its saved link is unavailable. Keep this share open and try again.`,
    );
  return { name: file.name || safeName, mimeType, url, path, size: blob.size };
}

export async function uploadSharedFiles(share: SharePayload, userId: string): Promise<UploadedSharedFile[]> {
  requireAllData(share);
  const groups = chunksOf(sharedFilesOf(share), SHARE_UPLOAD_CONCURRENCY);
  const folder = sanitize(userId);
  // A share without files passes without a user id, since no path is built for it.
  if (groups.length > 0 && !folder) throw new Error('User is required to upload shared files.');
  const uploadAll = async () => {
    const uploads: UploadedSharedFile[] = [];
    // The next group starts only when the whole group before it is done. Promise.all keeps the
    // order of its input, so the uploads line up with the share's files; one failure rejects the
    // whole run.
    for (const group of groups)
      uploads.push(...(await Promise.all(group.map((file) => uploadFile(file, share, folder)))));
    return uploads;
  };
  return withSaveTimeout(uploadAll(), 'Shared file upload', share);
}
