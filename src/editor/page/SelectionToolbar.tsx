/*
 * Draws the actions for a block selection twice from one list: as a bar and, when there is a
 * position, as a menu at that point. The store supplies the blocks and the selected ids, from
 * which the shared or mixed colors are worked out at each drawing. All changes go through
 * `operations`; the component itself keeps no more than the state of the color popover. Whether
 * the menu is open belongs to the parent, which is asked to close it.
 */
import { ArrowDown, ArrowUp, Copy, CopyPlus, Palette, Trash2, X } from 'lucide-react';
import { type ReactNode, use } from 'react';
import { AnchoredMenu } from '../../kit/AnchoredMenu';
import { Popover, usePopover } from '../../kit/Popover';
import { resolveColorTokenHex } from '../../shared/contentColors';
import { BlockMenuItem } from '../blocks/BlockMenuItem';
import { PAGE_HEX } from '../blocks/blockLook';
import { BLOCK_COLORS, getSelectionColorState } from '../colors/colors';
import { EditorColorPanel } from '../colors/EditorColorPanel';
import { PageLookContext, useEditor, useEditorState } from './EditorContext';
import type { PopupPosition } from './editorStore';

interface SelectionToolbarProps {
  count: number;
  /**
   * `null` means that no menu is open. A point becomes an anchor without size: top 120 and left 80
   * give bottom 120 and right 80 too.
   */
  menuPosition: PopupPosition | null;
  onCloseMenu: () => void;
}

/** What can be done with several selected blocks at once: as a bar above them, and as a menu at the pointer. */
export function SelectionToolbar({ count, menuPosition, onCloseMenu }: SelectionToolbarProps) {
  const { editor, operations } = useEditor();
  const { readOnly, isDarkMode, pageBackground } = use(PageLookContext);
  const colorPicker = usePopover();
  // This subscription redraws the bar when a block changes, so the color values and the "Mixed"
  // marks follow an edit made while the selection stands.
  const blocks = useEditorState('content', (state) => state.blocks);

  // One block gives "1 block selected", three give "3 blocks selected". The bar and the menu show
  // the same text.
  const countText = `${count} block${count === 1 ? '' : 's'} selected`;
  // Read while drawing, without a subscription of its own. A change of content or new props from
  // the parent bring the next reading.
  const { selectedIds } = editor.store.get().selection;
  // Each color entry gets its own state, because the selected blocks can agree on one and differ
  // in another. Its `key` later tells `colorSelection` which one to change.
  const colors = BLOCK_COLORS.map((entry) => ({
    ...entry,
    state: getSelectionColorState(blocks, selectedIds, entry.key),
  }));
  // A single entry with differing values is enough to mark the button; the popover then shows
  // which one it is.
  const isMixed = colors.some(({ state }) => state.mixed);
  const theme = isDarkMode ? 'dark' : 'light';
  // A page without a background of its own falls back to the theme's page color, so the color
  // panels always have a real color to work against.
  const backgroundHex = resolveColorTokenHex(pageBackground, 'background', theme) ?? PAGE_HEX[theme];

  // The short text is the React key and the label in the bar; the long one is the tooltip, the
  // accessible name and the text in the menu. The bar passes the click event to `work` and the
  // menu passes nothing, so a function listed here without a wrapper must not rely on an argument.
  // `void` drops the result of copying, for which nothing here waits.
  const actions: ReadonlyArray<[short: string, long: string, icon: ReactNode, work: () => void]> = [
    ['Copy', 'Copy selected blocks', <Copy key="" size={16} />, () => void operations.copySelection()],
    ['Duplicate', 'Duplicate selected blocks', <CopyPlus key="" size={16} />, operations.duplicateSelection],
    ['Up', 'Move selected blocks up', <ArrowUp key="" size={16} />, () => operations.moveSelection('up')],
    ['Down', 'Move selected blocks down', <ArrowDown key="" size={16} />, () => operations.moveSelection('down')],
  ];

  // A press inside the bar is stopped there, so pointer handlers of the elements around it do not
  // take it for a press on the page.
  return (
    <>
      <div className="block-selection-toolbar-place">
        <div
          className="block-selection-toolbar"
          role="toolbar"
          aria-label="Selected block actions"
          onPointerDown={(event) => event.stopPropagation()}
        >
          <span className="block-selection-toolbar-count" role="status">
            {countText}
          </span>
          <button type="button" aria-description="Color selected blocks" disabled={readOnly} {...colorPicker.trigger}>
            <Palette aria-hidden size={16} />
            Color{isMixed && ' · Mixed'}
          </button>
          {colorPicker.isOpen && (
            <Popover className="block-selection-colors" label="Selected block colors" {...colorPicker.popover}>
              {colors.map(({ label, role, key, state }) => (
                <div key={key}>
                  {state.mixed && <p>{label} · Mixed</p>}
                  <EditorColorPanel
                    label={label}
                    role={role}
                    value={state.value}
                    backgroundHex={backgroundHex}
                    disabled={readOnly}
                    onChange={(value) => operations.colorSelection(key, value)}
                  />
                </div>
              ))}
            </Popover>
          )}
          {actions.map(([short, long, icon, work]) => (
            <button
              key={short}
              type="button"
              aria-label={long}
              title={long}
              // Without the focus on this button, the next key still acts on the selected blocks.
              onMouseDown={(event) => event.preventDefault()}
              onClick={work}
            >
              {icon}
              <span>{short}</span>
            </button>
          ))}
          <button
            type="button"
            className="block-selection-toolbar-danger"
            aria-label="Delete selected blocks"
            title="Delete selected blocks"
            onClick={() => operations.deleteSelection()}
          >
            <Trash2 aria-hidden size={16} />
            <span>Delete</span>
          </button>
          <button
            type="button"
            aria-label="Clear block selection"
            title="Clear"
            onClick={operations.clearBlockSelection}
          >
            <X aria-hidden size={16} />
          </button>
        </div>
      </div>
      {menuPosition && (
        <AnchoredMenu
          label="Selected block actions"
          className="editor-menu block-selection-context-menu"
          anchor={{ ...menuPosition, bottom: menuPosition.top, right: menuPosition.left }}
          onClose={onCloseMenu}
        >
          <div className="block-handle-menu-label">{countText}</div>
          {[
            ...actions,
            ['Clear', 'Clear selection', <X key="" size={16} />, operations.clearBlockSelection] as const,
          ].map(([short, long, icon, work]) => (
            <BlockMenuItem
              key={short}
              icon={icon}
              onClick={() => {
                // Closing is asked for before the work, so the menu goes away even if the action
                // throws or ends the selection this toolbar is drawn for.
                onCloseMenu();
                work();
              }}
            >
              {long}
            </BlockMenuItem>
          ))}
          <hr className="block-handle-menu-divider" />
          <BlockMenuItem
            icon={<Trash2 size={16} />}
            destructive
            onClick={() => {
              // The same order as for the other entries: the menu is closed before its blocks are
              // deleted.
              onCloseMenu();
              operations.deleteSelection();
            }}
          >
            Delete selected blocks
          </BlockMenuItem>
        </AnchoredMenu>
      )}
    </>
  );
}
