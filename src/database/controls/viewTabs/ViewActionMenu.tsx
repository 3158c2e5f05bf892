/*
 * Lists what can be done with one view: rename, duplicate, make default, edit, link, open and
 * delete. Most entries call the session directly, with the id of the view the menu was opened on,
 * which need not be the view on screen. Renaming and editing just set store state that other
 * components react to, and deleting is left to the caller.
 */
import { ArrowUpRight, Copy, Link, Pencil, Settings2, Star, Trash2 } from 'lucide-react';
import { useStore } from 'zustand';
import { PageIcon } from '../../../comments/PageIcon';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import { AnchoredMenu, DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator } from '../../../kit';
import { TARGET_LAYOUTS } from '../../engine/layouts/layouts';
import { DATABASE_TOOLBAR_PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import styles from './viewTabs.module.css';

interface ViewActionMenuProps {
  view: ViewRecord;
  anchor: HTMLElement;
  /**
   * Called as soon as Delete is chosen, with no question asked here; the caller has to confirm it.
   */
  onDelete: () => void;
  onClose: () => void;
}

/** The menu of one view. */
export function ViewActionMenu({ view, anchor, onDelete, onClose }: ViewActionMenuProps) {
  const { views, panels, viewList, actions } = useDatabaseSession();
  // The last view cannot be deleted from here, so a database keeps one to show. The check follows
  // the store, so Delete goes away if the other views vanish while the menu is open.
  const canDelete = useStore(views, (state) => state.views.length > 1);
  const { id, name } = view;
  const startRenaming = () => views.setState({ renamingViewId: id });

  // The view is also opened, so the user sees what has become the default. The promise is not
  // awaited, so the switch does not wait for the save.
  const setDefault = () => {
    actions.selectView(id);
    void viewList.setDefaultView(id);
  };
  // The panel state names no view, so this one is selected first; otherwise the panel would open
  // while another view is current.
  const edit = () => {
    actions.selectView(id);
    panels.setState({ toolbarPanel: DATABASE_TOOLBAR_PANELS.ELLIPSIS });
  };

  // The layouts under "Duplicate as" leave out the view's own, since plain Duplicate stands for
  // that. For a board the list holds each target layout except board.
  return (
    <AnchoredMenu label={`View actions for ${name}`} anchor={anchor} width={220} onClose={onClose}>
      <DropdownMenuLabel className={styles.name}>{name}</DropdownMenuLabel>
      <DropdownMenuItem icon={<Pencil />} aria-label={`Rename ${name} view`} onClick={startRenaming}>
        Rename
      </DropdownMenuItem>
      <DropdownMenuItem
        icon={<Copy />}
        aria-label={`Duplicate ${name} view`}
        onClick={() => void viewList.duplicateView(id)}
      >
        Duplicate
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuLabel>Duplicate as</DropdownMenuLabel>
      {TARGET_LAYOUTS.filter(({ type }) => type !== view.view_type).map((layout) => (
        <DropdownMenuItem
          key={layout.type}
          icon={<PageIcon icon={layout.icon} />}
          aria-label={`Duplicate ${name} as ${layout.name.toLowerCase()} view`}
          onClick={() => void viewList.duplicateView(id, layout.type)}
        >
          {layout.name}
        </DropdownMenuItem>
      ))}
      <DropdownMenuSeparator />
      <DropdownMenuItem
        icon={<Star />}
        disabled={view.is_default}
        aria-description={view.is_default ? `${name} is the default view` : `Set ${name} as default view`}
        onClick={setDefault}
      >
        {view.is_default ? 'Default view' : 'Set as default'}
      </DropdownMenuItem>
      <DropdownMenuItem icon={<Settings2 />} aria-description={`Edit ${name} view`} onClick={edit}>
        Edit view
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        icon={<Link />}
        aria-description={`Copy link to ${name} view`}
        onClick={() => void actions.copyViewLink(id)}
      >
        Copy link to view
      </DropdownMenuItem>
      <DropdownMenuItem
        icon={<ArrowUpRight />}
        aria-description={`Open ${name} view as full page`}
        onClick={() => actions.openAsFullPage(id)}
      >
        Open as full page
      </DropdownMenuItem>
      {canDelete && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem destructive icon={<Trash2 />} aria-label={`Delete ${name} view`} onClick={onDelete}>
            Delete
          </DropdownMenuItem>
        </>
      )}
    </AnchoredMenu>
  );
}
