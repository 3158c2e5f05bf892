import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';

export const HOME_DATABASE_REFUSAL = 'The permanent TalvoDocs home database cannot be deleted.';

/** The one database that every workspace has, and that nobody may delete: pages made in no other place land in it. */
export function isHomeDatabase(page: Pick<PageRecord, 'properties'> | null | undefined): boolean {
  return asRecord(asRecord(page?.properties).metadata).is_talvodocs_home === true;
}

export const findHomeDatabase = (pages: readonly PageRecord[]): PageRecord | undefined =>
  pages.find((page) => page.type === 'database' && isHomeDatabase(page));
