/*
 * Draws columns and what they hold, with the nested blocks drawn by a function the caller hands
 * in. Unless it is read-only, a column also carries a small button whose menu adds a column before
 * or after it, or deletes it. The menu is a part that loads on demand: pointing at the button
 * starts the loading, and a waiting menu stands in until it is there.
 */
import { Ellipsis } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { AppPart } from '../../core/app/AppPart';
import { OverlayPart } from '../../kit/OverlayPart';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import type { EditorBlock } from '../../shared/records';
import { columnMenu } from '../menus/menuParts';
import { WaitingMenu } from '../menus/WaitingMenu';
import type { BlockComponentProps } from './blockProps';

interface WithNestedBlocks {
  /**
   * Passed in by the caller, so this code need not know the block types that a column may hold.
   */
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

/** Columns side by side; one below the other where there is no room. */
export function ColumnListBlock({ data, renderNestedBlocks }: WithNestedBlocks & Pick<BlockComponentProps, 'data'>) {
  return <div className="column-list-block">{renderNestedBlocks(getNestedBlocks(data))}</div>;
}

/**
 * New blocks are placed relative to the column itself, not to anything inside it.
 */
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
        <ColumnControls
          onAdd={(placement) => onAddBlock('paragraph', data, { placement })}
          onDelete={() => onDeleteBlock(data.id)}
        />
      )}
    </div>
  );
}

interface ColumnControlsProps {
  /**
   * Above means before this column and below means after it.
   */
  onAdd: (placement: 'above' | 'below') => void;
  onDelete: () => void;
}

/** Blocks cover a column wholly, so its own menu stands at its corner. */
function ColumnControls({ onAdd, onDelete }: ColumnControlsProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Gives the focus back to the button without scrolling the page. Leaving the waiting menu closes
  // it without this step.
  const close = () => {
    setOpen(false);
    button.current?.focus({ preventScroll: true });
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
        onPointerEnter={() => void columnMenu.load()}
        onClick={() => setOpen((open) => !open)}
      >
        <Ellipsis aria-hidden size={14} />
      </button>
      {isOpen && (
        <OverlayPart>
          <AppPart
            part={columnMenu}
            waiting={<WaitingMenu button={button} onLeave={() => setOpen(false)} />}
            props={{ button, onAdd, onDelete, onClose: close }}
          />
        </OverlayPart>
      )}
    </div>
  );
}
