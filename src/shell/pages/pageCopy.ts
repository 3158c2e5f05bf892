import { normalizeBlockContent } from '../../shared/blockContent';
import { copyBlocks } from '../../shared/copyBlocks';
import { asRecord } from '../../shared/json';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';

/** A page's block list, from the list itself or its JSON text. */
export function parsePageContent(content: unknown): EditorBlock[] {
  if (Array.isArray(content)) return content;
  if (typeof content !== 'string') return [];
  const text = content.trim();
  if (text === '' || text === '[]') return [];
  try {
    if (Array.isArray(JSON.parse(text))) return normalizeBlockContent(text);
  } catch {
    // Not JSON: the text itself is what somebody wrote.
  }
  return normalizeBlockContent([{ type: 'paragraph', children: [{ text }] }]);
}

/** The metadata for a copy of a page, without the keys that describe only the original. */
function metadataForCopy(metadata: JsonRecord): JsonRecord {
  const { is_talvodocs_home, is_favorite, is_default, last_opened_at, version_history, ...copied } = metadata;
  return copied;
}

/** The fields of a new page that is a copy of a loaded one and stands beside it. */
export function buildDuplicatePagePayload(page: PageRecord, suffix: string, now = new Date()): JsonRecord {
  const { type, parent_id, database_id, parent_database_id, teamspace_id, properties } = page;
  return {
    title: (extractTitle(page) || 'Untitled') + suffix,
    type,
    parent_id,
    database_id: type === 'database_row' ? database_id || parent_database_id || parent_id : database_id,
    teamspace_id,
    content: JSON.stringify(copyBlocks(parsePageContent(page.content))),
    properties: {
      ...properties,
      is_favorite: false,
      // The server gives the copy of a database its columns, views and rows.
      ...(type === 'database' && { _copyOf: page.id }),
      metadata: {
        ...metadataForCopy(asRecord(properties.metadata)),
        duplicated_from: page.id,
        duplicated_at: now.toISOString(),
      },
    },
  };
}
