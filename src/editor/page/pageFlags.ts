/*
 * Finds the database that a row page belongs to, trying three places in turn; any other page gives
 * null.
 */
import { getMergedPageMetadata } from '../../data/pages/pageFlags';
import type { PageRecord } from '../../shared/records';

export function getPageDatabaseId(page: PageRecord | null): string | null {
  if (page?.type !== 'database_row') return null;
  const id = page.database_id || page.parent_database_id || getMergedPageMetadata(page).database_id;
  return typeof id === 'string' ? id : null;
}
