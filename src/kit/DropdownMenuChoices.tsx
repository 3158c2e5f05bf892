/*
 * Extends the dropdown menu with nested menus and with items that can be checked. A submenu's
 * content goes through DropdownMenuContent, so it shares the portal, positioning and arrow key
 * handling of a top-level menu.
 */
import { Menu } from '@base-ui/react/menu';
import { Check, ChevronRight } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cx } from './cx';
import { DropdownMenuContent, type DropdownMenuContentProps, type Inset, menuLabelOf } from './DropdownMenu';
import styles from './popup.module.css';
import { mergeClassName } from './styled';

/* Submenus, and items that bear a mark. The menus that are there from the start need none of them. */

export const DropdownMenuSub = Menu.SubmenuRoot;
export const DropdownMenuRadioGroup = Menu.RadioGroup;

/**
 * Replaces the usual gap of 4 with 0, so the submenu sits right against its trigger.
 */
export function DropdownMenuSubContent({ sideOffset = 0, alignOffset = -4, ...props }: DropdownMenuContentProps) {
  return <DropdownMenuContent sideOffset={sideOffset} alignOffset={alignOffset} {...props} />;
}

/**
 * Typed letters match the plain text children only: an icon followed by " Move to" gives the label
 * "Move to". Text wrapped in an element does not count, so such a trigger needs its own label.
 */
export function DropdownMenuSubTrigger({
  inset,
  className,
  children,
  ...props
}: ComponentProps<typeof Menu.SubmenuTrigger> & Inset) {
  return (
    <Menu.SubmenuTrigger
      label={menuLabelOf(children)}
      className={mergeClassName(cx(styles.item, inset && styles.inset), className)}
      {...props}
    >
      {children}
      <ChevronRight className={styles.end} aria-hidden />
    </Menu.SubmenuTrigger>
  );
}

/** Opens a submenu on a press only; `render={<Button />}` gives it its look. */
export function DropdownMenuSubButton(props: ComponentProps<typeof Menu.SubmenuTrigger>) {
  // With nativeButton set, whatever render supplies must end up as a real button element.
  return <Menu.SubmenuTrigger nativeButton openOnHover={false} {...props} />;
}

/**
 * className is taken out of the props to be merged; left in the spread, it would replace the item
 * styles.
 */
export function DropdownMenuCheckboxItem({ className, children, ...props }: ComponentProps<typeof Menu.CheckboxItem>) {
  return (
    <Menu.CheckboxItem className={mergeClassName(cx(styles.item, styles.marked), className)} {...props}>
      <Menu.CheckboxItemIndicator className={styles.mark}>
        <Check aria-hidden />
      </Menu.CheckboxItemIndicator>
      {children}
    </Menu.CheckboxItem>
  );
}

/**
 * Needs a DropdownMenuRadioGroup around it, whose value decides which item shows the dot.
 */
export function DropdownMenuRadioItem({ className, children, ...props }: ComponentProps<typeof Menu.RadioItem>) {
  return (
    <Menu.RadioItem className={mergeClassName(cx(styles.item, styles.marked), className)} {...props}>
      <Menu.RadioItemIndicator className={styles.mark}>
        <span className={styles.dot} />
      </Menu.RadioItemIndicator>
      {children}
    </Menu.RadioItem>
  );
}
