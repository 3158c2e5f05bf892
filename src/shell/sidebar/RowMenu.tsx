/*
 * Shows the actions for one page in a menu shared by all rows. A row's button stores its page,
 * section and element in the sidebar store, which opens the menu at that element; storing null
 * closes it. Moving and deleting only open a dialog through the same store, while the other two
 * actions take effect directly.
 */
import { CornerUpRight, Plus, Star, Trash2 } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, opensOnFirstItem } from '../../kit/DropdownMenu';
import { keepCatchingTyping } from '../../kit/hand/typedAhead';
import { handleToggleFavorite, isPageFavorite, mayTrashPage, moveRefusal, usePage } from '../pages';
import styles from './RowMenu.module.css';
import { addSubPage, openDialog, openRowMenu, sidebarStore, useSidebar } from './sidebarStore';

/** Tab goes on from a menu's trigger. This menu has none, so it goes back to the row's button. */
function closeByTab(event: KeyboardEvent): void {
  // Other keys stay with the menu. For Tab the browser's own step is stopped, so that `finalFocus`
  // decides where the focus goes.
  if (event.key !== 'Tab') return;
  event.preventDefault();
  openRowMenu(null);
}

/** One shared menu, anchored to the row whose button was pressed. */
export function RowMenu() {
  const menu = useSidebar((state) => state.menu);
  // Keep the last content while the menu fades out.
  const shown = useRef(menu);
  // When the menu for a page closes, `menu` is null but the ref still holds that page, so the
  // labels and the anchor do not change during the fade.
  if (menu) shown.current = menu;
  const pageId = shown.current?.pageId ?? '';
  const page = usePage(pageId);
  // `finalFocus` names the row's button only if no dialog is open and no typing is being caught;
  // otherwise the button would pull the focus away from them.
  return (
    <DropdownMenu open={menu !== null} onOpenChange={(open) => !open && openRowMenu(null)}>
      <DropdownMenuContent
        {...opensOnFirstItem}
        aria-label="Page actions"
        anchor={shown.current?.anchor}
        finalFocus={() => !sidebarStore.getState().dialog && !keepCatchingTyping() && shown.current?.anchor}
        onKeyDown={closeByTab}
      >
        <DropdownMenuItem className={styles.touchOnly} onClick={() => menu && addSubPage(menu.sectionId, menu.pageId)}>
          <Plus aria-hidden /> Add sub-page
        </DropdownMenuItem>
        <DropdownMenuItem className={styles.touchOnly} onClick={() => handleToggleFavorite(pageId)}>
          <Star aria-hidden /> {isPageFavorite(page) ? 'Remove from favorites' : 'Add to favorites'}
        </DropdownMenuItem>
        <DropdownMenuItem refusal={moveRefusal(page)} onClick={() => openDialog({ kind: 'move', pageId })}>
          <CornerUpRight aria-hidden /> Move to...
        </DropdownMenuItem>
        <DropdownMenuItem destructive onClick={() => page && mayTrashPage(page) && openDialog({ kind: 'trash', page })}>
          <Trash2 aria-hidden /> Delete
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
