/*
 * Reads what an image block shows, and builds such blocks from files or web addresses. Properties
 * are checked as they are read, since they may lack a field or hold another type. What the
 * builders record serves the readers later: the source name can become the alternative text, and
 * the ratio gives the block its size before the image loads.
 */
import { isImageFile } from '../../data/blocks/imageStorage';
import { isBareImageName } from '../../shared/blockContent';
import { createBlockOfType } from '../../shared/blocks/blocks';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { EditorBlock, JsonRecord } from '../../shared/records';
import { runText } from '../../shared/textRuns';
import { decodeSegment } from './attachments';

export const DEFAULT_IMAGE_WIDTH = 640;
export const MIN_IMAGE_WIDTH = 160;
export const MAX_IMAGE_WIDTH = 1200;

/**
 * For a number the minimum is applied last and wins over a narrow room: 900 within 100 gives 160.
 * What is not a number gets the default, but null converts to 0 and gives 160.
 */
export function clampImageWidth(value: unknown, maxWidth = MAX_IMAGE_WIDTH): number {
  const width = Number(value);
  if (!Number.isFinite(width)) return Math.min(DEFAULT_IMAGE_WIDTH, maxWidth);
  return Math.max(MIN_IMAGE_WIDTH, Math.min(Math.round(width), Math.round(maxWidth)));
}

/** Shares from a phone store the file's name as the text; that is no caption. */
export function getImageCaption(block: EditorBlock): string {
  const text = runText(block.children?.[0]);
  const { source, sourceName, altText, mimeType, caption } = asRecord(block.properties);
  const isSharedName = source === 'android_share' && text === (sourceName || altText);
  // The text must match the recorded caption and a type must be recorded too. A "cat.png" with
  // neither stays a caption.
  const isStoredName = Boolean(mimeType) && text === caption && isBareImageName(text);
  return isSharedName || isStoredName ? '' : text;
}

/**
 * A file name that getImageCaption suppresses can still serve here: "cat.HEIC" gives an empty
 * caption but remains the alternative text.
 */
export function getImageAltText(block: EditorBlock, caption = getImageCaption(block)): string {
  const { altText, sourceName } = asRecord(block.properties);
  const text = runText(block.children?.[0]);
  return caption || nonEmptyText(altText) || nonEmptyText(sourceName) || (isBareImageName(text) ? text : 'Image');
}

/** Width over height, where it was recorded: the block then has its final size before the image arrives. */
export function getImageAspectRatio(block: EditorBlock): number | null {
  const { aspectRatio } = asRecord(block.properties);
  return typeof aspectRatio === 'number' && aspectRatio > 0 ? aspectRatio : null;
}

export function collectImageFiles(transfer: Pick<DataTransfer, 'items' | 'files'> | null): File[] {
  if (!transfer) return [];
  // The set drops repeated File objects.
  const images = (files: Array<File | null>) => [...new Set(files)].filter((file) => file !== null).filter(isImageFile);
  const fromItems = images([...transfer.items].map((item) => (item.kind === 'file' ? item.getAsFile() : null)));
  // The two lists are not merged, as both can name the same files through different objects.
  return fromItems.length > 0 ? fromItems : images([...transfer.files]);
}

export function getDroppedWebUrl(transfer: Pick<DataTransfer, 'getData'>): string | null {
  const lines = transfer.getData('text/uri-list').split(/\r?\n/);
  // Comment lines of the list start with "#" and fail the test of the scheme. The first valid web
  // address wins.
  const address = lines.map((line) => line.trim()).find((line) => /^https?:/i.test(line) && URL.canParse(line));
  return address ? new URL(address).href : null;
}

const imageBlock = (url: string, properties: JsonRecord): EditorBlock => ({
  ...createBlockOfType('image'),
  url,
  properties,
});

const uploadedImageBlock =
  (source: string, fallbackName: string) => (file: File, url: string, aspectRatio: number | null) =>
    imageBlock(url, {
      source,
      sourceName: file.name.trim() || fallbackName,
      mimeType: file.type || 'image/png',
      ...(aspectRatio !== null && { aspectRatio }),
    });

export const createPastedImageBlock = uploadedImageBlock('clipboard', 'Pasted image');
export const createDroppedImageBlock = uploadedImageBlock('drop', 'Dropped image');

export function createImageBlockFromUrl(address: string): EditorBlock {
  const { href, pathname, hostname } = new URL(address);
  // The last segment that is not empty names the image, so "/a/cat.png/" gives "cat.png". An
  // address without a path is named after its host.
  const name = decodeSegment(pathname.split('/').findLast(Boolean) ?? '');
  return imageBlock(href, { source: 'drop-url', sourceName: name || hostname || 'External image' });
}

/**
 * Sizes are 0 until an image has loaded, or if it failed, which gives null. 1000 by 300 is
 * recorded as 3.3333.
 */
export const measureRatio = ({ naturalWidth, naturalHeight }: HTMLImageElement): number | null =>
  naturalWidth && naturalHeight ? Number((naturalWidth / naturalHeight).toPrecision(5)) : null;

/** The proportions of an image file, when the browser can read them. */
export async function readAspectRatio(file: Blob): Promise<number | null> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  // An error resolves as well, so an unreadable file ends as null and not as a rejection. The
  // object URL must last until then.
  await new Promise((resolve) => Object.assign(image, { onload: resolve, onerror: resolve }));
  URL.revokeObjectURL(image.src);
  return measureRatio(image);
}
