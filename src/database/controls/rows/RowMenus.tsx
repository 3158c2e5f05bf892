import { Copy, Link, Maximize2, Trash2 } from 'lucide-react';
import { useMemo } from 'react';
import { useStore } from 'zustand';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
} from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import styles from './rows.module.css';
import { getRowTitle } from './rowTitle';

/** A place in the window for a menu to hang on. */
function usePoint(place: { x: number; y: number } | null) {
  const [x, y] = [place?.x ?? 0, place?.y ?? 0];
  return useMemo(() => ({ getBoundingClientRect: () => new DOMRect(x, y, 0, 0) }), [x, y]);
}

/** The menu of one row, where it was asked for. */
export function RowContextMenu() {
  const { panels, actions } = useDatabaseSession();
  const menu = useStore(panels, (state) => state.rowMenu);
  const anchor = usePoint(menu);
  const title = menu ? getRowTitle(menu.row) : '';
  return (
    <DropdownMenu open={menu !== null} onOpenChange={(isOpen) => !isOpen && panels.setState({ rowMenu: null })}>
      {menu && (
        <DropdownMenuContent
          anchor={anchor}
          className="notion-context-menu"
          aria-label={`Row actions for ${title}`}
          sideOffset={2}
        >
          <DropdownMenuItem aria-label={`Open ${title} as page`} onClick={() => actions.openRow(undefined, menu.row)}>
            <Maximize2 aria-hidden /> Open as page
          </DropdownMenuItem>
          <DropdownMenuItem aria-label={`Duplicate ${title} page`} onClick={() => void actions.duplicateRow(menu.row)}>
            <Copy aria-hidden /> Duplicate
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem
            className={styles.danger}
            aria-label={`Delete ${title} page`}
            onClick={() => void actions.deleteRow(menu.row.id)}
          >
            <Trash2 aria-hidden /> Delete
          </DropdownMenuItem>
        </DropdownMenuContent>
      )}
    </DropdownMenu>
  );
}

/** What can be done with all selected rows besides deleting them. */
export function MultiSelectContextMenu() {
  const { panels, selection, actions } = useDatabaseSession();
  const menu = useStore(panels, (state) => state.bulkMenu);
  const count = useStore(selection, (state) => state.selectedIds.size);
  const anchor = usePoint(menu);
  const phrase = `${count} selected ${count === 1 ? 'page' : 'pages'}`;
  return (
    <DropdownMenu open={menu !== null} onOpenChange={(isOpen) => !isOpen && panels.setState({ bulkMenu: null })}>
      {menu && (
        <DropdownMenuContent anchor={anchor} className="modern-context-menu" aria-label={`Bulk actions for ${phrase}`}>
          <DropdownMenuLabel>{count} selected</DropdownMenuLabel>
          <DropdownMenuItem aria-label={`Duplicate ${phrase}`} onClick={() => void actions.duplicateSelectedRows()}>
            <Copy aria-hidden /> Duplicate
          </DropdownMenuItem>
          <DropdownMenuItem aria-label={`Copy links for ${phrase}`} onClick={() => void actions.copyLinksToAll()}>
            <Link aria-hidden /> Copy links
          </DropdownMenuItem>
        </DropdownMenuContent>
      )}
    </DropdownMenu>
  );
}
