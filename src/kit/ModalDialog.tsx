import { type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { cx } from '.';
import styles from './ModalDialog.module.css';

interface ModalDialogProps {
  label: string;
  className?: string;
  /** Escape was pressed. The dialog stays until it is no longer drawn. */
  onCancel: () => void;
  children: ReactNode;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** A dialog over everything, opened from inside a table or page that must not see what happens in it. */
export function ModalDialog({ label, className, onCancel, children }: ModalDialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current;
    if (!element) return;
    const opener = document.activeElement;
    element.showModal();
    return () => {
      element.close();
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  return createPortal(
    <dialog
      ref={dialog}
      aria-label={label}
      className={cx(styles.dialog, className)}
      onCancel={(event) => {
        event.preventDefault();
        event.stopPropagation();
        onCancel();
      }}
      onClick={stop}
      onMouseDown={stop}
      onPointerDown={stop}
      onKeyDown={stop}
    >
      {children}
    </dialog>,
    document.body,
  );
}
