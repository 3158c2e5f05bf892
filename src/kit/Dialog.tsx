import { Dialog as Primitive } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './Dialog.module.css';
import { dress, withLook } from './dress';
import { VisuallyHidden } from './VisuallyHidden';

export const Dialog = Primitive.Root;
export const DialogTrigger = Primitive.Trigger;
export const DialogClose = Primitive.Close;
export const DialogOverlay = dress(Primitive.Backdrop, styles.overlay);
export const DialogTitle = dress(Primitive.Title, styles.title);
export const DialogDescription = dress(Primitive.Description, styles.description);

interface DialogContentProps extends ComponentProps<typeof Primitive.Popup> {
  /** The name of the button in the corner. */
  closeLabel?: string;
}

export function DialogContent({ className, children, closeLabel = 'Close', ...props }: DialogContentProps) {
  return (
    <Primitive.Portal>
      <DialogOverlay />
      <Primitive.Popup className={withLook(styles.content, className)} {...props}>
        {children}
        <Primitive.Close className={styles.close}>
          <X aria-hidden />
          <VisuallyHidden>{closeLabel}</VisuallyHidden>
        </Primitive.Close>
      </Primitive.Popup>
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
