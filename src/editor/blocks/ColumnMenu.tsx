/*
 * The menu of a single column, with items to add a column on either side or delete it.
 */
import { ArrowLeftToLine, ArrowRightToLine, Trash2 } from 'lucide-react';
import type { RefObject } from 'react';
import { AnchoredMenu } from '../../kit/AnchoredMenu';
import { BlockMenuItem } from './BlockMenuItem';

interface ColumnMenuProps {
  button: RefObject<HTMLElement | null>;
  onAdd: (placement: 'above' | 'below') => void;
  onDelete: () => void;
  onClose: () => void;
}

export function ColumnMenu({ button, onAdd, onDelete, onClose }: ColumnMenuProps) {
  // Closes first and works second. Closing may move the focus back to the button, which would take
  // it away from whatever the work has focused, and after a delete the button may be gone.
  const choose = (work: () => void) => () => {
    onClose();
    work();
  };
  return (
    <AnchoredMenu label="Column actions" className="editor-menu block-handle-menu" anchor={button} onClose={onClose}>
      <BlockMenuItem icon={<ArrowLeftToLine size={16} />} onClick={choose(() => onAdd('above'))}>
        Add column before
      </BlockMenuItem>
      <BlockMenuItem icon={<ArrowRightToLine size={16} />} onClick={choose(() => onAdd('below'))}>
        Add column after
      </BlockMenuItem>
      <BlockMenuItem icon={<Trash2 size={16} />} destructive onClick={choose(onDelete)}>
        Delete column
      </BlockMenuItem>
    </AnchoredMenu>
  );
}
