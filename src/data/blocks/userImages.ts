import { BackendClient } from '../../core/backend/BackendClient';
import { buildCoverUploadPath } from '../../shared/coverRules';
import { EditorImageValidationError, isImageFile } from './imageStorage';

/* The covers and icons that a person has uploaded: one folder for each person in each bucket. */

const SIGNED_SECONDS = 3600;

export const COVER_IMAGES = { bucket: 'cover_images', listLimit: 100, isPublic: true } as const;
export const ICON_IMAGES = { bucket: 'icons', listLimit: 50, isPublic: false } as const;

type ImageFolder = typeof COVER_IMAGES | typeof ICON_IMAGES;

/** The address to store in a page. A signed one is signed again wherever it is shown. */
async function addressOf({ bucket, isPublic }: ImageFolder, path: string): Promise<string> {
  const storage = BackendClient.storage.from(bucket);
  if (isPublic) return storage.getPublicUrl(path).data.publicUrl;
  const { data, error } = await storage.createSignedUrl(path, SIGNED_SECONDS);
  if (error) throw error;
  return data.signedUrl;
}

/** Gives the path at which the image is stored. */
export async function storeUserImage(folder: ImageFolder, userId: string, file: File): Promise<string> {
  if (!isImageFile(file)) throw new EditorImageValidationError(`"${file.name}" is not a supported image.`);
  const path = buildCoverUploadPath(userId, file.name);
  const { error } = await BackendClient.storage.from(folder.bucket).upload(path, file, { upsert: true });
  if (error && 'status' in error && error.status === 413) {
    throw new EditorImageValidationError(`"${file.name}" is too large. Choose a smaller image and try again.`);
  }
  if (error) throw error;
  return path;
}

export async function uploadUserImage(folder: ImageFolder, userId: string, file: File): Promise<string> {
  return addressOf(folder, await storeUserImage(folder, userId, file));
}

export interface UserImage {
  path: string;
  url: string;
}

/** Newest first. An image that cannot be signed is left out. */
export async function listUserImages(folder: ImageFolder, userId: string): Promise<UserImage[]> {
  const { data, error } = await BackendClient.storage
    .from(folder.bucket)
    .list(userId, { limit: folder.listLimit, offset: 0, sortBy: { column: 'created_at', order: 'desc' } });
  // Someone who has never uploaded has no folder.
  if (error?.message.includes('The resource was not found')) return [];
  if (error) throw error;
  const paths = data.map(({ name }) => `${userId}/${name}`);
  const results = await Promise.allSettled(paths.map(async (path) => ({ path, url: await addressOf(folder, path) })));
  return results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
}
