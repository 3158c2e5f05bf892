/*
 * Builds the payload for a copy of a page, keeping its type, place and content while replacing its
 * title, favorite mark and copy metadata.
 */
import { asRecord } from '../../data/jsonRecord';
import type { JsonRecord, PageRecord } from '../../data/records';
import { extractTitle } from '../../data/titles';
import { metadataForCopy } from '../pages';

/** The fields of a new page that is a copy of another one. */
export function buildDuplicatePagePayload(page: PageRecord, now = new Date()): JsonRecord {
  const { type, parent_id, parent_database_id, database_id, teamspace_id } = page;
  const properties = asRecord(page.properties);
  const title = `${extractTitle(page) || 'Untitled'} copy`;
  // Only a database_row uses this chain, where the first non-empty id wins; other types keep their
  // own database_id.
  const rowDatabase = database_id || parent_database_id || parent_id;
  // Spread order matters: page.metadata overrides properties.metadata, and the duplicated_ fields
  // come last so older values cannot survive.
  return {
    title,
    type: type || 'page',
    parent_id: parent_id ?? null,
    database_id: (type === 'database_row' ? rowDatabase : database_id) ?? null,
    teamspace_id: teamspace_id ?? null,
    properties: {
      ...properties,
      title: [{ type: 'text', text: { content: title }, plain_text: title }],
      is_favorite: false,
      metadata: {
        ...metadataForCopy({ ...asRecord(properties.metadata), ...page.metadata }),
        duplicated_from: page.id,
        duplicated_at: now.toISOString(),
      },
    },
    content: page.content ?? properties.content ?? '[]',
  };
}
