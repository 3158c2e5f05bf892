/*
 * Words a confirmation question for moving an item to the trash or deleting it for good, and
 * leaves the showing to ConfirmDialog. The open state, callbacks and loading flag pass straight
 * through, so nothing is removed here.
 */
import { Trash2 } from 'lucide-react';
import { ConfirmDialog, type ConfirmDialogProps } from './ConfirmDialog';

export interface ConfirmTrashDialogProps
  extends Pick<ConfirmDialogProps, 'isOpen' | 'onClose' | 'onConfirm' | 'cancelButtonText' | 'isLoading'> {
  title?: string;
  itemName?: string;
  itemType?: string;
  description?: string;
  /** What else it does, after the question. */
  note?: string;
  confirmButtonText?: string;
  /**
   * Picks the question and the tone only; the title and button text do not follow it.
   */
  variant?: 'trash' | 'delete';
}

export function ConfirmTrashDialog({
  title = 'Move to Trash',
  itemName = 'this item',
  itemType: _itemType,
  description,
  note = '',
  confirmButtonText = 'Move to Trash',
  variant = 'trash',
  ...dialog
}: ConfirmTrashDialogProps) {
  const isDelete = variant === 'delete';
  // A given description replaces this question, item name included; a note is appended either way.
  const question = isDelete
    ? `Are you sure you want to permanently delete "${itemName}"? This action cannot be undone.`
    : `Are you sure you want to move "${itemName}" to trash? You can restore it later from the trash.`;

  return (
    <ConfirmDialog
      {...dialog}
      {...{ title, confirmButtonText }}
      icon={<Trash2 aria-hidden />}
      description={`${description || question} ${note}`.trim()}
      tone={isDelete ? 'danger' : 'warning'}
    />
  );
}
