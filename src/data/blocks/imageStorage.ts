/*
 * Checks an image file and uploads it under a random name in the user's folder. Type is checked
 * before size, and what passes goes to `uploadToUserFolder`, which puts the user id before the
 * path. Refusals have their own error class, so `getImageErrorMessage` shows their text and gives
 * the fallback for other errors.
 */
import { generateUuid } from '../../shared/ids';
import { uploadToUserFolder } from './mediaStorage';

export const MAX_EDITOR_IMAGE_BYTES = 10 * 1024 * 1024;
const IMAGE_BUCKET = 'dorudu-reder-images';

const IMAGE_MIME_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/avif': 'avif',
  'image/gif': 'gif',
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
};

export interface UploadedImage {
  filePath: string;
  /** The address to store; it opens only through `getSignedMediaUrl`. */
  url: string;
}

/** A refused image; the message is meant for the user. */
export class EditorImageValidationError extends Error {
  override name = 'EditorImageValidationError';
}

export const getImageErrorMessage = (error: unknown, fallback: string): string =>
  error instanceof EditorImageValidationError ? error.message : fallback;

export const isImageFile = (file: Pick<File, 'type'>): boolean => file.type.toLowerCase().startsWith('image/');

export function getImageFileExtension({ type, name }: Pick<File, 'type' | 'name'>): string {
  const own = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  // The reported type wins over the name: `a.png` of type `image/jpeg` gives `jpg`. For a type
  // outside the table, `scan.TIFF` gives `tiff`, and an ending with other characters gives `png`.
  return IMAGE_MIME_EXTENSIONS[type.toLowerCase()] ?? (/^[a-z0-9]{1,10}$/.test(own) ? own : 'png');
}

/** Stores an image in the signed-in user's folder. */
export async function uploadEditorImage(file: File): Promise<UploadedImage> {
  if (!isImageFile(file)) {
    throw new EditorImageValidationError(
      `Choose an image file. "${file.name || 'This file'}" is not a supported image.`,
    );
  }
  // A file of exactly 10,485,760 bytes still passes.
  if (file.size > MAX_EDITOR_IMAGE_BYTES) {
    throw new EditorImageValidationError(
      `"${file.name || 'This image'}" exceeds the 10 MB image limit. Choose a smaller image and try again.`,
    );
  }
  return uploadToUserFolder(IMAGE_BUCKET, `images/${generateUuid()}.${getImageFileExtension(file)}`, file, 'Image');
}
