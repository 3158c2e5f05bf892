import { type EditorLayout, normalizeEditorLayout } from '../../core/settings/userSettings';
import { asRecord, isPlainRecord } from '../../data/jsonRecord';
import type { JsonRecord, PageIcon, PageRecord } from '../../data/records';

const firstSet = (...values: unknown[]) => values.find((value) => value !== undefined && value !== null);

/** A page's metadata, from both places that hold some. */
export function pageMetadata(page: PageRecord | null): JsonRecord {
  return { ...asRecord(asRecord(page?.properties).metadata), ...asRecord(page?.metadata) };
}

export function pageWidthMode(page: PageRecord | null, settingsWidth: unknown): EditorLayout {
  const metadata = pageMetadata(page);
  const own = asRecord(page?.properties).editor_page_width || metadata.editor_page_width || metadata.editorPageWidth;
  if (own) return normalizeEditorLayout(own);
  return page?.type === 'database' ? 'full' : normalizeEditorLayout(settingsWidth);
}

export function hasSmallText(page: PageRecord | null): boolean {
  const metadata = pageMetadata(page);
  return Boolean(firstSet(asRecord(page?.properties).small_text, metadata.small_text, metadata.smallText));
}

export function isPageLocked(page: PageRecord | null): boolean {
  const metadata = pageMetadata(page);
  const own: unknown = page && 'is_locked' in page ? page.is_locked : undefined;
  return Boolean(firstSet(own, asRecord(page?.properties).is_locked, metadata.is_locked, metadata.isLocked));
}

export function pageIconOf(page: PageRecord | null): PageIcon | null {
  const icon = page?.icon || pageMetadata(page).icon || asRecord(page?.properties).icon;
  return typeof icon === 'string' || isPlainRecord(icon) ? icon : null;
}

export function rowDatabaseId(page: PageRecord | null): string | null {
  if (page?.type !== 'database_row') return null;
  const id = page.database_id || page.parent_database_id || pageMetadata(page).database_id;
  return typeof id === 'string' ? id : null;
}
