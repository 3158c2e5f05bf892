import { Menu } from '@base-ui/react/menu';
import { type ReactNode, useId, useState } from 'react';
import { cx } from './cx';
import { DropdownMenuContent, opensOnFirstItem } from './DropdownMenu';
import { holdEntry, TEXT_FIELD } from './hand/keyOwner';
import { containPresses, leavesByTab } from './hand/keys';
import { useOutsidePress } from './hand/useOutsidePress';
import { Backdrop } from './Popover';
import type { PlacementOptions } from './placePopover';
import styles from './popup.module.css';
import { type Anchor, anchorBox, anchorElement } from './useAnchoredPlacement';

export interface AnchoredMenuProps {
  label: string;
  anchor: Anchor;
  /** The button that opened it, when that is not the anchor: a press on it is left to it, and it gets the focus back. */
  opener?: Anchor;
  placement?: Pick<PlacementOptions, 'side' | 'align' | 'gap' | 'margin' | 'maxHeight'>;
  width?: number | string;
  className?: string;
  /** Covers the window with a button of this name, which closes the menu. */
  backdrop?: string;
  onClose: () => void;
  children: ReactNode;
}

function virtualElement(anchor: Anchor) {
  return {
    getBoundingClientRect() {
      const { left = 0, top = 0, right = 0, bottom = 0 } = anchorBox(anchor) ?? {};
      return { x: left, y: top, left, top, right, bottom, width: right - left, height: bottom - top };
    },
    contextElement: anchorElement(anchor) ?? undefined,
  };
}

/** Whoever pulls a scrollbar still looks for something in the menu. */
function isOnScrollbar({ target, clientX, clientY }: PointerEvent): boolean {
  if (!(target instanceof HTMLElement) || !/auto|scroll/.test(getComputedStyle(target).overflow)) return false;
  const { left, top } = target.getBoundingClientRect();
  const [right, bottom] = [left + target.clientLeft + target.clientWidth, top + target.clientTop + target.clientHeight];
  return clientX > right || clientY > bottom;
}

/** A `DropdownMenu` without a button of its own, open for as long as it is rendered. */
export function AnchoredMenu({
  label,
  anchor,
  opener = anchor,
  placement: { side, align, gap, margin, maxHeight } = {},
  width,
  className,
  backdrop,
  onClose,
  children,
}: AnchoredMenuProps) {
  const triggerId = useId();
  const [focusedBefore] = useState(() => document.activeElement);

  const returnFocus = () => {
    const target = anchorElement(opener) ?? focusedBefore;
    if (target instanceof HTMLElement) holdEntry(target).focus({ preventScroll: true });
  };

  const surface = useOutsidePress((event) => !isOnScrollbar(event) && void onClose(), { opener });
  const onOpenChange: Menu.Root.Props['onOpenChange'] = (isOpen, { reason }) => {
    // It closes by a choice or a key, not because an item has moved the focus.
    if (isOpen || reason === 'focus-out' || reason === 'outside-press') return;
    if (document.activeElement?.closest('[role="menu"]')) returnFocus();
    onClose();
  };

  const onKeyDown: Menu.Popup.Props['onKeyDown'] = (event) => {
    event.stopPropagation();
    const isOnItem = event.target instanceof Element && event.target.matches('[role^="menu"]');
    // Fields and buttons among the items keep their keys.
    if (!isOnItem && event.key !== 'Escape') event.preventBaseUIHandler();
    if (event.key !== 'Tab' || !(isOnItem || leavesByTab(event))) return;
    event.preventDefault();
    returnFocus();
    onClose();
  };

  // Hovering moves no focus, so that typing in a field of the menu can go on.
  // Tab is handled above, so the invisible tab stops that the package puts around the trigger are hidden with it.
  return (
    <span hidden>
      <Menu.Root open modal={false} highlightItemOnHover={false} triggerId={triggerId} onOpenChange={onOpenChange}>
        {/* Submenus find their parent through its trigger. */}
        <Menu.Trigger id={triggerId} hidden />
        {backdrop && <Backdrop label={backdrop} onClick={onClose} />}
        <DropdownMenuContent
          {...opensOnFirstItem}
          aria-label={label}
          aria-labelledby={undefined}
          anchor={() => virtualElement(anchor)}
          side={side === 'above' ? 'top' : 'bottom'}
          align={align}
          sideOffset={gap}
          collisionPadding={margin}
          finalFocus={false}
          className={cx(styles.anchored, className)}
          style={{ width, maxHeight: maxHeight && `min(${maxHeight}px, var(--available-height))` }}
          {...containPresses}
          {...surface}
          onKeyDown={onKeyDown}
          onContextMenu={(event) => {
            const isField = event.target instanceof Element && event.target.closest(TEXT_FIELD);
            if (!isField) event.preventDefault();
          }}
        >
          {children}
        </DropdownMenuContent>
      </Menu.Root>
    </span>
  );
}
