import { asRecord } from '../../shared/json';
import type { JsonRecord, PageRecord } from '../../shared/records';

type MaybePage = PageRecord | null | undefined;

const firstSet = (...values: unknown[]) => values.find((value) => value !== undefined && value !== null);

/** A page's metadata, from both places that hold some. */
export function pageMetadata(page: MaybePage): JsonRecord {
  return { ...asRecord(asRecord(page?.properties).metadata), ...asRecord(page?.metadata) };
}

export function isPageLocked(page: MaybePage): boolean {
  const metadata = pageMetadata(page);
  const properties = asRecord(page?.properties);
  return Boolean(firstSet(asRecord(page).is_locked, properties.is_locked, metadata.is_locked, metadata.isLocked));
}

export function isSmallTextPage(page: MaybePage): boolean {
  const metadata = pageMetadata(page);
  return Boolean(firstSet(asRecord(page?.properties).small_text, metadata.small_text, metadata.smallText));
}
