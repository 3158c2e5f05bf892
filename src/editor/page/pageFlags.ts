import { getMergedPageMetadata } from '../../data/pages/pageFlags';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { PageIcon, PageRecord } from '../../shared/records';

export function pageIconOf(page: PageRecord | null): PageIcon | null {
  const icon = page?.icon || getMergedPageMetadata(page).icon || asRecord(page?.properties).icon;
  return typeof icon === 'string' || isPlainRecord(icon) ? icon : null;
}

export function getPageDatabaseId(page: PageRecord | null): string | null {
  if (page?.type !== 'database_row') return null;
  const id = page.database_id || page.parent_database_id || getMergedPageMetadata(page).database_id;
  return typeof id === 'string' ? id : null;
}
