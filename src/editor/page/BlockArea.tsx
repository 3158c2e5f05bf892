import { type KeyboardEvent, type PointerEvent, type RefObject, use, useRef } from 'react';
import { flushSync } from 'react-dom';
import { AppPart, usePreload } from '../../core/app/AppPart';
import { cx } from '../../kit/cx';
import { takesKeys } from '../../kit/hand/keyOwner';
import { beginsEntry, isTypedKey } from '../../kit/hand/keys';
import { OverlayPart } from '../../kit/OverlayPart';
import { findBlock } from '../../shared/blocks/blockTree';
import { AiReviewPanel } from '../ai/AiReviewPanel';
import { formattingToolbar, MENUS, selectionToolbar } from '../menus/menuParts';
import { caretColumn } from '../text/caretHints';
import { CaretNavigationContext } from '../text/editing';
import { returnToText } from '../text/leavingKeys';
import { BlockList } from './BlockList';
import { DatabaseArea } from './DatabaseArea';
import { PageLookContext, useEditor, useEditorState } from './EditorContext';
import type { PopupPosition } from './editorStore';
import { PageMenus } from './PageMenus';
import { useSelectedText } from './selectedText';
import { useBlockSelection } from './useBlockSelection';
import { useHistoryKeys } from './useHistoryKeys';
import { useTextOverBlocks } from './useTextOverBlocks';

/** What a page holds: its blocks, or the database that it is. */
export function BlockArea() {
  const page = useEditor().page();
  return page?.type === 'database' ? <DatabaseArea databaseId={page.id} /> : <Blocks />;
}

function ToolbarOfSelection(props: { menuPosition: PopupPosition | null; onCloseMenu: () => void }) {
  const { editor, operations } = useEditor();
  const { selectedIds } = useEditorState('selection', ({ selection }) => selection);
  // Undo can take selected blocks out of the page.
  useEditorState('order', editor.store.order);
  const count = selectedIds.length === 0 ? 0 : operations.selectedBlocks().length;
  return count === 0 ? null : (
    <OverlayPart>
      <AppPart part={selectionToolbar} props={{ ...props, count }} />
    </OverlayPart>
  );
}

/** Nothing exists of these tools while no text is selected. */
function ToolbarOfText({ list }: { list: RefObject<HTMLElement | null> }) {
  const selected = useSelectedText(list);
  return selected && !use(PageLookContext).readOnly ? (
    <OverlayPart>
      <AppPart part={formattingToolbar} props={selected} />
    </OverlayPart>
  ) : null;
}

/** The page's blocks with everything that belongs to them: menus, selection, the room below. */
function Blocks() {
  const { editor, operations } = useEditor();
  const { store } = editor;
  const navigate = use(CaretNavigationContext);
  const list = useRef<HTMLDivElement>(null);
  const { handlers, menuPosition, closeMenu } = useBlockSelection(list);
  useHistoryKeys(list);
  useTextOverBlocks(list);
  usePreload(MENUS);
  const mode = useEditorState('selection', ({ selection: { isDragging, isSelecting } }) =>
    cx(isDragging && 'block-selection-active', isSelecting && 'is-selecting-blocks'),
  );

  const showControls = (event: PointerEvent) => {
    if (event.pointerType === 'touch' || event.buttons !== 0) return;
    const block = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-block-id]') : null;
    store.setControls(block?.dataset.blockId ?? null);
  };

  /** The keys of a block that holds the focus itself: after Escape in its text, or because it has none. */
  const onBlockKey = (event: KeyboardEvent<HTMLElement>) => {
    const block = event.target instanceof HTMLElement ? event.target : null;
    const blockId = block?.dataset.blockId;
    if (!block || !blockId) return;
    const handle = block.querySelector<HTMLElement>(':scope > .block-controls > .block-control-handle');
    if (handle && (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))) {
      event.preventDefault();
      handle.click();
      return;
    }
    const command = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : null;
    const select = (selectedIds: string[]) => store.setSelection({ ...store.get().selection, selectedIds });
    if (command === 'a') {
      // The browser would select the whole app.
      event.preventDefault();
      select(editor.blocks.map(({ id }) => id));
      return;
    }
    const data = findBlock(editor.blocks, blockId);
    if (data && (command === 'c' || command === 'x') && document.getSelection()?.isCollapsed !== false) {
      event.preventDefault();
      if (command === 'x') select([blockId]);
      void (command === 'x' ? operations.cutSelection() : operations.handleCopyBlock(data));
      return;
    }
    // Forwards, the buttons beside the block come first. Past them, its own editor would take the focus and keep it.
    if (event.key === 'Tab' && (event.shiftKey || !handle)) flushSync(() => store.setActive(null));
    // Several selected blocks have no line that a letter could go to.
    const hasSelected = store.get().selection.selectedIds.length > 0;
    if (hasSelected && (isTypedKey(event) || event.key === 'Enter')) return;
    const isTyped = isTypedKey(event) || (event.key === ' ' && !command);
    if (isTyped && !hasSelected && returnToText(block)) return;
    // What was just cut here comes back by itself.
    if (isTypedKey(event) || (beginsEntry(event) && !editor.hasCut)) {
      // The browser writes or pastes where the focus is after this.
      flushSync(() => {
        if (block.querySelector('[data-rich-text-display]')) editor.focusBlock(blockId, 'end');
        else operations.handleAddBlock('paragraph', data);
      });
      return;
    }
    if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
    if (event.key === 'Enter') operations.handleAddBlock('paragraph', data);
    else if (event.key === 'Backspace' || event.key === 'Delete') {
      operations.handleDeleteBlock(blockId, { mergeWithPrevious: event.key === 'Backspace' });
    } else if (event.key === 'ArrowUp' || event.key === 'ArrowDown') {
      const direction = event.key === 'ArrowUp' ? 'up' : 'down';
      if (!navigate?.({ element: block, direction, x: block.getBoundingClientRect().left })) return;
      // The next Backspace is for the text that the caret went to.
      operations.clearBlockSelection();
      // At a blank the browser would turn a page: whoever types goes on here.
    } else if (event.key !== ' ') return;
    event.preventDefault();
  };

  return (
    <div className="page-content-wrapper" {...takesKeys} {...handlers}>
      <PageMenus />
      <AiReviewPanel />
      <div className={cx('page-content', mode)}>
        <ToolbarOfSelection menuPosition={menuPosition} onCloseMenu={closeMenu} />
        <ToolbarOfText list={list} />
        {/* biome-ignore lint/a11y/noStaticElementInteractions: hears the keys and the pointer for the blocks in it */}
        <div
          ref={list}
          className="block-editor-container"
          onKeyDown={onBlockKey}
          onPointerDownCapture={() => {
            caretColumn.x = null;
          }}
          onPointerOver={showControls}
          onPointerLeave={() => store.setControls(null)}
        >
          <BlockList />
        </div>
      </div>
    </div>
  );
}
