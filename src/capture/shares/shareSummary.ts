/*
 * Turns a raw share into what the dialog can show: a label with an icon, a preview line, a link,
 * file names and an image source. A share may carry its files as stream URIs, as file records or
 * as both, so the functions here look at both forms. summarizeSharePayload combines the smaller
 * helpers, which are also exported in part for use while saving.
 */
import { FileImage, Files, Image, Link, type LucideIcon, Type } from 'lucide-react';
import { sharedFilesOf } from '../../core/shares/pendingShare';
import type { SharedFile, SharePayload } from '../../core/shares/shareTypes';
import { convertFileSrc } from '../../platform/shells';
import { trimmedText } from '../../shared/json';

export interface ShareSummary {
  label: string;
  Icon: LucideIcon;
  preview: string;
  url: string;
  fileNames: string[];
  inlineImageSrc: string | null;
}

export const isImageType = (mimeType: string | undefined): boolean => mimeType?.startsWith('image/') ?? false;
/**
 * The file's own type wins over the share's, and the generic binary type is the last resort.
 */
export const mimeTypeOf = (file: SharedFile, share: SharePayload): string =>
  file.mimeType || share.mimeType || 'application/octet-stream';
export const streamUrisOf = ({ streamUris }: SharePayload): string[] =>
  Array.isArray(streamUris) ? streamUris.map(trimmedText).filter(Boolean) : [];

const countFiles = (count: number) => `${count} shared ${count === 1 ? 'file' : 'files'}`;

export const getShareTitle = (share: SharePayload): string => trimmedText(share.title) || 'Shared from Android';

/**
 * The first non-empty source wins: text, link, file count, then a fixed phrase. Two streams of
 * type application/pdf give "2 shared files (application/pdf)".
 */
export function describeShareText(share: SharePayload): string {
  const streams = streamUrisOf(share).length;
  const files = streams > 0 && countFiles(streams) + (share.mimeType ? ` (${share.mimeType})` : '');
  return trimmedText(share.text) || trimmedText(share.url) || files || 'Android share';
}

/**
 * The order of the tests matters. Images mixed with other files are caught first, so one image and
 * one PDF give "Files" rather than "Image".
 */
function kindOf(share: SharePayload, files: number, images: number): [label: string, Icon: LucideIcon] {
  const hasLink = trimmedText(share.url) !== '';
  const streams = streamUrisOf(share).length;
  const isImage = images > 0 || isImageType(share.mimeType);
  if (images > 0 && files > images) return [hasLink ? 'Link + files' : 'Files', Files];
  if (hasLink) return isImage ? ['Link + image', FileImage] : ['Link', Link];
  if (isImage) return [images > 1 || streams > 1 ? 'Images' : 'Image', Image];
  // The larger count is used, not the sum: two streams and two file records read as "2 shared
  // files".
  if (files + streams > 0) return [countFiles(Math.max(files, streams)), Files];
  return [trimmedText(share.text) ? 'Text' : 'Shared item', Type];
}

/**
 * Embedded data is preferred to the cached file, which must be converted to an address that the
 * web view can load.
 */
function inlineSource(file: SharedFile, share: SharePayload): string | null {
  if (trimmedText(file.dataBase64)) return `data:${mimeTypeOf(file, share)};base64,${file.dataBase64}`;
  return file.cachePath?.trim() ? convertFileSrc(file.cachePath) : null;
}

export function summarizeSharePayload(share: SharePayload): ShareSummary {
  const files = sharedFilesOf(share);
  const images = files.filter((file) => isImageType(mimeTypeOf(file, share)));
  const [label, Icon] = kindOf(share, files.length, images.length);
  // Takes the first image that has a source, so one without data or a cache path does not hide a
  // later one.
  const shown = images.find(({ dataBase64, cachePath }) => trimmedText(dataBase64) || trimmedText(cachePath));
  return {
    label,
    Icon,
    preview: describeShareText(share),
    url: trimmedText(share.url),
    fileNames: files.map(({ name }) => trimmedText(name)).filter(Boolean),
    inlineImageSrc: shown ? inlineSource(shown, share) : null,
  };
}
