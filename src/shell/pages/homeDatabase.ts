import { asRecord } from '../../data/jsonRecord';
import type { JsonRecord, PageRecord } from '../../data/records';

export const HOME_DATABASE_REFUSAL = 'The permanent TalvoDocs home database cannot be deleted.';

/** The one database that every workspace has, and that nobody may delete. */
export function isHomeDatabase(page: Pick<PageRecord, 'properties'> | null | undefined): boolean {
  return asRecord(asRecord(page?.properties).metadata).is_talvodocs_home === true;
}

/** A page's metadata for a copy of it: what says something about the original alone stays behind. */
export function metadataForCopy(metadata: JsonRecord): JsonRecord {
  const { is_talvodocs_home, is_favorite, last_opened_at, version_history, ...copied } = metadata;
  return copied;
}
