import { type ComponentProps, type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { Floating, type FloatingProps } from './Floating';
import { rememberFocus } from './hand/focusHandover';
import { holdEntry } from './hand/keyOwner';

/* Dialogs that hold work in progress: unlike a popover, they stay open when something beside them is pressed. */

/** A panel kept beside its anchor. Its owner says where the focus goes and what closes it. */
export function FloatingPanel({ label, ...props }: FloatingProps & { label: string }) {
  return <Floating role="dialog" aria-label={label} tabIndex={-1} {...props} />;
}

/** Keeps the focus out of what a panel covers. Menus and dialogs that it opens stand beside the application. */
function useFocusInside(panel: RefObject<HTMLElement | null>, isCovering: boolean): void {
  useEffect(() => {
    const application = panel.current?.closest('body > *');
    if (!isCovering || !application) return;
    const restoreFocus = ({ target }: Event) => {
      if (target instanceof Node && !panel.current?.contains(target)) panel.current?.focus({ preventScroll: true });
    };
    application.addEventListener('focusin', restoreFocus);
    return () => application.removeEventListener('focusin', restoreFocus);
  }, [panel, isCovering]);
}

const isField = (target: HTMLElement): boolean => target.isContentEditable || target.matches('input, textarea, select');

interface PanelProps extends Pick<ComponentProps<'section'>, 'className' | 'children'> {
  label: string;
  /** It covers the application, and the focus stays in it. */
  modal?: boolean;
  onClose: () => void;
}

/** A panel placed by its class. It takes the focus while it is rendered, gives it back, and closes on Escape. */
export function Panel({ label, modal = false, onClose, ...props }: PanelProps) {
  const panel = useRef<HTMLElement>(null);
  useFocusInside(panel, modal);
  useEffect(() => {
    const { activeElement: opener } = document;
    const giveFocusBack = rememberFocus();
    panel.current?.focus({ preventScroll: true });
    return () => {
      if (opener) holdEntry(opener);
      giveFocusBack();
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { target, key } = event;
    if (key !== 'Escape' || event.defaultPrevented) return;
    // What was opened inside the panel closes first.
    if (!(target instanceof HTMLElement) || !panel.current?.contains(target)) return;
    if (!isField(target)) onClose();
    // The first one leaves the field.
    else if (document.activeElement === target) panel.current.focus({ preventScroll: true });
  };
  return (
    <section
      ref={panel}
      role="dialog"
      aria-modal={modal || undefined}
      aria-label={label}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      {...props}
    />
  );
}
