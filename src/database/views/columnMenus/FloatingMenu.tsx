import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import {
  type Anchor,
  cx,
  focusNeighbour,
  isTouchFirst,
  leavesByTab,
  type PlacementOptions,
  useAnchoredPlacement,
  useOutsidePress,
} from '../../../kit';
import popup from '../../../kit/popup.module.css';
import styles from './menus.module.css';

interface FloatingMenuProps {
  label: string;
  /** What opened it: a press there is its own matter, and it gets the focus back. */
  anchor: () => HTMLElement | null;
  /** What it is placed against, when that is something else. */
  place?: Anchor;
  placement: PlacementOptions;
  width?: number | string;
  role?: 'menu' | 'dialog';
  className?: string;
  /** The element that gets the focus on opening; the first item otherwise. */
  focusFirst?: string;
  /** Covers the window with a button of this name, which closes the menu. */
  backdrop?: string;
  onClose: () => void;
  children: ReactNode;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

const ITEMS = '[data-choice]:not(:disabled)';

/** A menu that was opened from this one stands behind it in the document; what is pressed there is pressed here too. */
function isInMenuOf(surface: Element | null, target: EventTarget | null): boolean {
  const menu = target instanceof Element ? target.closest('[data-floating-menu]') : null;
  return Boolean(menu && surface && surface.compareDocumentPosition(menu) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** A list of things to do or choose, at the end of the document beside what opened it. */
export function FloatingMenu({
  label,
  anchor,
  place = anchor,
  placement,
  width,
  role = 'menu',
  className,
  focusFirst = ITEMS,
  backdrop,
  onClose,
  children,
}: FloatingMenuProps) {
  const surface = useRef<HTMLDivElement | null>(null);
  const { ref, style } = useAnchoredPlacement(true, place, placement);
  useOutsidePress(surface, ({ target }) => {
    const isOwn = isInMenuOf(surface.current, target) || (target instanceof Node && anchor()?.contains(target));
    if (!isOwn) onClose();
  });

  const isPlaced = style.visibility !== 'hidden';
  useLayoutEffect(() => {
    if (!isPlaced) return;
    const first = surface.current?.querySelector<HTMLElement>(focusFirst);
    const opensKeyboard = first instanceof HTMLInputElement && isTouchFirst();
    (opensKeyboard ? surface.current : first)?.focus({ preventScroll: true });
  }, [isPlaced, focusFirst]);

  // A button that takes itself away, or can do no more, would take the keyboard with it.
  useLayoutEffect(() => {
    const { activeElement } = document;
    const isLost = activeElement === document.body || activeElement?.matches(':disabled');
    if (isPlaced && isLost) surface.current?.focus({ preventScroll: true });
  });

  const close = () => {
    onClose();
    anchor()?.focus({ preventScroll: true });
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    event.stopPropagation();
    const isChoosing = event.target instanceof HTMLSelectElement;
    const items = [...event.currentTarget.querySelectorAll<HTMLElement>(ITEMS)];
    const isTyping = event.target instanceof HTMLInputElement && event.target.type === 'text';
    const target = { Home: items[0], End: items.at(-1) }[event.key];
    if (event.key === 'Escape' || (role === 'menu' ? event.key === 'Tab' : leavesByTab(event))) {
      event.preventDefault();
      close();
    } else if (isChoosing) {
      return;
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      focusNeighbour(items, event.key === 'ArrowDown' ? 1 : -1, { wrap: true });
    } else if (target && !isTyping) {
      event.preventDefault();
      target.focus();
    }
  };

  return createPortal(
    <>
      {backdrop && (
        <button type="button" tabIndex={-1} aria-label={backdrop} className={styles.backdrop} onClick={onClose} />
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its role is a menu or a dialog */}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: as above */}
      <div
        ref={(element) => {
          surface.current = element;
          ref(element);
        }}
        role={role}
        aria-label={label}
        data-floating-menu
        tabIndex={-1}
        className={cx(popup.surface, styles.menu, className)}
        style={{ ...style, width }}
        onKeyDown={onKeyDown}
        onClick={stop}
        onPointerDown={stop}
        onMouseDown={stop}
      >
        {children}
      </div>
    </>,
    document.body,
  );
}
