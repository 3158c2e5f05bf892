/*
 * Listens for mouse presses on the whole document while rows are selected, and clears the
 * selection when one lands outside the listed places.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useDatabaseSession } from '../../session/session';

/** Where a press leaves the selected rows selected. */
const KEEPS_SELECTION =
  '.notion-db-table, .notion-db-property-menu-dropdown, .notion-context-menu, .modern-context-menu, .multi-select-toolbar';

/** A press anywhere else clears the selection. */
export function useSelectionEnd(): void {
  const { selection, actions } = useDatabaseSession();
  const hasSelection = useStore(selection, (state) => state.selectedIds.size > 0);
  useEffect(() => {
    // Without a selection no listener is needed. The effect depends on a boolean, so selecting a
    // second row does not attach it again.
    if (!hasSelection) return;
    const onPress = ({ target }: Event) => {
      if (target instanceof Element && !target.closest(KEEPS_SELECTION)) actions.clearSelection();
    };
    document.addEventListener('mousedown', onPress);
    return () => document.removeEventListener('mousedown', onPress);
  }, [hasSelection, actions]);
}
