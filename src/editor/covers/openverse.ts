/*
 * Searches Openverse for pictures that can serve as covers and turns its loosely typed answers
 * into records with fixed fields. A search builds the address, sends it, and passes each result
 * through normalizeOpenverseImage, which drops those without a picture. The recommendations are
 * the same search with fixed words and filters. Once a picture is chosen, buildCoverAttribution
 * turns its record into the fields kept with the cover.
 */
import { config } from '../../core/config';
import { asRecord } from '../../shared/json';
import type { JsonRecord } from '../../shared/records';

const PAGE_SIZE = 12;
const MAY_BE_USED_AND_CHANGED = 'commercial,modification';

/** A free picture that the search offers as a cover. */
export interface OpenverseImage {
  id: string;
  title: string;
  imageUrl: string;
  thumbnailUrl: string;
  creator: string;
  creatorUrl: string | null;
  license: unknown;
  licenseLabel: string;
  licenseUrl: string | null;
  provider: string;
  landingUrl: string | null;
  attribution: string | null;
}

export interface OpenverseResult {
  total: number;
  items: OpenverseImage[];
}

export interface OpenverseOptions {
  pageSize?: number;
  /**
   * Replaces the global fetch, as the tests do.
   */
  fetch?: typeof fetch;
  filters?: Record<string, string>;
}

/**
 * Gives null for anything but a string with visible characters, so that ?? can supply the
 * fallbacks below for blank text too.
 */
const trimmed = (value: unknown) => (typeof value === 'string' && value.trim()) || null;

export function getOpenverseLicenseLabel(license: unknown, version?: unknown): string {
  const code = trimmed(license)?.toUpperCase();
  if (!code) return 'Open license';
  if (code === 'PDM') return 'Public domain';
  // 'by-sa' with '4.0' becomes 'CC BY-SA 4.0'; without a version the last part is filtered out.
  // CC0 is returned before that, without prefix or version.
  return code === 'CC0' ? code : ['CC', code, trimmed(version)].filter(Boolean).join(' ');
}

/** One search result; null when it has no picture. */
export function normalizeOpenverseImage(result: unknown): OpenverseImage | null {
  const found = asRecord(result);
  const imageUrl = trimmed(found.url);
  if (!imageUrl) return null;
  return {
    id: trimmed(found.id) ?? imageUrl,
    title: trimmed(found.title) ?? 'Untitled image',
    imageUrl,
    thumbnailUrl: trimmed(found.thumbnail) ?? imageUrl,
    creator: trimmed(found.creator) ?? 'Unknown creator',
    creatorUrl: trimmed(found.creator_url),
    license: found.license ?? null,
    licenseLabel: getOpenverseLicenseLabel(found.license, found.license_version),
    licenseUrl: trimmed(found.license_url),
    provider: trimmed(found.provider) ?? 'openverse',
    landingUrl: trimmed(found.foreign_landing_url),
    attribution: trimmed(found.attribution),
  };
}

export async function searchOpenverseImages(
  text: string,
  { pageSize = PAGE_SIZE, fetch: send = globalThis.fetch, filters = {} }: OpenverseOptions = {},
): Promise<OpenverseResult> {
  const query = text.trim();
  if (!query) return { total: 0, items: [] };
  const address = new URL('/v1/images/', config.openverseUrl);
  // The filters come last, so one with the same key replaces the default above it, including
  // license_type.
  const wanted = { q: query, page_size: String(pageSize), license_type: MAY_BE_USED_AND_CHANGED, ...filters };
  // Empty values are left out of the address, so a filter set to '' means no filter.
  for (const [key, value] of Object.entries(wanted)) if (value) address.searchParams.set(key, value);

  const reply = await send(address);
  // fetch resolves for refusals such as 429 as well, so the status has to be checked before the
  // body is read as results.
  if (!reply.ok) throw new Error(`Openverse image search failed with status ${reply.status}`);
  const { results, result_count } = asRecord(await reply.json());
  // An answer without a list of results counts as an empty one instead of failing.
  const items = (Array.isArray(results) ? results : []).map(normalizeOpenverseImage).filter((image) => image !== null);
  // A reported result_count is passed on as it is, so the total can be larger than the number of
  // items, which hold one page without the dropped results.
  return { total: typeof result_count === 'number' ? result_count : items.length, items };
}

/** Pictures that make good covers, before anything was searched for. */
export const getOpenverseRecommendations = (
  options: Omit<OpenverseOptions, 'filters'> = {},
): Promise<OpenverseResult> =>
  searchOpenverseImages('wallpaper', {
    ...options,
    filters: { aspect_ratio: 'wide', size: 'large', category: 'photograph' },
  });

/** The author and license that are stored with a cover. */
export function buildCoverAttribution(image: OpenverseImage): JsonRecord {
  // The keys are the stored names, in snake case. The picture's own address and id are not among
  // them.
  return {
    source: 'openverse',
    title: image.title,
    creator: image.creator,
    creator_url: image.creatorUrl,
    license: image.license,
    license_label: image.licenseLabel,
    license_url: image.licenseUrl,
    provider: image.provider,
    landing_url: image.landingUrl,
    thumbnail_url: image.thumbnailUrl,
    attribution: image.attribution,
  };
}
