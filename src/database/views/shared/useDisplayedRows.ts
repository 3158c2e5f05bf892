import { useMemo, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { useDatabaseSession } from '../../session/session';

/**
 * The rows that the view shows, in order, with their unsaved values and without group headers. A row that did not
 * change keeps its object, so a memoized card skips rendering.
 */
export function useDisplayedRows(): readonly DatabaseRow[] {
  const { rows, display } = useDatabaseSession();
  const entries = useStore(display, (state) => state.entries);
  const loaded = useSyncExternalStore(rows.subscribe, rows.getRows);
  return useMemo(() => {
    const isEveryRow = entries.length === loaded.length && entries.every(({ id }, index) => id === loaded[index]?.id);
    if (isEveryRow) return loaded;
    // A row with several values of a grouping property is listed once for each.
    const ids = new Set(entries.flatMap((entry) => (entry.kind === 'row' ? [entry.id] : [])));
    return [...ids].flatMap((id) => rows.getRow(id) ?? []);
  }, [rows, entries, loaded]);
}
