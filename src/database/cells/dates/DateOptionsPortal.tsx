import type { KeyboardEvent, ReactNode, RefObject } from 'react';
import { cx, Floating, focusNeighbor } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import { datePopoverProps } from './datePopover';
import styles from './dates.module.css';

interface DateOptionsPortalProps {
  isOpen: boolean;
  triggerRef: RefObject<HTMLElement | null>;
  /** Buttons with the role of an option. */
  children: ReactNode;
  label?: string;
  /** Asked for by Escape and Tab; the trigger has the focus again by then. */
  onClose?: () => void;
}

const PLACE = { margin: 8, gap: 4, enough: 176, minHeight: 140, maxHeight: 280 };

/** The list under one of the date editor's menus, as wide as what opened it. */
export function DateOptionsPortal({ isOpen, triggerRef, children, label, onClose }: DateOptionsPortalProps) {
  if (!isOpen) return null;

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    event.stopPropagation();
    const options = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="option"]')];
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      focusNeighbor(options, event.key === 'ArrowDown' ? 1 : -1, { wrap: true });
    } else if (event.key === 'Escape' || event.key === 'Tab') {
      event.preventDefault();
      triggerRef.current?.focus({ preventScroll: true });
      onClose?.();
    }
  };

  return (
    <Floating
      anchor={triggerRef}
      placement={PLACE}
      onPlaced={(list) => list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()}
      role="listbox"
      tabIndex={-1}
      aria-label={label}
      className={cx('database-date-reminder-options', popup.surface, styles.optionList)}
      style={{ width: triggerRef.current?.offsetWidth }}
      onKeyDown={onKeyDown}
      onMouseDown={(event) => event.preventDefault()}
      {...datePopoverProps}
    >
      {children}
    </Floating>
  );
}
