import { type EditorLayout, normalizeEditorLayout } from '../../core/settings/userSettings';
import { asRecord } from '../../shared/json';
import type { JsonRecord, PageRecord } from '../../shared/records';

type MaybePage = PageRecord | null | undefined;

const firstSet = (...values: unknown[]) => values.find((value) => value !== undefined && value !== null);

/** A page's metadata, from both places that hold some. */
export function getMergedPageMetadata(page: MaybePage): JsonRecord {
  return { ...asRecord(asRecord(page?.properties).metadata), ...asRecord(page?.metadata) };
}

export function isPageLocked(page: MaybePage): boolean {
  const metadata = getMergedPageMetadata(page);
  const properties = asRecord(page?.properties);
  return Boolean(firstSet(asRecord(page).is_locked, properties.is_locked, metadata.is_locked, metadata.isLocked));
}

export function isSmallTextPage(page: MaybePage): boolean {
  const metadata = getMergedPageMetadata(page);
  return Boolean(firstSet(asRecord(page?.properties).small_text, metadata.small_text, metadata.smallText));
}

/** The page's own width; else full for a database, and the user's setting for any other page. */
export function getPageWidthMode(page: PageRecord | null, settingsWidth?: unknown): EditorLayout {
  const metadata = getMergedPageMetadata(page);
  const own = asRecord(page?.properties).editor_page_width || metadata.editor_page_width || metadata.editorPageWidth;
  if (own) return normalizeEditorLayout(own);
  return page?.type === 'database' ? 'full' : normalizeEditorLayout(settingsWidth);
}

export const isPageTrashed = (page: MaybePage): boolean => Boolean(page?.in_trash || page?.trashed_with);

/** The database that a row belongs to; null for other pages. */
export function getPageDatabaseId(page: PageRecord | null): string | null {
  if (page?.type !== 'database_row') return null;
  const id = page.database_id || page.parent_database_id || getMergedPageMetadata(page).database_id;
  return typeof id === 'string' ? id : null;
}
