/*
 * Draws the two buttons beside a block and decides what a press, a drag or a key on them does. A
 * pointer press on the handle goes to `startBlockDrag`, which reports back whether it was a press
 * or a drag, while clicks without a pointer toggle the menu directly. Whether the menu is open is
 * kept here and also told to the editor's store, so both change through `setMenu`. Keys that leave
 * the buttons hand the focus to the block's own element.
 */
import { GripVertical, Plus } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { AppPart } from '../../core/app/AppPart';
import { cx } from '../../kit/cx';
import { dragHandle } from '../../kit/hand/pressToDrag';
import { OverlayPart } from '../../kit/OverlayPart';
import type { BlockAppearance } from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { blockMenu } from '../menus/menuParts';
import { WaitingMenu } from '../menus/WaitingMenu';
import { startBlockDrag } from '../page/blockDrag';
import { moveBlockByKeyboard } from '../page/blockKeyboardMove';
import { useEditor } from '../page/EditorContext';
import { blockElementOf } from '../text/caretHints';

interface BlockControlsProps {
  block: EditorBlock;
  /**
   * A nested block cannot be moved from here: its drag gets no id and Space does not start a move.
   * Its menu still opens.
   */
  isNested: boolean;
  /**
   * Changes a class and nothing else. `BlockRow` also draws the controls of the active block while
   * this is false.
   */
  isVisible: boolean;
  appearance: BlockAppearance;
  backgroundHex: string;
}

/** The add button and the handle beside a block. The handle moves the block when dragged and opens its menu when not. */
export function BlockControls({ block, isNested, isVisible, appearance, backgroundHex }: BlockControlsProps) {
  const context = useEditor();
  const { editor, operations } = context;
  const handle = useRef<HTMLButtonElement>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);

  // The store holds the block's id as long as the menu is open and null afterwards. Setting the
  // state alone would leave the two in disagreement.
  const setMenu = (open: boolean) => {
    setMenuOpen(open);
    editor.store.pinControls(open ? block.id : null);
  };

  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    event.stopPropagation();
    if (event.button !== 0) return;
    event.preventDefault();
    // `onPress` toggles from the state at the time of the press, and a drag closes a menu that was
    // open.
    startBlockDrag(event.nativeEvent, {
      blockId: isNested ? null : block.id,
      context,
      onPress: () => setMenu(!isMenuOpen),
      onDragStart: () => setMenu(false),
    });
  };

  const onKeyDown = (event: KeyboardEvent<HTMLButtonElement>) => {
    // Space would otherwise click the button and open the menu. For a nested block it does just
    // that, and Enter does so for both kinds.
    if (event.key === ' ' && !isNested) {
      event.preventDefault();
      moveBlockByKeyboard(block.id, event.currentTarget, context);
    }
  };

  // Hears the keys of both buttons. Tab on the add button is left to the browser, which goes on to
  // the handle; from the handle, the last of the two, Tab leaves the controls.
  const onControlsKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const isLeaving = event.key === 'Tab' && !event.shiftKey && event.target === handle.current;
    const element = blockElementOf(event.currentTarget);
    if (!element || !(isLeaving || event.key === 'Escape')) return;
    // An element without a tab index cannot take the focus from a script. With -1 it can, and
    // still is no stop for Tab.
    element.tabIndex = -1;
    element.focus({ preventScroll: true });
    if (isLeaving) {
      // The browser goes on from the block, into its text: with an editor there, the focus would be kept.
      flushSync(() => {
        // Both changes must be drawn before this handler returns, because the browser moves the
        // focus right after it. Tab is therefore not prevented, unlike Escape, which ends on the
        // block.
        editor.store.setControls(null);
        editor.store.setActive(null);
      });
    } else event.preventDefault();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only hears the keys of the buttons inside
    <div
      ref={dragHandle}
      className={cx('block-controls', isVisible && 'block-controls-visible', isMenuOpen && 'block-controls-menu-open')}
      data-block-selection-handle="true"
      data-block-control-surface="true"
      onKeyDown={onControlsKeyDown}
    >
      <button
        type="button"
        className="block-control-button"
        aria-label="Add block"
        title="Add a block below"
        data-once
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => operations.handleAddBlock('paragraph', block)}
      >
        <Plus aria-hidden size={16} />
      </button>
      <button
        ref={handle}
        type="button"
        className="block-control-button block-control-handle"
        aria-label="Open block actions"
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        aria-description={isNested ? undefined : 'Press Space to move the block with the arrow keys'}
        title={isNested ? 'Click to open the menu' : 'Drag to move, click to open the menu'}
        onPointerEnter={() => void blockMenu.load()}
        onPointerDown={onPointerDown}
        onKeyDown={onKeyDown}
        onClick={(event) => {
          // Pointer clicks are handled on release; this one comes from the keyboard or a screen reader.
          if (event.detail === 0) setMenu(!isMenuOpen);
        }}
      >
        <GripVertical aria-hidden size={16} />
      </button>
      {isMenuOpen && (
        <OverlayPart>
          <AppPart
            part={blockMenu}
            waiting={<WaitingMenu button={handle} onLeave={() => setMenu(false)} />}
            props={{
              ...{ block, isNested, appearance, backgroundHex, handle },
              onClose: () => {
                setMenu(false);
                // The focused menu item goes away with the menu, so the focus returns to the
                // handle, without scrolling the page.
                handle.current?.focus({ preventScroll: true });
              },
            }}
          />
        </OverlayPart>
      )}
    </div>
  );
}
