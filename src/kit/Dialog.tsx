import { Dialog as Primitive } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ComponentProps, type SyntheticEvent, useRef, useState } from 'react';
import { cx } from './cx';
import styles from './Dialog.module.css';
import { containPresses, isTouchFirst, tabStopsOf } from './hand/keys';
import { wayBackFromTyping } from './hand/typedAhead';
import { mergeClassName, styled } from './styled';
import { VisuallyHidden } from './VisuallyHidden';

export const Dialog = Primitive.Root;
export const DialogClose = Primitive.Close;
export const DialogOverlay = styled(Primitive.Backdrop, styles.overlay);
export const DialogTitle = styled(Primitive.Title, styles.title);
export const DialogDescription = styled(Primitive.Description, styles.description);

interface DialogContentProps extends ComponentProps<typeof Primitive.Popup> {
  /** The name of the button in the corner. */
  closeLabel?: string;
  /** False for a dialog that brings its own way to close. */
  showClose?: boolean;
  /** While the dialog must stay open. */
  closeDisabled?: boolean;
  /** 400, 512, 720 or 1,040 pixels wide where the window allows it, or the whole window. */
  size?: 'sm' | 'md' | 'lg' | 'xl' | 'full';
  /** Keeps presses and keys from the cell or block that renders the dialog. */
  isolated?: boolean;
}

const CONTAINED = {
  'data-isolated-dialog': '',
  ...containPresses,
  onKeyDown: (event: SyntheticEvent) => event.stopPropagation(),
};

export function DialogContent({
  className,
  children,
  closeLabel = 'Close',
  showClose = true,
  closeDisabled,
  size = 'md',
  isolated = false,
  initialFocus,
  finalFocus,
  ...props
}: DialogContentProps) {
  const [wayBack] = useState(wayBackFromTyping);
  const frame = useRef<HTMLDivElement>(null);
  const field = typeof initialFocus === 'object' ? initialFocus : null;
  const takeFocus = () => {
    const popup = frame.current?.querySelector<HTMLElement>('[role$="dialog"]');
    const first = field?.current ?? (popup && tabStopsOf(popup)[0]);
    // Who wants to search taps the field. Before that, the keyboard would cover what there is to choose from.
    if (first?.matches('[type="search"]') && isTouchFirst()) return popup;
    // The package moves the focus a frame later, and what is typed until then would be lost.
    field?.current?.focus();
    // A name is mostly opened to be written anew.
    if (field?.current instanceof HTMLInputElement) field.current.select();
    return !field?.current;
  };
  return (
    <Primitive.Portal>
      <div ref={frame} {...(isolated && CONTAINED)}>
        <DialogOverlay />
        <Primitive.Popup
          className={mergeClassName(cx(styles.content, styles[size]), className)}
          initialFocus={initialFocus === undefined || field ? takeFocus : initialFocus}
          finalFocus={finalFocus ?? (wayBack && (() => !wayBack()))}
          {...props}
        >
          {children}
          {showClose && (
            <Primitive.Close className={styles.close} disabled={closeDisabled}>
              <X aria-hidden />
              <VisuallyHidden>{closeLabel}</VisuallyHidden>
            </Primitive.Close>
          )}
        </Primitive.Popup>
      </div>
    </Primitive.Portal>
  );
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cx(styles.header, className)} {...props} />;
}
DialogHeader.displayName = 'DialogHeader';

export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cx(styles.footer, className)} {...props} />;
}
DialogFooter.displayName = 'DialogFooter';
