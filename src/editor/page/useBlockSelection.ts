import { type MouseEvent, type PointerEvent, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { scrollAtEdges } from '../../kit/edgeScroll';
import { giveKeysTo, keysIn } from '../../kit/hand/keyOwner';
import { isMac } from '../../kit/hand/keys';
import { hasPressClosed } from '../../kit/hand/secondPress';
import { createBlockOfType, getNestedBlocks, getTextRuns, isSplittableTextBlock } from '../../shared/blocks/blocks';
import { findBlock } from '../../shared/blocks/blockTree';
import { getBlockIdRange } from '../model/blockLists';
import { caretPlaceAt, placeOnLine } from '../text/caretGeometry';
import { blockElementOf } from '../text/caretHints';
import { lengthUpTo } from '../text/fieldCaret';
import { findNearestBlockByY, scrollParentOf, topBlockElement } from './blockGeometry';
import { useEditor } from './EditorContext';
import type { PopupPosition } from './editorStore';
import { DISPLAYED_TEXT, displayedPlace, displayedText, TEXT } from './selectedText';

/** Pointer travel from which on a press on the margin selects blocks. */
const SELECTION_THRESHOLD = 6;

/** So far inside a text, a height hits the letters of its first or last line and not the room around them. */
const INTO_LINE = 10;

/** Whoever wants the first letter may click as far before it; further out lies the margin. A drag may leave its line as far. */
const BESIDE_TEXT = 8;

const EDITABLE = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';
const INTERACTIVE =
  'input, textarea, select, button, a, .editor-menu, .block-selection-toolbar, .block-selection-colors, .slash-command-menu, .mention-popup';

const isInside = (target: EventTarget | null, selector: string) => {
  const element = target instanceof Element ? target : target instanceof Node ? target.parentElement : null;
  return element?.closest(selector) != null;
};
const isInHandle = (target: EventTarget | null) => isInside(target, '[data-block-selection-handle="true"]');
const isInControls = (target: EventTarget | null) => isInside(target, '[data-block-control-surface="true"]');
const isInContent = (target: EventTarget | null) => isInside(target, '[data-block-content="true"]');

interface Gesture {
  pointerId: number;
  anchorId: string;
  startX: number;
  startY: number;
  isActive: boolean;
  /** Where the pointer is now: the page scrolls on under one that is held at the window's edge. */
  x: number;
  y: number;
  endScroll?: () => void;
}

/** A press beside a text, which counts as one on its nearest letter. */
interface PressBeside {
  blockId: string;
  offset: number;
  x: number;
  y: number;
}

/** The place in a text that is nearest to one on the screen. */
function nearestPlace(text: Element, x: number, y: number) {
  const { top, bottom } = text.getBoundingClientRect();
  return placeOnLine(text, x, Math.min(Math.max(y, top + INTO_LINE), bottom - INTO_LINE));
}

function offsetAt(text: Element, x: number, y: number): number {
  const place = nearestPlace(text, x, y);
  return place ? lengthUpTo(text, place.node, place.offset) : Number.MAX_SAFE_INTEGER;
}

function isInSelectedText(x: number, y: number): boolean {
  const selection = document.getSelection();
  const place = selection?.isCollapsed === false ? caretPlaceAt(x, y) : null;
  return place !== null && selection?.getRangeAt(0).isPointInRange(place.node, place.offset) === true;
}

/** Selecting whole blocks by a drag over the page's margin, and writing on below the last block. */
export function useBlockSelection(list: RefObject<HTMLElement | null>) {
  const { editor, operations } = useEditor();
  const gesture = useRef<Gesture | null>(null);
  const clearingPointer = useRef<number | null>(null);
  /** Only a press on the page's free room writes on below the last block; one in a text or a popup may end there too. */
  const isPressOnPage = useRef(false);
  const pressBesideText = useRef<PressBeside | null>(null);
  /** Browsers send a mouse's press after a finger's release. It would take the focus from the line that has just got it. */
  const isAfterTap = useRef(false);
  const [menuPosition, setMenuPosition] = useState<PopupPosition | null>(null);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { selectedIds } = editor.store.get().selection;
      if (selectedIds.length === 0 || event.defaultPrevented) return;
      const keys = keysIn(list.current);
      // The tools of the selection stand in no block.
      const blockId = document.activeElement?.closest<HTMLElement>('[data-block-id]')?.dataset.blockId;
      const isElsewhere = blockId ? !selectedIds.includes(blockId) : keys === 'text';
      if (keys === null || (keys !== 'place' && isElsewhere)) return;
      const command = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : null;
      if (event.key === 'Escape') operations.clearBlockSelection();
      else if (command === 'c') void operations.copySelection();
      else if (command === 'x') void operations.cutSelection();
      else if (event.key === 'Delete' || event.key === 'Backspace') operations.deleteSelection();
      else if (command === 'v') {
        // The browser pastes where the focus is after this.
        flushSync(() => operations.deleteSelection({ line: createBlockOfType('paragraph') }));
        return;
      } else return;
      event.preventDefault();
      event.stopPropagation();
    };
    const onSelectStart = (event: Event) => gesture.current && event.preventDefault();
    // Before the text of a selected block sees the key.
    document.addEventListener('keydown', onKeyDown, true);
    document.addEventListener('selectstart', onSelectStart);
    return () => {
      document.removeEventListener('keydown', onKeyDown, true);
      document.removeEventListener('selectstart', onSelectStart);
      gesture.current?.endScroll?.();
    };
  }, [editor, operations, list]);

  // The menu belongs to what stood under the pointer.
  useEffect(() => {
    if (!menuPosition) return;
    const close = () => setMenuPosition(null);
    window.addEventListener('scroll', close, { capture: true, once: true });
    return () => window.removeEventListener('scroll', close, { capture: true });
  }, [menuPosition]);

  const handlers = useMemo(() => {
    const blockAt = (event: { target: EventTarget; clientX: number; clientY: number }) => {
      if (!list.current) return null;
      const target = event.target instanceof Element ? event.target : null;
      const block = topBlockElement(target, list.current) ?? findNearestBlockByY(list.current, event.clientY);
      return block?.dataset.blockId ?? null;
    };

    const isInSelectedBlock = (event: MouseEvent) =>
      editor.store.get().selection.selectedIds.includes(blockAt(event) ?? '');

    /** The browser's menu offers to paste, and other spellings, only where there is a caret when it opens. */
    const placeCaretForMenu = (event: MouseEvent) => {
      const { target, button, ctrlKey, clientX, clientY } = event;
      // A link has a menu of its own.
      const text = target instanceof Element && !target.closest('a') && target.closest(DISPLAYED_TEXT);
      const blockId = text && blockElementOf(text)?.dataset.blockId;
      if (!blockId || !editor.hasBlock(blockId) || editor.isLocked) return;
      if (!(button === 2 || (ctrlKey && isMac())) || isInSelectedText(clientX, clientY) || isInSelectedBlock(event))
        return;
      event.preventDefault();
      editor.store.clearBlockSelection();
      flushSync(() => editor.focusBlock(blockId, offsetAt(text, clientX, clientY)));
    };

    /** Selects text for as long as the pointer stays on the line that was pressed. */
    const selectTextUpTo = ({ x, y }: Gesture): boolean => {
      const press = pressBesideText.current;
      const text = press && displayedText(press.blockId);
      const start = press && displayedPlace(press);
      if (!text || !start) return false;
      const { top, bottom } = text.getBoundingClientRect();
      if (y < Math.min(top, press.y) - BESIDE_TEXT || y > Math.max(bottom, press.y) + BESIDE_TEXT) return false;
      const end = nearestPlace(text, x, y) ?? start;
      editor.store.clearBlockSelection();
      window.getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset);
      return true;
    };

    const selectUpToPointer = () => {
      const [current, blocks] = [gesture.current, list.current];
      const focusId = current && blocks && findNearestBlockByY(blocks, current.y)?.dataset.blockId;
      if (!focusId) return;
      current.isActive = true;
      current.endScroll ??= scrollAtEdges(scrollParentOf(blocks), current.startY, () => current.y, {
        onScroll: selectUpToPointer,
      });
      flushSync(() => editor.store.setActive(null));
      if (selectTextUpTo(current)) return;
      window.getSelection()?.removeAllRanges();
      const { selection } = editor.store.get();
      if (selection.focusId === focusId && selection.isDragging) return;
      const selectedIds = getBlockIdRange(editor.blocks, current.anchorId, focusId);
      if (selectedIds.length === 0) return;
      const { anchorId } = current;
      editor.store.setSelection({ anchorId, focusId, selectedIds, isDragging: true, isSelecting: true });
    };

    const endGesture = () => {
      gesture.current?.endScroll?.();
      gesture.current = null;
    };

    const clearOnRelease = (event: PointerEvent) => {
      if (editor.store.get().selection.selectedIds.length > 0) clearingPointer.current = event.pointerId;
    };

    const focusBelowLastBlock = (event: PointerEvent) => {
      const last = editor.blocks.at(-1);
      if (!last) {
        operations.handleAddBlock('paragraph');
        return;
      }
      const element = document.getElementById(`block-${last.id}`);
      if (element && event.clientY < element.getBoundingClientRect().bottom) return;
      const hasContent = getTextRuns(last).some((run) => run.text.trim() !== '') || getNestedBlocks(last).length > 0;
      if (isSplittableTextBlock(last) && !hasContent) editor.focusBlock(last.id);
      else operations.handleAddBlock('paragraph', last);
    };

    /**
     * Between two lines and before them there are some pixels that belong to no text. A click there writes in the
     * nearest line.
     */
    const textBeside = ({ target, clientX, clientY }: PointerEvent): PressBeside | null => {
      const element = target instanceof Element ? target.closest<HTMLElement>('.block-container') : null;
      const block = findBlock(editor.blocks, element?.dataset.blockId ?? '');
      const text = element?.querySelector(TEXT);
      if (!block || !text || blockElementOf(text) !== element || editor.isLocked) return null;
      if (text.contains(target as Node) || isInside(target, EDITABLE)) return null;
      const { left, right, top, bottom } = text.getBoundingClientRect();
      const isOnLine = clientY >= top && clientY <= bottom;
      if (!isOnLine && (!isSplittableTextBlock(block) || getNestedBlocks(block).length > 0)) return null;
      const isNear = clientX >= left - BESIDE_TEXT || (isOnLine && isInContent(target));
      if (!isNear || clientX > right) return null;
      return { blockId: block.id, offset: offsetAt(text, clientX, clientY), x: clientX, y: clientY };
    };

    /** Where no pointer hovers, a block shows its handle while it is active: a press makes one without a text active. */
    const activateBlockWithoutText = ({ target, currentTarget }: MouseEvent<HTMLElement>) => {
      if (!matchMedia('(hover: none)').matches) return;
      if (!(target instanceof Element) || !currentTarget.contains(target)) return;
      const block = blockElementOf(target);
      const blockId = block?.dataset.blockId;
      const { activeId } = editor.store.get();
      if (!block || !blockId || activeId === blockId) return;
      const text = block.querySelector(TEXT);
      if (text && blockElementOf(text) === block) {
        const isWriting = document.activeElement?.closest<HTMLElement>('[data-block-id]')?.dataset.blockId === activeId;
        // On a checkbox or in a toggle's body, the handle of the block before would be taken for that of this one.
        if (!target.closest(TEXT) && !isWriting) editor.store.setActive(null);
        return;
      }
      editor.store.setActive(blockId);
      if (block.contains(document.activeElement)) return;
      block.tabIndex = -1;
      block.focus({ preventScroll: true });
    };

    return {
      onClick: activateBlockWithoutText,

      onPointerDown: (event: PointerEvent<HTMLElement>) => {
        isPressOnPage.current = false;
        pressBesideText.current = null;
        isAfterTap.current = false;
        if (event.button !== 0 || !(event.currentTarget as Node).contains(event.target as Node)) return;
        const inHandle = isInHandle(event.target);
        if (isInside(event.target, INTERACTIVE) && !inHandle) {
          clearOnRelease(event);
          return;
        }
        pressBesideText.current = textBeside(event);
        if (!pressBesideText.current && isInContent(event.target) && !inHandle && !isInControls(event.target)) {
          clearOnRelease(event);
          return;
        }
        if (isInside(event.target, EDITABLE) && !inHandle) return;
        isPressOnPage.current = !hasPressClosed();
        const anchorId = blockAt(event);
        if (!anchorId) {
          editor.store.clearBlockSelection();
          return;
        }
        // A finger on the margin scrolls the page.
        if (event.pointerType === 'touch') return;
        if (!isInControls(event.target)) {
          event.preventDefault();
          window.getSelection()?.removeAllRanges();
          giveKeysTo(event.currentTarget);
        }
        gesture.current = {
          pointerId: event.pointerId,
          anchorId,
          startX: event.clientX,
          startY: event.clientY,
          isActive: false,
          x: event.clientX,
          y: event.clientY,
        };
        event.currentTarget.setPointerCapture(event.pointerId);
        const { selection } = editor.store.get();
        editor.store.setSelection({ ...selection, anchorId, focusId: anchorId, isSelecting: true });
      },

      onPointerMove: (event: PointerEvent<HTMLElement>) => {
        const current = gesture.current;
        if (!current || current.pointerId !== event.pointerId || !list.current) return;
        const travel = Math.hypot(event.clientX - current.startX, event.clientY - current.startY);
        if (!current.isActive && travel < SELECTION_THRESHOLD) return;
        event.preventDefault();
        Object.assign(current, { x: event.clientX, y: event.clientY });
        selectUpToPointer();
      },

      onPointerUp: (event: PointerEvent<HTMLElement>) => {
        const wasPressedOnPage = isPressOnPage.current;
        isPressOnPage.current = false;
        if (clearingPointer.current === event.pointerId) {
          clearingPointer.current = null;
          setTimeout(operations.clearBlockSelection);
        }
        const current = gesture.current;
        if (current?.pointerId === event.pointerId) {
          endGesture();
          event.currentTarget.releasePointerCapture(event.pointerId);
          if (current.isActive) {
            event.preventDefault();
            const { selection } = editor.store.get();
            editor.store.setSelection({ ...selection, isDragging: false, isSelecting: false });
            return;
          }
          editor.store.clearBlockSelection();
        }
        // With the pointer captured, the release names the content area and not what lies under the pointer.
        const under = document.elementFromPoint(event.clientX, event.clientY);
        const press = pressBesideText.current;
        if (press && Math.hypot(event.clientX - press.x, event.clientY - press.y) < SELECTION_THRESHOLD) {
          isAfterTap.current = event.pointerType === 'touch';
          editor.focusBlock(press.blockId, press.offset);
          return;
        }
        if (!wasPressedOnPage || isInside(under, '.block-container, .empty-page-helper') || editor.isLocked) return;
        isAfterTap.current = event.pointerType === 'touch';
        focusBelowLastBlock(event);
      },

      onMouseDown: (event: MouseEvent<HTMLElement>) => {
        if (isAfterTap.current) event.preventDefault();
        isAfterTap.current = false;
        placeCaretForMenu(event);
      },

      onPointerCancel: (event: PointerEvent<HTMLElement>) => {
        isPressOnPage.current = false;
        if (clearingPointer.current === event.pointerId) clearingPointer.current = null;
        if (gesture.current?.pointerId !== event.pointerId) return;
        endGesture();
        const { selection } = editor.store.get();
        editor.store.setSelection({ ...selection, isDragging: false, isSelecting: false });
      },

      onDragStart: (event: React.DragEvent) => {
        if (!editor.store.get().selection.isSelecting) return;
        if (!isInside(event.target, EDITABLE) && !isInside(event.target, INTERACTIVE)) event.preventDefault();
      },

      onContextMenu: (event: MouseEvent<HTMLElement>) => {
        // A long press: a short one opens the page of a link.
        activateBlockWithoutText(event);
        if (!isInSelectedBlock(event)) return;
        event.preventDefault();
        event.stopPropagation();
        window.getSelection()?.removeAllRanges();
        setMenuPosition({ top: event.clientY, left: event.clientX });
      },
    };
  }, [editor, operations, list]);

  return { handlers, menuPosition, closeMenu: () => setMenuPosition(null) };
}
