import { ConfirmTrashDialog } from '../../../kit';

interface DeleteOptionDialogProps {
  /** What the options are called that go. */
  names: readonly string[];
  onClose: () => void;
  onConfirm: () => void;
}

/** The question before options leave the rows, wherever they are removed. */
export function DeleteOptionDialog({ names, ...actions }: DeleteOptionDialogProps) {
  const list = new Intl.ListFormat('en').format(names.map((name) => `"${name}"`));
  const isOne = names.length === 1;
  return (
    <ConfirmTrashDialog
      isOpen
      variant="delete"
      title={isOne ? 'Delete option' : 'Delete options'}
      description={`Delete ${list} and take ${isOne ? 'it' : 'them'} out of every row? This action cannot be undone.`}
      confirmButtonText="Delete"
      {...actions}
    />
  );
}
