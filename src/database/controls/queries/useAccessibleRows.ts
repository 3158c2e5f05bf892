import { useMemo } from 'react';
import { useStore } from 'zustand';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { useDatabaseSession } from '../../session/session';

/** The loaded rows that the user may see, on all pages. */
export function useAccessibleRows(): DatabaseRow[] {
  const { rows, display } = useDatabaseSession();
  const held = useStore(rows, (state) => state.rows);
  const ids = useStore(display, (state) => state.accessibleIds);
  return useMemo(() => ids.flatMap((id) => held.get(id) ?? []), [held, ids]);
}
