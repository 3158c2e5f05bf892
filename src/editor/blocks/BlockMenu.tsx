/*
 * Shows the menu of one block and passes each choice on to the editor's operations, or to
 * `handleBlockChange` for a color. Items close the menu before they act, apart from the one for
 * colors, which opens a panel beside itself and leaves the menu open until a color is chosen. The
 * block's kind and place decide what is offered: colors and other types appear where the block
 * allows them, and moving, copying and duplicating are disabled for a nested block.
 */
import { ArrowDown, ArrowUp, Copy, CopyPlus, Link, Palette, Plus, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { AnchoredMenu } from '../../kit/AnchoredMenu';
import { Popover } from '../../kit/Popover';
import { type BlockAppearance, isColorableBlock } from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { BLOCK_COLORS, setBlockAppearanceColor } from '../colors/colors';
import { EditorColorPanel } from '../colors/EditorColorPanel';
import { turnIntoItems } from '../model/slashCommands';
import { canTurnInto } from '../model/turnInto';
import { useEditor } from '../page/EditorContext';
import { BlockMenuItem } from './BlockMenuItem';
import { CommandIcon } from './commandIcons';

/** The menu scrolls instead of reaching over the top bar. */
const PLACEMENT = { maxHeight: 452, enough: 280, margin: 52 };

const Divider = () => <hr className="block-handle-menu-divider" />;
const Label = ({ children }: { children: string }) => <div className="block-handle-menu-label">{children}</div>;

interface BlockMenuProps {
  block: EditorBlock;
  isNested: boolean;
  appearance: BlockAppearance;
  backgroundHex: string;
  /**
   * The button that opened the menu, which the menu is placed against.
   */
  handle: { readonly current: HTMLElement | null };
  /**
   * In `BlockControls` this also puts the focus back on the handle, so it has to run before an
   * action that places the caret.
   */
  onClose: () => void;
}

/** Everything that can be done with one block. */
export function BlockMenu({ block, isNested, appearance, backgroundHex, handle, onClose }: BlockMenuProps) {
  const { editor, operations } = useEditor();
  const [isColorOpen, setColorOpen] = useState(false);
  // The color panel is placed against this item, not against the handle.
  const colorItem = useRef<HTMLDivElement>(null);
  // Searches the top level of the page, so a nested block gets -1. That alone would disable "Move
  // up" but not "Move down", which is why both also ask `isNested`. On a page of three blocks, the
  // last has index 2, equal to the length minus 1, and cannot go down; a single block has index 0
  // and can go neither way.
  const index = editor.blocks.findIndex(({ id }) => id === block.id);

  // Makes an item that closes the menu and then does its work. The name is more than a label:
  // `Delete block` is compared to give that item its warning look, so the two places must be
  // renamed together. Values in `extra` come later and win over the ones above them.
  const item = (name: string, icon: React.ReactNode, work: () => void, extra: { disabled?: boolean } = {}) => (
    <BlockMenuItem
      icon={icon}
      destructive={name === 'Delete block'}
      {...extra}
      onClick={() => {
        // In the other order, the focus that goes back to the handle would take the caret away
        // from the block that the work has just focused, such as a newly added one.
        onClose();
        work();
      }}
    >
      {name}
    </BlockMenuItem>
  );

  return (
    <AnchoredMenu
      label="Block actions"
      className="editor-menu block-handle-menu"
      anchor={handle}
      placement={PLACEMENT}
      onClose={onClose}
    >
      <Label>Insert</Label>
      {item('Insert above', <Plus size={16} />, () =>
        operations.handleAddBlock('paragraph', block, { placement: 'above' }),
      )}
      {item('Add block below', <Plus size={16} />, () => operations.handleAddBlock('paragraph', block))}
      <Divider />
      <Label>Actions</Label>
      {item('Duplicate block', <CopyPlus size={16} />, () => operations.handleDuplicateBlock(block), {
        disabled: isNested,
      })}
      {item('Copy block', <Copy size={16} />, () => void operations.handleCopyBlock(block), { disabled: isNested })}
      {item('Copy link to block', <Link size={16} />, () => void operations.handleCopyBlockLink(block), {
        disabled: isNested,
      })}
      {isColorableBlock(block) && (
        <>
          <Divider />
          <BlockMenuItem
            icon={<Palette size={16} />}
            ref={colorItem}
            aria-haspopup="dialog"
            aria-expanded={isColorOpen}
            onClick={() => setColorOpen((open) => !open)}
          >
            Color
          </BlockMenuItem>
          {isColorOpen && (
            // A menu may hold only menu items, so the fields and buttons stand in a panel of their own.
            <Popover
              className="block-handle-color-controls"
              label="Block color"
              anchor={colorItem}
              onClose={() => setColorOpen(false)}
            >
              {BLOCK_COLORS.map(({ label, role, key }) => (
                <EditorColorPanel
                  key={key}
                  label={label}
                  role={role}
                  value={appearance[key]}
                  backgroundHex={backgroundHex}
                  onChange={(color) => {
                    // The panel is drawn inside the menu, so closing the menu removes both. One
                    // choice of color ends the visit, and a second color needs the menu again.
                    onClose();
                    editor.handleBlockChange(block.id, {
                      properties: setBlockAppearanceColor(block, key, color).properties,
                    });
                  }}
                />
              ))}
            </Popover>
          )}
        </>
      )}
      <Divider />
      <Label>Move</Label>
      {item('Move up', <ArrowUp size={16} />, () => operations.handleMoveBlock(block.id, 'up'), {
        disabled: isNested || index <= 0,
      })}
      {item('Move down', <ArrowDown size={16} />, () => operations.handleMoveBlock(block.id, 'down'), {
        disabled: isNested || index === editor.blocks.length - 1,
      })}
      <Divider />
      {item('Delete block', <Trash2 size={16} />, () => operations.handleDeleteBlock(block.id))}
      {canTurnInto(block) && (
        <>
          <Divider />
          <Label>Turn into</Label>
          {turnIntoItems.map(({ id, name }) => (
            <BlockMenuItem
              key={id}
              icon={<CommandIcon id={id} size={16} />}
              aria-label={`Turn into ${name}`}
              onClick={() => {
                // These items do not use `item`, since they need a key and a spoken name such as
                // "Turn into" with the type. They have to keep the same order themselves: close,
                // then change the block.
                onClose();
                operations.turnInto(block, id);
              }}
            >
              {name}
            </BlockMenuItem>
          ))}
        </>
      )}
    </AnchoredMenu>
  );
}
