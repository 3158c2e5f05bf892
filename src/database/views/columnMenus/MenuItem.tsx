/*
 * Draws the parts of a popup menu: a button row with an optional icon and danger style, and a
 * dividing line.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import styles from './menus.module.css';

interface MenuItemProps extends ComponentProps<'button'> {
  icon?: ReactNode;
  isDangerous?: boolean;
}

/**
 * The rest props are spread last and so win over `type` and `role`, while `className` is taken out
 * and merged.
 */
export function MenuItem({ icon, isDangerous = false, className, children, ...button }: MenuItemProps) {
  return (
    <button
      type="button"
      role="menuitem"
      data-choice
      className={cx(popup.line, styles.item, isDangerous && styles.dangerous, className)}
      {...button}
    >
      {icon !== undefined && (
        <span className={styles.icon} aria-hidden>
          {icon}
        </span>
      )}
      {children}
    </button>
  );
}

export const MenuDivider = () => <hr className={styles.divider} />;
