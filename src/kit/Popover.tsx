import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { cx } from './cx';
import { Portal } from './Floating';
import { containPresses, focusNeighbor, isTouchFirst, leavesByTab, tabStopsOf } from './hand/keys';
import { FloatingPanel } from './Panel';
import type { PlacementOptions } from './placePopover';
import styles from './popup.module.css';
import { type Anchor, anchorElement } from './useAnchoredPlacement';

export interface PopoverProps {
  label: string;
  anchor: Anchor;
  /** The button that opened it, when that is not the anchor: a press on it is left to it, and it gets the focus back. */
  opener?: Anchor;
  placement?: PlacementOptions;
  width?: number | string;
  className?: string;
  /** Selects the element that gets the focus on opening; otherwise the first that Tab would visit. */
  initialFocus?: string;
  /** Leaves the caret in the text that it was opened from. Only a press in one of its own fields takes it. */
  keepFocus?: boolean;
  /** Covers the window with a button of this name, which closes the popover. */
  backdrop?: string;
  onClose: () => void;
  children: ReactNode;
}

const CHOICES = '[data-choice]:not(:disabled)';
const FIELDS = 'input, select, textarea, [contenteditable="true"]';

/** Covers the window, so that the press that closes a popover or a menu does nothing else. */
export function Backdrop({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <Portal>
      <button type="button" tabIndex={-1} aria-label={label} className={styles.backdrop} onClick={onClick} />
    </Portal>
  );
}

function moveBetweenChoices(event: KeyboardEvent<HTMLElement>): void {
  const { target, key } = event;
  const choices = [...event.currentTarget.querySelectorAll<HTMLElement>(CHOICES)];
  const isField = target instanceof Element && target.matches(FIELDS);
  const isOneLine = target instanceof HTMLInputElement && ['text', 'search', 'checkbox'].includes(target.type);
  if (choices.length === 0 || (isField && !isOneLine)) return;
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    event.preventDefault();
    focusNeighbor(choices, key === 'ArrowDown' ? 1 : -1, { wrap: true });
  } else if (!isField && (key === 'Home' || key === 'End')) {
    event.preventDefault();
    choices.at(key === 'Home' ? 0 : -1)?.focus();
  }
}

/** A panel beside what opened it, open for as long as it is rendered. Escape and a press outside close it. */
export function Popover({
  label,
  anchor,
  opener = anchor,
  placement,
  width,
  className,
  initialFocus,
  keepFocus = false,
  backdrop,
  onClose,
  children,
}: PopoverProps) {
  const surface = useRef<HTMLDivElement>(null);
  const [focusedBefore] = useState(() => document.activeElement);

  const close = () => {
    onClose();
    const target = keepFocus ? focusedBefore : (anchorElement(opener) ?? focusedBefore);
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  };

  const takeFocus = (element: HTMLElement) => {
    if (keepFocus || element.contains(document.activeElement)) return;
    const first = initialFocus ? element.querySelector<HTMLElement>(initialFocus) : tabStopsOf(element)[0];
    const opensKeyboard = first instanceof HTMLInputElement && isTouchFirst();
    (opensKeyboard || !first ? element : first).focus({ preventScroll: true });
  };

  // A button that removes or disables itself would take the keyboard focus with it.
  useLayoutEffect(() => {
    const { activeElement } = document;
    const isLost = activeElement === document.body || activeElement?.matches(':disabled');
    if (isLost && !keepFocus && surface.current?.style.visibility !== 'hidden') {
      surface.current?.focus({ preventScroll: true });
    }
  });

  const onEscapeInText = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.target !== focusedBefore) return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  });
  useEffect(() => {
    if (!keepFocus) return;
    document.addEventListener('keydown', onEscapeInText, true);
    return () => document.removeEventListener('keydown', onEscapeInText, true);
  }, [keepFocus]);

  const isOwn = ({ target }: { target: EventTarget }) => target instanceof Node && surface.current?.contains(target);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    event.stopPropagation();
    if (!isOwn(event) || event.defaultPrevented) return;
    if (event.key === 'Escape' || leavesByTab(event)) {
      event.preventDefault();
      close();
    } else {
      moveBetweenChoices(event);
    }
  };

  const onMouseDown = (event: MouseEvent) => {
    event.stopPropagation();
    const isField = event.target instanceof Element && event.target.closest(FIELDS);
    if (keepFocus && isOwn(event) && !isField) event.preventDefault();
  };

  return (
    <>
      {backdrop && <Backdrop label={backdrop} onClick={onClose} />}
      <FloatingPanel
        ref={surface}
        anchor={anchor}
        placement={placement}
        label={label}
        className={cx(styles.surface, styles.popover, className)}
        style={{ width }}
        onPlaced={takeFocus}
        opener={opener}
        onOutsidePress={() => void onClose()}
        {...containPresses}
        onMouseDown={onMouseDown}
        onKeyDown={onKeyDown}
      >
        {children}
      </FloatingPanel>
    </>
  );
}

/** The state of a popover that hangs under a button of its own. Spread `trigger` on the button, `popover` on it. */
export function usePopover() {
  const ref = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return {
    isOpen,
    close,
    trigger: { ref, 'aria-haspopup': 'dialog', 'aria-expanded': isOpen, onClick: () => setOpen(!isOpen) } as const,
    popover: { anchor: ref, onClose: close },
  };
}

interface PopoverItemProps extends ComponentProps<'button'> {
  icon?: ReactNode;
  destructive?: boolean;
}

/** A line of a popover that the arrow keys reach. */
export function PopoverItem({ icon, destructive, className, children, ...button }: PopoverItemProps) {
  return (
    <button
      type="button"
      data-choice
      className={cx(styles.line, destructive && !button.disabled && styles.destructive, className)}
      {...button}
    >
      {icon && (
        <span className={styles.icon} aria-hidden>
          {icon}
        </span>
      )}
      {children}
    </button>
  );
}

export const PopoverSeparator = () => <hr className={styles.separator} />;
