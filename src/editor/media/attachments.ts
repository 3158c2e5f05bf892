/*
 * Works out what a file block shows about its file: name, type label, size and description. These
 * values can stand on the block or in its properties, so each reader checks both places in its own
 * order. Absent or wrongly typed values end in a default, an empty string or null instead of an
 * error.
 */
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';

export const DEFAULT_ATTACHMENT_NAME = 'Attached file';
export const MAX_FILE_DESCRIPTION_LENGTH = 500;

/**
 * The lookahead requires something after the prefix, so a name that is nothing but a UUID and a
 * hyphen is kept whole.
 */
const UUID_PREFIX = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}-(?=.)/i;
/**
 * Lets relative paths parse as URLs; the host never reaches the result.
 */
const PLACEHOLDER_BASE = 'https://files.invalid';

/**
 * Picks the first string that is not blank, trimmed; values of other types count as blank.
 */
const firstText = (...values: unknown[]): string =>
  values.map((value) => (typeof value === 'string' ? value.trim() : '')).find(Boolean) ?? '';

/** A path segment as people read it; one with a malformed escape stays as it is. */
export function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function fileNameFromUrl(address: unknown): string {
  const text = firstText(address);
  if (!text || !URL.canParse(text, PLACEHOLDER_BASE)) return '';
  const { searchParams, pathname } = new URL(text, PLACEHOLDER_BASE);
  // A "path" parameter goes before the URL's own path, and empty segments are passed over, so a
  // trailing slash does no harm. "/files/my%20plan.pdf" ends up as "my plan.pdf".
  const last = (searchParams.get('path') ?? pathname).split('/').findLast(Boolean) ?? '';
  return decodeSegment(last).trim().replace(UUID_PREFIX, '');
}

export function getFileBlockName(block: EditorBlock): string {
  const { sourceName, name, url } = asRecord(block.properties);
  return firstText(block.name, sourceName, name, fileNameFromUrl(block.url ?? url), DEFAULT_ATTACHMENT_NAME);
}

export function getFileTypeLabel(block: EditorBlock, name: string): string {
  const extension = /\.([a-z0-9]{1,8})$/i.exec(name)?.[1];
  // "image/svg+xml" gives "svg". It is used only when the name has no extension: "notes.tar.gz" is
  // labelled GZ whatever its type.
  const subtype = firstText(asRecord(block.properties).mimeType, block.mimeType).split('/')[1]?.split(/[+;.]/)[0];
  return (extension ?? (subtype === 'octet-stream' ? '' : (subtype ?? ''))).toUpperCase();
}

export function getFileBlockSize(block: EditorBlock): number | null {
  const size = asRecord(block.properties).size ?? block.size;
  // 0 is a valid size; null stands for an unknown one.
  return typeof size === 'number' && Number.isFinite(size) && size >= 0 ? size : null;
}

export function getFileBlockDescription(block: EditorBlock): string {
  // Any string counts here, even an empty one, so a description emptied on the block is not
  // replaced by the one in its properties.
  return [block.description, asRecord(block.properties).description].find((text) => typeof text === 'string') ?? '';
}
