import { ArrowLeftToLine, ArrowRightToLine, Ellipsis, Trash2 } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { AnchoredMenu } from '../../kit/AnchoredMenu';
import type { EditorBlock } from '../../shared/records';
import { getNestedBlocks } from '../model/blocks';
import { BlockMenuItem } from './BlockMenuItem';
import type { BlockComponentProps } from './blockProps';

interface WithNestedBlocks {
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

/** Columns side by side; one below the other where there is no room. */
export function ColumnListBlock({ data, renderNestedBlocks }: WithNestedBlocks & Pick<BlockComponentProps, 'data'>) {
  return <div className="column-list-block">{renderNestedBlocks(getNestedBlocks(data))}</div>;
}

export function ColumnBlock({
  data,
  readOnly,
  onAddBlock,
  onDeleteBlock,
  renderNestedBlocks,
}: WithNestedBlocks & BlockComponentProps) {
  return (
    <div className="column-block">
      {renderNestedBlocks(getNestedBlocks(data))}
      {!readOnly && (
        <ColumnMenu
          onAdd={(placement) => onAddBlock('paragraph', data, { placement })}
          onDelete={() => onDeleteBlock(data.id)}
        />
      )}
    </div>
  );
}

interface ColumnMenuProps {
  onAdd: (placement: 'above' | 'below') => void;
  onDelete: () => void;
}

/** Blocks cover a column wholly, so its own menu stands at its corner. */
function ColumnMenu({ onAdd, onDelete }: ColumnMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => {
    setOpen(false);
    button.current?.focus({ preventScroll: true });
  };
  const choose = (work: () => void) => () => {
    close();
    work();
  };
  return (
    <div className="column-controls" data-block-control-surface="true">
      <button
        ref={button}
        type="button"
        aria-label="Open column actions"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => setOpen((open) => !open)}
      >
        <Ellipsis aria-hidden size={14} />
      </button>
      {isOpen && (
        <AnchoredMenu label="Column actions" className="editor-menu block-handle-menu" anchor={button} onClose={close}>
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
      )}
    </div>
  );
}
