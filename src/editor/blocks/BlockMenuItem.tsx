import { cx } from '../../kit/cx';
import { DropdownMenuItem, type DropdownMenuItemProps } from '../../kit/DropdownMenu';

/** An item of the editor's menus. Its owner closes the menu first and then acts, since an action may move the caret. */
export function BlockMenuItem({ icon, onClick, ...props }: DropdownMenuItemProps) {
  return (
    <DropdownMenuItem
      className={cx('block-handle-menu-item', props.destructive && 'block-handle-menu-item-danger')}
      closeOnClick={false}
      icon={icon && <span className="block-handle-menu-icon">{icon}</span>}
      onClick={(event) => {
        // The menu would take the focus back to this item, which is about to go.
        event.preventBaseUIHandler();
        onClick?.(event);
      }}
      {...props}
    />
  );
}
