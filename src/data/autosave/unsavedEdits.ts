/*
 * Lays edits that the server may not have yet over a page that was loaded from it.
 * `applyUnsavedEdits` replays the block edits on the children, oldest first, and then merges the
 * patch of the page itself. The loaded page, its list of children and its rows are not changed, as
 * each edited level is copied.
 */
import { asRecord, isPlainRecord } from '../../shared/json';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import { extractTitleFromProperty } from '../../shared/titles';

/** What the server may not have yet of one page, oldest change first. */
export interface UnsavedEdits {
  blocks: { blockId: string; operation: 'create' | 'update' | 'delete'; payload: JsonRecord }[];
  page: JsonRecord | null;
}

function editedRows(page: PageRecord, edits: UnsavedEdits['blocks']): BlockRecord[] {
  // A map keeps the order of insertion: an updated row stays in its place, a created one goes to
  // the end, and so does one that is deleted and created again.
  const rows = new Map((page.children ?? []).map((row) => [row.id, row]));
  for (const { blockId, operation, payload } of edits) {
    const stored = rows.get(blockId);
    if (operation === 'delete') rows.delete(blockId);
    else if (stored || typeof payload.type === 'string') {
      // Stands in for a row that was not loaded. An edit without a type for such a block is
      // skipped, since it does not tell what to create.
      const blank: BlockRecord = {
        id: blockId,
        type: 'paragraph',
        parent_id: page.id,
        database_id: null,
        teamspace_id: page.teamspace_id,
        position: null,
        properties: {},
        created_by: page.created_by ?? null,
        last_edited_by: page.created_by ?? null,
        created_at: page.updated_at,
        updated_at: page.updated_at,
        archived: false,
        in_trash: false,
      };
      const row = stored ?? blank;
      rows.set(blockId, {
        ...row,
        type: typeof payload.type === 'string' ? payload.type : row.type,
        properties: isPlainRecord(payload.properties) ? payload.properties : row.properties,
      });
    }
  }
  return [...rows.values()];
}

/** The loaded page as its last editor left it, with the edits that are still on their way to the server. */
export function applyUnsavedEdits(page: PageRecord, { blocks, page: patch }: UnsavedEdits): PageRecord {
  const edited = { ...page, children: editedRows(page, blocks) };
  if (!patch) return edited;
  const { title, content, icon, cover, metadata, properties, page_chrome_action } = patch;
  const removed = asRecord(page_chrome_action);
  edited.properties = { ...page.properties, ...asRecord(properties) };
  edited.metadata = { ...page.metadata, ...asRecord(metadata) };
  if (typeof title === 'string') {
    edited.title = extractTitleFromProperty(title);
    edited.properties.title = title;
  }
  if (typeof content === 'string') edited.content = content;
  for (const [key, value] of Object.entries({ icon, cover })) {
    // Null removes the icon or cover, while undefined means that it was not edited and keeps the
    // loaded one. An action of `{ icon: 'remove' }` gives a null icon even if the patch also holds
    // an icon.
    const next = removed[key] === 'remove' ? null : value;
    if (next !== undefined) Object.assign(edited, { [key]: next });
  }
  return edited;
}
