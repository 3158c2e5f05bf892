import { ApiError, apiFetch } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { buildApiUrl } from '../../core/config';
import { createSharedRequest } from '../../core/sharedRequest';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import { generateUuid } from '../../shared/ids';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { saveAsWriter } from '../autosave/leaveGuard';

/** Where a stored address points. */
export interface StoredMediaLocation {
  bucketName: string;
  filePath: string;
}

export interface UploadedFile {
  filePath: string;
  /** The address to store; it opens only through `getSignedMediaUrl`. */
  url: string;
  name: string;
  size: number;
  mimeType: string;
}

export const MAX_EDITOR_FILE_BYTES = 100 * 1024 * 1024;
const FILE_BUCKET = 'media';
const SIGNED_SECONDS = 24 * 60 * 60;

/** A refused file; the message is meant for the user. */
export class EditorFileValidationError extends Error {
  override name = 'EditorFileValidationError';
}

export const getFileErrorMessage = (error: unknown, fallback: string): string =>
  error instanceof EditorFileValidationError ? error.message : fallback;

export function toSafeStorageFileName(name: string | null | undefined): string {
  const safe = (name ?? '').replace(/[^\w.-]/g, '_').replace(/^\.+/, '');
  return safe.slice(-120) || 'file';
}

const locationOf = (bucketName: string, path: string): StoredMediaLocation | null => {
  const filePath = path.replace(/^object\//, '');
  return bucketName && filePath ? { bucketName, filePath } : null;
};

/** The bucket and path in an address of the hosted storage. */
export function parseStorageObjectUrl(url: URL): StoredMediaLocation | null {
  const [, rest] = url.pathname.split('/storage/v1/object/');
  const [mode = '', bucket = '', ...path] = (rest ?? '').split('/').filter(Boolean);
  if (!['public', 'sign', 'authenticated'].includes(mode)) return null;
  return locationOf(decodeURIComponent(bucket), decodeURIComponent(path.join('/')));
}

/** The file that a stored address means, whatever server it was stored through; null for addresses elsewhere. */
export function resolveStoredMediaLocation(address: unknown): StoredMediaLocation | null {
  if (typeof address !== 'string' || !address) return null;
  try {
    const url = new URL(address, window.location.origin);
    const bucket = /\/api\/platform\/storage\/([^/]+)\/view$/.exec(url.pathname)?.[1];
    if (!bucket) return parseStorageObjectUrl(url);
    return locationOf(decodeURIComponent(bucket), url.searchParams.get('path') ?? '');
  } catch {
    return null;
  }
}

async function requestSignedStorageUrl(
  { bucketName, filePath }: StoredMediaLocation,
  expiresIn: number,
): Promise<string> {
  const reply = await apiFetch(`/platform/storage/${encodeURIComponent(bucketName)}/signed-url`, {
    method: 'POST',
    body: { filePath, path: filePath, expiresIn },
    noSessionMessage: 'Your session has expired. Sign in again to load this image.',
  });
  const body: unknown = await reply.json().catch(() => null);
  const signedUrl = nonEmptyText(asRecord(asRecord(body).data).signedUrl);
  if (!reply.ok || !signedUrl)
    throw new ApiError(`Secure image request failed with status ${reply.status}.`, reply.status);
  return signedUrl;
}

/** A newly signed address of a stored file, from the storage or else from the REST API. */
export async function signStoredMedia(location: StoredMediaLocation, seconds = SIGNED_SECONDS): Promise<string> {
  const { data, error } = await BackendClient.storage
    .from(location.bucketName)
    .createSignedUrl(location.filePath, seconds);
  if (data?.signedUrl) return data.signedUrl;
  logger.warn('Failed to create signed image URL:', error);
  return requestSignedStorageUrl(location, seconds);
}

const signedAddresses = createSharedRequest({
  // Pages stay open for long: an address is signed again well before it expires.
  lifetime: (SIGNED_SECONDS / 2) * 1000,
  load: (location: StoredMediaLocation) => signStoredMedia(location),
});

/** Other sites may run the same storage: what they publish opens as it is, unless its file has moved to this server. */
export const isPublicElsewhere = (address: string | undefined): boolean =>
  URL.canParse(address ?? '') &&
  new URL(address ?? '').origin !== window.location.origin &&
  /^https:.*\/storage\/v1\/object\/public\//.test(address ?? '');

/** An address that opens without signing in, for a day; addresses elsewhere stay as they are. */
export async function getSignedMediaUrl(address: string, { fresh = false } = {}): Promise<string> {
  const location = resolveStoredMediaLocation(address);
  if (!location) return address;
  try {
    return await (fresh ? signedAddresses.refresh(location) : signedAddresses.get(location));
  } catch (error) {
    if (isPublicElsewhere(address)) return address;
    throw error;
  }
}

/** How long an opened page has for what is in sight. */
const SIGN_AHEAD_AFTER_MS = 1500;
let unsigned: string[] = [];

/**
 * Soon signs a file that is not shown yet, many in a request, so that `peekSignedMediaUrl` knows it. What fails here is
 * signed again when it is shown.
 */
export function signAhead(address: string): void {
  if (unsigned.push(address) === 1) setTimeout(signWaiting, SIGN_AHEAD_AFTER_MS);
}

async function signWaiting(): Promise<void> {
  const locations = unsigned.flatMap((address) => {
    const location = resolveStoredMediaLocation(address);
    return location && !signedAddresses.peek(location) ? [location] : [];
  });
  unsigned = [];
  for (const bucketName of new Set(locations.map((location) => location.bucketName))) {
    const paths = locations.filter((location) => location.bucketName === bucketName).map(({ filePath }) => filePath);
    for (const group of chunksOf(paths, IDS_PER_REQUEST)) {
      const { data } = await BackendClient.storage.from(bucketName).createSignedUrls(group, SIGNED_SECONDS);
      for (const { path: filePath, signedUrl } of data ?? []) {
        if (filePath && signedUrl) signedAddresses.set(signedUrl, { bucketName, filePath });
      }
    }
  }
}

/** What `getSignedMediaUrl` gives, where that is known without a request. */
export function peekSignedMediaUrl(address: string): string | undefined {
  const location = resolveStoredMediaLocation(address);
  return location ? signedAddresses.peek(location) : address;
}

/**
 * Browsers send a request again when its reply gets lost. What then stands at a path that was made for one upload is that
 * upload.
 */
export const isStoredAlready = (error: object): boolean => 'statusCode' in error && error.statusCode === '409';

/** Uploads below the signed-in user's folder. The returned `url` is the one to store: it holds no signature. */
export const uploadToUserFolder = (bucket: string, path: string, file: File, kind: 'File' | 'Image') =>
  saveAsWriter(async () => {
    const { data } = await BackendClient.auth.getSession({ refreshIfNeeded: true });
    const userId = data.session?.user.id.trim();
    if (!userId) throw new Error(`Your session is not ready. Sign in again before uploading ${kind.toLowerCase()}s.`);
    const filePath = `${userId}/${path}`;
    const contentType = file.type || 'application/octet-stream';
    const { error } = await BackendClient.storage.from(bucket).upload(filePath, file, { contentType, upsert: false });
    if (error && !isStoredAlready(error)) throw new Error(error.message || `${kind} upload failed`);
    return { filePath, url: storedMediaAddress(bucket, filePath) };
  });

export const storedMediaAddress = (bucket: string, filePath: string): string =>
  buildApiUrl(`/platform/storage/${bucket}/view?path=${encodeURIComponent(filePath)}`);

/** Stores a file in the signed-in user's folder. */
export async function uploadEditorFile(file: File): Promise<UploadedFile> {
  const quoted = `"${file.name || 'This file'}"`;
  if (file.size === 0) {
    throw new EditorFileValidationError(`${quoted} is empty. Choose a file that has content.`);
  }
  if (file.size > MAX_EDITOR_FILE_BYTES) {
    const advice = 'Choose a smaller file or compress it first.';
    throw new EditorFileValidationError(`${quoted} exceeds the 100 MB file limit. ${advice}`);
  }
  const path = `${generateUuid()}-${toSafeStorageFileName(file.name)}`;
  const stored = await uploadToUserFolder(FILE_BUCKET, path, file, 'File');
  return {
    ...stored,
    name: file.name || 'Attached file',
    size: file.size,
    mimeType: file.type || 'application/octet-stream',
  };
}
