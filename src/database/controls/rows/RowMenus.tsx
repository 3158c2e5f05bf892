/*
 * Draws two menus at a point in the window: one for a single row, one for all selected rows. Each
 * is there while `panels` holds a request for it, and closing it sets that request back to null.
 * The work itself is done by the session's actions, with `deleteByPress` around both deletions to
 * take care of the focus. The two keep a second run away differently: the row menu by a flag of
 * its own, the bulk menu by the `isBusy` of the selection.
 */
import { Copy, LayoutTemplate, Link, Maximize2, Trash2 } from 'lucide-react';
import { type MouseEvent, useRef } from 'react';
import { useStore } from 'zustand';
import { AnchoredMenu, DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator, pointAnchor } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { deleteByPress } from './deleteByPress';
import { getRowTitle } from './rowTitle';

/** The menu of one row, where it was asked for. */
export function RowContextMenu() {
  const { panels, actions } = useDatabaseSession();
  const menu = useStore(panels, (state) => state.rowMenu);
  // A ref and not state: it changes at once, so a second press is stopped even before the next
  // render. Duplicate and Delete share it, so neither starts while the other runs.
  const isBusy = useRef(false);
  // Only the output goes away here. The component stays mounted, and with it the flag of an action
  // that is still running.
  if (!menu) return null;
  const title = getRowTitle(menu.row);
  /** For an action that closes the menu itself once it has worked, so that it can be tried again after a failure. */
  const untilDone = (action: (event: MouseEvent) => Promise<unknown>) => ({
    closeOnClick: false,
    onClick(event: MouseEvent) {
      if (isBusy.current) return;
      isBusy.current = true;
      // `finally` also runs after a failure, which frees the items for another try.
      void action(event).finally(() => {
        isBusy.current = false;
      });
    },
  });
  return (
    <AnchoredMenu
      onClose={() => panels.setState({ rowMenu: null })}
      anchor={pointAnchor(menu.x, menu.y)}
      className="notion-context-menu"
      label={`Row actions for ${title}`}
      placement={{ gap: 2 }}
    >
      <DropdownMenuItem aria-description={`Open ${title} as page`} onClick={() => actions.openRow(undefined, menu.row)}>
        <Maximize2 aria-hidden /> Open as page
      </DropdownMenuItem>
      <DropdownMenuItem aria-label={`Duplicate ${title} page`} {...untilDone(() => actions.duplicateRow(menu.row))}>
        <Copy aria-hidden /> Duplicate
      </DropdownMenuItem>
      <DropdownMenuItem
        aria-description={`Save ${title} as template`}
        onClick={() => void actions.saveRowAsTemplate(menu.row)}
      >
        <LayoutTemplate aria-hidden /> Save as template
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        destructive
        aria-label={`Delete ${title} page`}
        {...untilDone((event) => deleteByPress(event, [menu.row.id], () => actions.deleteRow(menu.row.id)))}
      >
        <Trash2 aria-hidden /> Delete
      </DropdownMenuItem>
    </AnchoredMenu>
  );
}

/** What can be done with all selected rows. */
export function MultiSelectContextMenu() {
  const { panels, selection, actions } = useDatabaseSession();
  const menu = useStore(panels, (state) => state.bulkMenu);
  // Read live, so the labels follow the selection while the menu is open. `deleteByPress` needs
  // the ids only to find the next focus; `deleteSelectedRows` is called without them.
  const selectedIds = useStore(selection, (state) => state.selectedIds);
  // The toolbar reads the same flag, so work begun there disables Duplicate and Delete here too.
  const isBusy = useStore(selection, (state) => state.isBusy);
  if (!menu) return null;
  const count = selectedIds.size;
  // One row gives "1 selected page", three give "3 selected pages".
  const phrase = `${count} selected ${count === 1 ? 'page' : 'pages'}`;
  return (
    <AnchoredMenu
      onClose={() => panels.setState({ bulkMenu: null })}
      anchor={pointAnchor(menu.x, menu.y)}
      className="modern-context-menu"
      label={`Bulk actions for ${phrase}`}
    >
      <DropdownMenuLabel>{count} selected</DropdownMenuLabel>
      <DropdownMenuItem
        aria-label={`Duplicate ${phrase}`}
        disabled={isBusy}
        onClick={() => void actions.duplicateSelectedRows()}
      >
        <Copy aria-hidden /> Duplicate
      </DropdownMenuItem>
      <DropdownMenuItem aria-label={`Copy links for ${phrase}`} onClick={() => void actions.copyLinksToAll()}>
        <Link aria-hidden /> Copy links
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        destructive
        aria-label={`Delete ${phrase}`}
        disabled={isBusy}
        onClick={(event) => void deleteByPress(event, [...selectedIds], actions.deleteSelectedRows)}
      >
        <Trash2 aria-hidden /> Delete
      </DropdownMenuItem>
    </AnchoredMenu>
  );
}
