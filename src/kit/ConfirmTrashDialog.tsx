import { Trash2 } from 'lucide-react';
import { Button } from './Button';
import styles from './ConfirmTrashDialog.module.css';
import { cx } from './cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './Dialog';
import { Spinner } from './Spinner';

export interface ConfirmTrashDialogProps {
  isOpen: boolean;
  onClose: () => void;
  onConfirm: () => void;
  title?: string;
  itemName?: string;
  itemType?: string;
  description?: string;
  confirmButtonText?: string;
  cancelButtonText?: string;
  isLoading?: boolean;
  variant?: 'trash' | 'delete';
}

export function ConfirmTrashDialog({
  isOpen,
  onClose,
  onConfirm,
  title = 'Move to Trash',
  itemName = 'this item',
  description,
  confirmButtonText = 'Move to Trash',
  cancelButtonText = 'Cancel',
  isLoading = false,
  variant = 'trash',
}: ConfirmTrashDialogProps) {
  const isDelete = variant === 'delete';
  const question = isDelete
    ? `Are you sure you want to permanently delete "${itemName}"? This action cannot be undone.`
    : `Are you sure you want to move "${itemName}" to trash? You can restore it later from the trash.`;

  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent role="alertdialog">
        <DialogHeader>
          <DialogTitle className={cx(styles.title, isDelete && styles.delete)}>
            <Trash2 aria-hidden />
            {title}
          </DialogTitle>
          <DialogDescription>{description || question}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="outline" onClick={onClose} disabled={isLoading}>
            {cancelButtonText}
          </Button>
          <Button
            variant={isDelete ? 'destructive' : 'default'}
            className={cx(!isDelete && styles.warn)}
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
