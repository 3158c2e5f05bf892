/*
 * Shows a menu in a portal on the document body, placed beside an anchor, together with the items
 * that go in it. The popup finds its items in the DOM by their role, so it handles focus and arrow
 * keys without a list of them. Once it has been placed, the first enabled item takes the focus,
 * and from there the key handler moves it.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { cx } from '../../kit/cx';
import popup from '../../kit/popup.module.css';
import { type Anchor, useAnchoredPlacement } from '../../kit/useAnchoredPlacement';
import { useOutsidePress } from '../../kit/useOutsidePress';

/**
 * Kept outside the component so that the placement hook gets the same object at every render.
 */
const MENU_OPTIONS = { gap: 4, margin: 8 };

interface MenuPopupProps {
  label: string;
  className: string;
  anchor: Anchor;
  /** The element that opens the menu; a press on it is its own business. */
  opener?: { readonly current: Element | null };
  onClose: () => void;
  children: ReactNode;
}

function focusables(menu: HTMLElement): HTMLElement[] {
  // Disabled items are left out, so the arrow keys pass over them.
  return Array.from(menu.querySelectorAll<HTMLElement>('[role="menuitem"]:not(:disabled)'));
}

/** A menu beside the thing it belongs to: arrow keys move in it, Escape and a press outside close it. */
export function MenuPopup({ label, className, anchor, opener, onClose, children }: MenuPopupProps) {
  const menu = useRef<HTMLDivElement>(null);
  const { ref, style } = useAnchoredPlacement(true, anchor, MENU_OPTIONS);
  // The opener counts as inside. If a press on it closed the menu, the click that follows could
  // open it again at once.
  useOutsidePress(opener ? [menu, opener] : menu, onClose);
  const isPlaced = style.visibility !== 'hidden';

  useEffect(() => {
    // An element with hidden visibility cannot take the focus, so this waits until the menu has
    // its place.
    if (isPlaced && menu.current) focusables(menu.current)[0]?.focus({ preventScroll: true });
  }, [isPlaced]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // React events pass through a portal to the parent component, so without this the editor
    // around the menu would see these keys too.
    event.stopPropagation();
    if (event.key === 'Escape' || event.key === 'Tab') {
      event.preventDefault();
      onClose();
      return;
    }
    // Keys pressed in anything but an item, such as a text field among the children, keep their
    // usual meaning.
    const isItem = event.target instanceof HTMLElement && event.target.role === 'menuitem';
    if (!isItem || !menu.current) return;
    const items = focusables(menu.current);
    const at = items.indexOf(event.target as HTMLElement);
    // Indexes may run past either end. With three items, ArrowDown on the last gives 3 % 3 = 0,
    // the first; ArrowUp on the first gives -1, which at() reads as the last, and End uses the
    // same -1.
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    items.at(next % items.length)?.focus();
  };

  return createPortal(
    <div
      ref={(element) => {
        // Two holders need the element: the local ref for keys and presses, and the hook that
        // measures it.
        menu.current = element;
        ref(element);
      }}
      className={cx(popup.surface, 'editor-menu', className)}
      style={style}
      role="menu"
      aria-label={label}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => event.stopPropagation()}
      onContextMenu={(event) => event.preventDefault()}
    >
      {children}
    </div>,
    document.body,
  );
}

interface MenuItemProps {
  icon?: ReactNode;
  label?: string;
  isDanger?: boolean;
  disabled?: boolean;
  expanded?: boolean;
  onSelect: () => void;
  children: ReactNode;
}

/**
 * Items stay out of the Tab order, as the popup moves the focus between them. The menuitem role is
 * what makes the popup find them.
 */
export function MenuItem({ icon, label, isDanger, disabled, expanded, onSelect, children }: MenuItemProps) {
  return (
    <button
      type="button"
      role="menuitem"
      className={cx('block-handle-menu-item', isDanger && 'block-handle-menu-item-danger')}
      aria-label={label}
      aria-expanded={expanded}
      disabled={disabled}
      tabIndex={-1}
      onClick={onSelect}
    >
      {icon && <span className="block-handle-menu-icon">{icon}</span>}
      {children}
    </button>
  );
}
