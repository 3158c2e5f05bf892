import { asRecord, isPlainRecord } from './json';
import type { JsonRecord, PageCover, PageRecord } from './records';

/** What a cover shows, whatever is stored of it. */
export interface CoverInfo {
  type: string | null;
  value: string | null;
  position_x: number;
  position_y: number;
  zoom: number;
  saved_at: number | null;
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/** A stored number, also as text. */
function numberOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const number = value === null || value === undefined || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

function storedCover(page: unknown): JsonRecord {
  const record = asRecord(page);
  const { cover: own } = asRecord(record.metadata);
  // The cover was removed here, but may linger in the other fields.
  if (own === null) return {};
  for (const cover of [own, record.cover]) if (isPlainRecord(cover)) return cover;
  const { cover_type, cover_value, cover_position_x, cover_position_y, cover_zoom } = record;
  return {
    type: cover_type,
    value: cover_value,
    position_x: cover_position_x,
    position_y: cover_position_y,
    zoom: cover_zoom,
  };
}

function describeCover(cover: unknown): CoverInfo {
  const { type, value, position_x, position_y, zoom, saved_at } = asRecord(cover);
  return {
    type: textOrNull(type),
    value: textOrNull(value),
    position_x: numberOr(position_x, 50),
    position_y: numberOr(position_y, 50),
    zoom: numberOr(zoom, 100),
    saved_at: numberOr(saved_at, null),
  };
}

export const getCoverInfo = (page: Partial<PageRecord> | null | undefined): CoverInfo =>
  describeCover(storedCover(page));

/** Whether a cover, or the cover of a page, shows anything. */
export function isValidCover(coverOrPage: unknown): boolean {
  const record = asRecord(coverOrPage);
  const { type, value } = 'type' in record && 'value' in record ? record : storedCover(record);
  return [type, value].every((part) => typeof part === 'string' && part.trim() !== '');
}

/** The cover with every number in place; keys of other writers stay. Null when it shows nothing. */
export function normalizeCover(cover: unknown, savedAt: number | null = null): PageCover | null {
  if (!isValidCover(cover)) return null;
  const info = describeCover(cover);
  return { ...asRecord(cover), ...info, saved_at: info.saved_at ?? savedAt ?? Date.now() } as PageCover;
}

/** The whole cover of a page from wherever it is stored; one without a time counts as older than any other. */
export const readCover = (page: Partial<PageRecord>): PageCover | null => normalizeCover(storedCover(page), 0);

/** Picks the winning cover of two copies: null removes it, undefined means that there is none. */
export function pickCover(next: unknown, previous: unknown = null): unknown {
  if (next === null || isValidCover(next)) return next;
  return isValidCover(previous) ? previous : undefined;
}

/** The page with its own cover, else the one that its earlier copy had. */
export function mergePageCover(page: PageRecord, previous: PageRecord | null = null): PageRecord {
  const { cover: own, ...metadata } = asRecord(page.metadata);
  const cover = pickCover(own, asRecord(previous?.metadata).cover);
  if (cover === own) return page;
  return { ...page, metadata: cover === undefined ? metadata : { ...metadata, cover } };
}

/** The page without the fields in which older clients kept its cover. */
export function withoutFlatCover<Page extends PageRecord>(page: Page): Page {
  const flat = ['cover_type', 'cover_value', 'cover_position_x', 'cover_position_y', 'cover_zoom'];
  if (!flat.some((key) => key in page)) return page;
  const copy = { ...page };
  for (const key of flat) Reflect.deleteProperty(copy, key);
  return copy;
}

/** The page with a changed cover; what the change does not name stays as it was. */
export function applyCoverUpdate(page: PageRecord, change: JsonRecord): PageRecord {
  const stored = [asRecord(page.metadata).cover, page.cover].find(isPlainRecord) ?? {};
  const named = Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined));
  const shown = describeCover({ ...getCoverInfo(page), ...named });
  const cover = { ...stored, ...named, ...shown, saved_at: Date.now() };
  return { ...withoutFlatCover(page), metadata: { ...page.metadata, cover } };
}

export function getCoverUserId(user: unknown): string | null {
  const id = typeof user === 'string' ? user : asRecord(user).id;
  return typeof id === 'string' ? id.trim() || null : null;
}

/** The storage path of an uploaded cover: every user has a folder. */
export function buildCoverUploadPath(user: unknown, fileName: string, time = Date.now()): string {
  const userId = getCoverUserId(user);
  if (!userId) throw new Error('A valid user id is required to upload cover images');
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase() || 'png';
  return `${userId}/${time}.${extension}`;
}

/** `#RRGGBB` in upper case, from three or six digits; null for anything else. */
export function normalizeHexColor(value: unknown): string | null {
  const digits = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(typeof value === 'string' ? value.trim() : '')?.[1];
  if (!digits) return null;
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`.toUpperCase();
}
