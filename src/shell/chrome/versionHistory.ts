/*
 * Turns untyped history entries into display rows, with a fallback text for each missing detail,
 * so that one incomplete entry does not spoil the list.
 */
import { formatDateTimeForDisplay } from '../../database/engine/values/format';
import { asRecord } from '../../shared/json';

export interface PageVersion {
  id: string;
  changes: string;
  time: string;
  editor: string;
}

/** "last_edited-title" reads "Last edited title". */
function nameOfField(field: unknown): string {
  const words = String(field).replace(/[_-]+/g, ' ').trim();
  return words.slice(0, 1).toUpperCase() + words.slice(1);
}

/** The server's history of a page, formatted for display. */
export function readPageVersions(entries: readonly unknown[]): PageVersion[] {
  // The index in the id keeps rows distinct even when entries lack an id or repeat one: an entry
  // without an id in second place gets "-1".
  return entries.map((entry, index) => {
    const { id, changed_fields, edited_at, edited_by } = asRecord(entry);
    const fields = Array.isArray(changed_fields) ? changed_fields : [];
    return {
      id: `${id ?? ''}-${index}`,
      changes: fields.map(nameOfField).join(', ') || 'Page updated',
      time: edited_at ? formatDateTimeForDisplay(edited_at) : 'Unknown time',
      editor: typeof edited_by === 'string' && edited_by ? edited_by : 'Unknown editor',
    };
  });
}
