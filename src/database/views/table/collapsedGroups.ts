import type { DisplayedEntry } from '../../session/stores/displayStore';

/** Names a group by the labels that lead to it. */
export const groupKey = (path: readonly string[]): string => path.join('|');

const isHidden = (path: readonly string[], collapsed: ReadonlySet<string>): boolean =>
  path.some((_, index) => collapsed.has(groupKey(path.slice(0, index + 1))));

const inAnyOrder = (key: string): string =>
  key
    .split('|')
    .map((label) => label.split(', ').sort().join(', '))
    .join('|');

/** The stored list of collapsed groups. */
export function readCollapsedKeys(stored: unknown, entries: readonly DisplayedEntry[]): string[] {
  const keys = Array.isArray(stored) ? stored.map((key) => String(key ?? '')).filter((key) => key !== '') : [];
  if (!keys.some((key) => key.includes(', '))) return keys;
  const shown = entries.flatMap((entry) => (entry.kind === 'group' ? [groupKey(entry.header.groupInfo.path)] : []));
  const known = new Set(shown);
  // Older views name a group of several tags in the order of one of its rows.
  const current = new Map(shown.map((key) => [inAnyOrder(key), key]));
  return keys.map((key) => (known.has(key) ? key : (current.get(inAnyOrder(key)) ?? key)));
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
