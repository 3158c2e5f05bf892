import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';

interface DeletePropertyDialogProps {
  name: string;
  onClose: () => void;
  onConfirm: () => void;
}

/** Asks first, as nothing brings a column and its values back. */
export function DeletePropertyDialog({ name, ...actions }: DeletePropertyDialogProps) {
  return (
    <ConfirmTrashDialog
      isOpen
      variant="delete"
      title="Delete property"
      description={`Delete "${name}"? The rows of this database will no longer show its values. This action cannot be undone.`}
      confirmButtonText="Delete"
      {...actions}
    />
  );
}
