import { useMemo, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { useDatabaseSession } from '../../session/session';

/**
 * The row that somebody types in, once it has changed, with its other values as they were before. Those that a template, an
 * automation or another window gives it could take it to another column or day, and the field with it.
 */
function useTypedInRow(): DatabaseRow | undefined {
  const { rows, edit } = useDatabaseSession();
  const cell = useStore(edit, (state) => state.cell);
  const before = useStore(edit, (state) => state.rowBefore);
  const row = useStore(rows, () => cell && rows.getRow(cell.rowId));
  return useMemo(() => {
    if (!cell || !before || !row || row === before) return undefined;
    return { ...row, properties: { ...before.properties, [cell.propertyId]: row.properties[cell.propertyId] } };
  }, [cell, before, row]);
}

/**
 * The rows that the view shows, in order, with their unsaved values and without group headers. A row that did not
 * change keeps its object, so a memoized card skips rendering.
 */
export function useDisplayedRows(): readonly DatabaseRow[] {
  const { rows, display } = useDatabaseSession();
  const typedIn = useTypedInRow();
  const entries = useStore(display, (state) => state.entries);
  const loaded = useSyncExternalStore(rows.subscribe, rows.getRows);
  return useMemo(() => {
    const isEveryRow = entries.length === loaded.length && entries.every(({ id }, index) => id === loaded[index]?.id);
    if (isEveryRow && !typedIn) return loaded;
    // A row with several values of a grouping property is listed once for each.
    const ids = new Set(entries.flatMap((entry) => (entry.kind === 'row' ? [entry.id] : [])));
    return [...ids].flatMap((id) => (id === typedIn?.id ? typedIn : (rows.getRow(id) ?? [])));
  }, [rows, entries, loaded, typedIn]);
}
