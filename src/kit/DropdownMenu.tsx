import { Menu } from '@base-ui/react/menu';
import { Children, type ComponentProps, type ReactNode } from 'react';
import { cx } from './cx';
import { focusFirstOf } from './hand/focusHandover';
import styles from './popup.module.css';
import { mergeClassName, styled } from './styled';

export type Inset = { /** Lines the text up with items that carry a mark. */ inset?: boolean };

/** Typed letters must match the start of an item's text, which would be the space between its icon and its name. */
export const menuLabelOf = (children: ReactNode) =>
  Children.toArray(children)
    .filter((child) => typeof child !== 'object')
    .join('')
    .trim() || undefined;

export const DropdownMenu = Menu.Root;
/** A plain button; `render={<Button variant="ghost" />}` gives it the look of another one. */
export const DropdownMenuTrigger = Menu.Trigger;
export const DropdownMenuSeparator = styled(Menu.Separator, styles.separator);

/** For the content of a menu without a trigger of its own, where nothing else puts the focus on an item. */
export const opensOnFirstItem = {
  ref(menu: HTMLElement | null) {
    if (!menu) return;
    const find = (selector: string) => menu.querySelectorAll<HTMLElement>(selector);
    // The items get their place in the menu's order only after this commit.
    queueMicrotask(() =>
      focusFirstOf([
        ...find('[role="menuitemradio"][aria-checked="true"]'),
        ...find('[role^="menuitem"]:not([data-disabled])'),
      ]),
    );
  },
  // The package would focus the first item again in the next frame, when an arrow key may have left it.
  initialFocus: () => false,
};

/** The package moves the focus round the ends a frame late, when Enter may have chosen already. */
const moveAtOnce = ((event) => {
  if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return;
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>('[role^="menuitem"]')];
  const at = items.findIndex((item) => item === event.target);
  if (at < 0) return;
  event.preventDefault();
  event.preventBaseUIHandler();
  const others = [...items.slice(at + 1), ...items.slice(0, at)];
  focusFirstOf(event.key === 'ArrowUp' ? others.reverse() : others)?.scrollIntoView?.({ block: 'nearest' });
}) satisfies Menu.Popup.Props['onKeyDown'];

type Place = Pick<
  ComponentProps<typeof Menu.Positioner>,
  'align' | 'alignOffset' | 'anchor' | 'collisionPadding' | 'side' | 'sideOffset'
>;
export type DropdownMenuContentProps = ComponentProps<typeof Menu.Popup> & Place;

export function DropdownMenuContent({
  align = 'start',
  alignOffset,
  anchor,
  collisionPadding = 8,
  side,
  sideOffset = 4,
  className,
  onKeyDown,
  ...props
}: DropdownMenuContentProps) {
  return (
    <Menu.Portal>
      <Menu.Positioner
        className={styles.positioner}
        {...{ align, alignOffset, anchor, collisionPadding, side, sideOffset }}
      >
        <Menu.Popup
          className={mergeClassName(cx(styles.popup, styles.list), className)}
          onKeyDown={(event) => {
            moveAtOnce(event);
            onKeyDown?.(event);
          }}
          {...props}
        />
      </Menu.Positioner>
    </Menu.Portal>
  );
}

export interface DropdownMenuItemProps extends ComponentProps<typeof Menu.Item>, Inset {
  icon?: ReactNode;
  /** Deletes or discards something. */
  destructive?: boolean;
  /** Why the item is off, which it is for as long as there is a reason. */
  refusal?: string | undefined;
}

export function DropdownMenuItem(item: DropdownMenuItemProps) {
  const { inset, icon, destructive, refusal, className, children, ...props } = item;
  const classes = cx(styles.item, inset && styles.inset, destructive && styles.destructive);
  return (
    <Menu.Item
      label={menuLabelOf(children)}
      className={mergeClassName(classes, className)}
      disabled={Boolean(refusal)}
      {...props}
    >
      {icon && (
        <span className={styles.icon} aria-hidden>
          {icon}
        </span>
      )}
      {children}
      {refusal && <span className={styles.refusal}>{refusal}</span>}
    </Menu.Item>
  );
}

export function DropdownMenuLabel({ inset, className, ...props }: ComponentProps<'div'> & Inset) {
  return <div className={cx(styles.label, inset && styles.inset, className)} {...props} />;
}

export function DropdownMenuShortcut({ className, ...props }: ComponentProps<'span'>) {
  return <span className={cx(styles.shortcut, className)} {...props} />;
}
DropdownMenuShortcut.displayName = 'DropdownMenuShortcut';
