/*
 * Turns files values stored in many forms into uniform items with a name, a type and links to
 * show, open and save. `normalizeMediaList` wraps a single value and hands each entry to
 * `normalizeMediaItem`, which gets its link from `extractMediaUrl` and, unless a known type is
 * stored, its type from `detectMediaType`. The cover helpers work on the stored value directly,
 * without normalizing it first. No state is kept, and changes come back as new lists, so the
 * caller has to store the result.
 */
import type { JsonRecord, MediaItem, MediaType } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { moveItem, slugify } from './options';

export const IMAGE_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.bmp', '.avif'] as const;
export const VIDEO_EXTENSIONS = ['.mp4', '.webm', '.mov', '.m4v', '.ogv'] as const;
export const AUDIO_EXTENSIONS = ['.mp3', '.wav', '.m4a', '.aac', '.ogg', '.flac'] as const;
export const PDF_EXTENSIONS = ['.pdf'] as const;

/**
 * The order decides: with both `url` and `signedUrl` usable, `url` is the one to open, while
 * `download_url` prefers the signed one.
 */
const LINK_KEYS = ['url', 'signedUrl', 'signed_url', 'publicUrl', 'public_url', 'file_url', 'src', 'href'];

/** A text that is safe to open: stored values may hold any scheme. */
function usableLink(value: unknown): string | null {
  const link = typeof value === 'string' ? value.trim() : '';
  // The scheme must stand at the very start, which is why the text is trimmed before. A relative
  // path such as "docs/plan.txt" gives null, as does "javascript:" or a data address that is no
  // image.
  return /^(?:https?:\/\/|data:image\/)/i.test(link) ? link : null;
}

/**
 * A key with an unusable link does not end the search; a later key can still supply one.
 */
function firstUsable(record: JsonRecord, ...keys: string[]): string | null {
  for (const key of keys) {
    const link = usableLink(record[key]);
    if (link) return link;
  }
  return null;
}

/** The first usable link in any stored file value. */
export function extractMediaUrl(value: unknown): string | null {
  if (Array.isArray(value)) return firstLink(value);
  if (!isRecord(value)) return usableLink(value);
  const { file, external } = value;
  const nested = [file, external].map((member) => (isRecord(member) ? member.url : null));
  // The record's own keys come before the nested objects, so { url: A, file: { url: B } } gives A
  // if both are usable.
  return firstLink([...LINK_KEYS.map((key) => value[key]), ...nested]);
}

/**
 * Calls back into `extractMediaUrl` for each value, so lists and records inside a list are
 * searched to their depth before the next entry is tried.
 */
function firstLink(values: readonly unknown[]): string | null {
  for (const value of values) {
    const link = extractMediaUrl(value);
    if (link) return link;
  }
  return null;
}

function parseUrl(link: string): URL | null {
  return URL.canParse(link) ? new URL(link) : null;
}

/** The player page of a video link, for a frame. */
export function getVideoEmbedUrl(link: string | null | undefined): string | null {
  const url = link ? parseUrl(link) : null;
  if (!url) return null;
  // Dropping empty parts makes "/" an empty list, so the id is undefined and `player` gives null.
  const segments = url.pathname.split('/').filter(Boolean);
  // Decoding first keeps an escaped id from being escaped twice: "ab%2Fc" becomes "ab/c" and then
  // "ab%2Fc" again, not "ab%252Fc". Encoding keeps a slash or quote in the id from changing the
  // address around it.
  const player = (base: string, id: string | undefined) => (id ? base + encodeURIComponent(decode(id)) : null);
  switch (url.hostname.replace(/^www\./, '')) {
    case 'youtu.be':
      return player('https://www.youtube.com/embed/', segments[0]);
    case 'youtube.com':
    case 'm.youtube.com':
      // An address without `v`, such as "/embed/abc", carries the id as its last part. `||` also
      // passes over an empty `v`.
      return player('https://www.youtube.com/embed/', url.searchParams.get('v') || segments.at(-1));
    case 'vimeo.com':
      return player('https://player.vimeo.com/video/', segments[0]);
    default:
      return null;
  }
}

/**
 * `decodeURIComponent` throws on a broken escape such as the one in "100%.png"; such a text is
 * kept as it stands.
 */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const MIME_FAMILIES = ['image', 'video', 'audio'] as const;
const EXTENSIONS: ReadonlyArray<[MediaType, readonly string[]]> = [
  ['image', IMAGE_EXTENSIONS],
  ['video', VIDEO_EXTENSIONS],
  ['audio', AUDIO_EXTENSIONS],
  ['pdf', PDF_EXTENSIONS],
];

export function detectMediaType(value: unknown, link: string | null): MediaType {
  // Comes before the MIME type, so a link to a known video page is an embed whatever type is
  // stored beside it.
  if (getVideoEmbedUrl(link)) return 'embed';
  const record = isRecord(value) ? value : {};
  const mime = firstText(record, 'mime_type', 'mimeType', 'content_type', 'contentType').toLowerCase();
  const family = MIME_FAMILIES.find((name) => mime.startsWith(`${name}/`));
  if (family) return family;
  if (mime === 'application/pdf') return 'pdf';
  // Stands after the MIME checks, so an entry without a usable link can still get its type from
  // them.
  if (!link) return 'unknown';
  if (/^data:image\//i.test(link)) return 'image';
  const path = link.toLowerCase().split('?')[0]?.split('#')[0] ?? '';
  return EXTENSIONS.find(([, endings]) => endings.some((ending) => path.endsWith(ending)))?.[0] ?? 'file';
}

const MEDIA_TYPES: readonly MediaType[] = ['image', 'video', 'audio', 'pdf', 'embed', 'file', 'unknown'];

/**
 * An empty text counts as missing and the next key is tried. A number is taken as text, so an id
 * of 0 becomes "0" and is kept.
 */
function firstText(record: JsonRecord, ...keys: string[]): string {
  for (const key of keys) {
    const value = record[key];
    if (typeof value === 'string' && value !== '') return value;
    if (typeof value === 'number') return String(value);
  }
  return '';
}

/** The last part of a link's path as a file name. */
function nameFromLink(link: string): string {
  // A text that is no full URL is split itself, so "docs/plan.txt" still gives "plan.txt".
  return decode((parseUrl(link)?.pathname ?? link).split('/').filter(Boolean).at(-1) ?? '');
}

/** One entry of a files value, in whatever form it was stored, with a name and the links to show, open and save it. */
export function normalizeMediaItem(value: unknown, index = 0): MediaItem {
  const record = isRecord(value) ? value : {};
  const url = extractMediaUrl(value);
  const file = isRecord(record.file) ? record.file : {};
  const storedName = firstText(record, 'name', 'title', 'filename', 'file_name') || firstText(file, 'name');
  // A bare text gives its name even when it is no usable link and `url` is null.
  const linkName = nameFromLink(typeof value === 'string' ? value.trim() : (url ?? ''));
  const name = storedName || linkName || `File ${index + 1}`;
  const storedType = firstText(record, 'media_type', 'mediaType');
  // A stored type counts only if it is one of `MEDIA_TYPES`; any other text falls back to
  // detection.
  const type = MEDIA_TYPES.find((known) => known === storedType) ?? detectMediaType(value, url);
  // An iframe executes what it loads, so only web URLs are allowed.
  const embedUrl =
    [record.embed_url, record.embedUrl].map(usableLink).find((link) => link && !/^data:/i.test(link)) ??
    getVideoEmbedUrl(url);
  // For these types the file's own link can serve as the preview when none is stored. The others
  // fall back to the player page, or to null.
  const isShown = type === 'image' || type === 'video' || type === 'audio' || type === 'pdf';
  return {
    ...record,
    id:
      firstText(record, 'id', 'media_id', 'file_id', 'storage_id', '$id') ||
      `media_${slugify(url ?? name) || index + 1}`,
    name,
    url,
    media_type: type,
    embed_url: embedUrl,
    preview_url:
      firstUsable(record, 'preview_url', 'previewUrl', 'thumbnail_url', 'thumbnailUrl') ??
      (isShown ? url : null) ??
      embedUrl,
    download_url: firstUsable(record, 'download_url', 'downloadUrl', 'signedUrl', 'signed_url') ?? url,
    source: firstText(record, 'source') || (record.external || record.type === 'external' ? 'external' : 'file'),
  };
}

export function normalizeMediaList(value: unknown): MediaItem[] {
  // Only a missing value gives an empty list. A null inside a list stays as an entry, "File 1" at
  // the first place, so that places match the stored list.
  if (value === null || value === undefined || value === '') return [];
  return (Array.isArray(value) ? value : [value]).map((entry, index) => normalizeMediaItem(entry, index));
}

export function moveMediaItem(value: unknown, from: number, to: number): MediaItem[] {
  return moveItem(normalizeMediaList(value), from, to);
}

/**
 * An entry stored without an id gets one made from its link or name, so `mediaId` has to come from
 * the normalized item, not from the stored entry.
 */
export function removeMediaItem(value: unknown, mediaId: string): MediaItem[] {
  return normalizeMediaList(value).filter((item) => item.id !== mediaId);
}

/**
 * Sorted as 1 or 0. `toSorted` is stable, so pictures keep their order among themselves, and so do
 * the other files.
 */
const isPicture = (file: unknown) => detectMediaType(file, extractMediaUrl(file)) === 'image';

/** Cards show the first file, which must not hide the pictures behind it when it is none itself. */
export const withPicturesFirst = (value: unknown): unknown =>
  Array.isArray(value) ? value.toSorted((a, b) => Number(isPicture(b)) - Number(isPicture(a))) : value;

/** The picture that a card shows for a files value. */
export function getCoverImageUrl(value: unknown): string | null {
  // Takes the first usable link of whatever type; a list has to pass through `withPicturesFirst`
  // beforehand for a picture to win over a document.
  return extractMediaUrl(value);
}

export function getCoverAltText(value: unknown, fallback = 'Cover'): string {
  const records = (Array.isArray(value) ? value : [value]).filter(isRecord);
  const name = records.map((record) => firstText(record, 'name', 'title')).find(Boolean);
  // A bare text describes itself; one of blanks only is trimmed to nothing and gives way to the
  // fallback.
  return name || (typeof value === 'string' && value.trim()) || fallback;
}
