import { registerAccountCache } from '../../core/accountCaches';

const rows = new Map<string, Set<string>>();

registerAccountCache(() => rows.clear());

/**
 * The blocks of a page that are rows of their own. They outlive its editor: a page that is shown again from memory
 * brings only those that were there when it was loaded, and a change of the others would miss their row.
 */
export function storedRowsOf(pageId: string): Set<string> {
  const known = rows.get(pageId) ?? new Set();
  rows.set(pageId, known);
  return known;
}
