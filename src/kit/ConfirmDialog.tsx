import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import { Button } from './Button';
import styles from './ConfirmDialog.module.css';
import { cx } from './cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './Dialog';
import { Spinner } from './Spinner';

export interface ConfirmDialogProps {
  isOpen: boolean;
  onClose: () => void;
  onConfirm: () => void;
  title: string;
  icon?: ReactNode;
  description: ReactNode;
  confirmButtonText: string;
  cancelButtonText?: string;
  isLoading?: boolean;
  /** How far the step goes: what can be taken back, or what cannot. */
  tone?: 'warning' | 'danger';
  /** Gets the focus afterward, when that is not what had it before. */
  finalFocus?: ComponentProps<typeof DialogContent>['finalFocus'];
}

/** Asks before a step that hurts when it was taken by mistake. */
export function ConfirmDialog({
  isOpen,
  onClose,
  onConfirm,
  isLoading = false,
  finalFocus,
  ...texts
}: ConfirmDialogProps) {
  // While the dialog fades out, its owner may have forgotten already what it asked about.
  const shown = useRef(texts);
  if (isOpen) shown.current = texts;
  const confirm = useRef<HTMLButtonElement>(null);
  const wasLoading = useRef(false);
  useEffect(() => {
    // The step has failed. Its button lost the focus while it was disabled.
    if (wasLoading.current && !isLoading && isOpen) confirm.current?.focus();
    wasLoading.current = isLoading;
  }, [isLoading, isOpen]);
  const { title, icon, description, confirmButtonText, cancelButtonText = 'Cancel', tone } = shown.current;
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent role="alertdialog" finalFocus={finalFocus}>
        <DialogHeader>
          <DialogTitle className={cx(styles.title, tone && styles[tone])}>
            {icon}
            {title}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="outline" onClick={onClose} disabled={isLoading}>
            {cancelButtonText}
          </Button>
          <Button
            ref={confirm}
            variant={tone === 'danger' ? 'destructive' : 'default'}
            className={cx(tone === 'warning' && styles.warn)}
            onClick={onConfirm}
            disabled={isLoading}
          >
            {isLoading ? (
              <>
                <Spinner /> Processing...
              </>
            ) : (
              confirmButtonText
            )}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
