import type { ViewFormat } from '../../../shared/databaseTypes';
import type { DisplayedEntry } from '../stores/displayStore';
import { currentViewOf, type ViewState } from '../stores/viewStore';

/** Names a group by the labels that lead to it. */
export const groupKey = (path: readonly string[]): string => path.join('|');

const isHidden = (path: readonly string[], collapsed: ReadonlySet<string>): boolean =>
  path.some((_, index) => collapsed.has(groupKey(path.slice(0, index + 1))));

/** The stored list of collapsed groups. */
export function readCollapsedKeys(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.map((key) => String(key ?? '')).filter((key) => key !== '') : [];
}

/** What is left of a grouped list when some groups are closed: their own headers stay. */
export function withoutCollapsed(
  entries: readonly DisplayedEntry[],
  keys: readonly string[],
): readonly DisplayedEntry[] {
  if (keys.length === 0) return entries;
  const collapsed = new Set(keys);
  return entries.filter((entry) =>
    entry.kind === 'group'
      ? !isHidden(entry.header.groupInfo.path.slice(0, -1), collapsed)
      : !isHidden(entry.group?.path ?? [], collapsed),
  );
}

/** What the current view has in sight of its list. */
export const entriesInSight = (entries: readonly DisplayedEntry[], views: ViewState): readonly DisplayedEntry[] =>
  withoutCollapsed(entries, readCollapsedKeys(currentViewOf(views)?.format?.collapsed_group_keys));

/** The settings in which all groups around a row are open; nothing if they are. */
export function withRowOpen(
  entries: readonly DisplayedEntry[],
  keys: readonly string[],
  rowId: string,
): ViewFormat | undefined {
  const isRow = (entry: DisplayedEntry) => entry.kind === 'row' && entry.id === rowId;
  const row = entries.find(isRow);
  if (row?.kind !== 'row' || withoutCollapsed(entries, keys).some(isRow)) return undefined;
  const path = row.group?.path ?? [];
  const around = path.map((_, index) => groupKey(path.slice(0, index + 1)));
  return { collapsed_group_keys: keys.filter((key) => !around.includes(key)) };
}
