import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';

export const HOME_DATABASE_REFUSAL = 'The permanent TalvoDocs home database cannot be deleted.';

/** The one database that every workspace has, and that nobody may delete. */
export function isHomeDatabase(page: Pick<PageRecord, 'properties'> | null | undefined): boolean {
  return asRecord(asRecord(page?.properties).metadata).is_talvodocs_home === true;
}
