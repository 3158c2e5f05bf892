import { type RefObject, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { giveKeysTo, keysIn, keysOnScreen, TEXT_FIELD } from '../../kit/hand/keyOwner';
import { isMac } from '../../kit/hand/keys';
import { caretAt } from '../../shared/blocks/textSelection';
import { BLOCK_CLIPBOARD_MIME } from '../model/clipboard';
import { copyTextRange } from '../model/textRange';
import { caretPlaceAt } from '../text/caretGeometry';
import { blockElementOf, leaveCaretHint } from '../text/caretHints';
import { markKey } from '../text/editing';
import { placeAtOffset } from '../text/fieldCaret';
import type { BlockOperations } from './blockOperations';
import { writeBlocks } from './clipboardAccess';
import { useEditor } from './EditorContext';
import type { PageEditor } from './pageEditor';
import {
  DISPLAYED_TEXT,
  displayedPlace,
  lengthUpTo,
  PARTS,
  placeInText,
  selectedTextRange,
  TEXT,
} from './selectedText';

function reachesOverBlocks(list: HTMLElement): boolean {
  const { anchorNode, focusNode, isCollapsed } = document.getSelection() ?? {};
  if (isCollapsed || !list.contains(anchorNode ?? null) || !list.contains(focusNode ?? null)) return false;
  const blockOf = (node: Node | null | undefined) => {
    const element = node instanceof Element ? node : node?.parentElement;
    return element && blockElementOf(element);
  };
  return blockOf(anchorNode) !== blockOf(focusNode);
}

/** Code is a field of its own: a selection that begins or ends there cannot be changed as one. */
function beginsOrEndsInField(): boolean {
  const { anchorNode, focusNode } = document.getSelection() ?? {};
  return [anchorNode, focusNode].some((node) =>
    (node instanceof Element ? node : node?.parentElement)?.closest(TEXT_FIELD),
  );
}

/** Nothing of the line that is written in is left to select, and there are others. */
function isWholeLineSelected(list: HTMLElement, target: Element | null): boolean {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = document.getSelection() ?? {};
  const from = placeInText(anchorNode, anchorOffset);
  const to = placeInText(focusNode, focusOffset);
  if (!from || from.text !== to?.text || from.text !== target) return false;
  return Math.abs(from.offset - to.offset) === from.length && list.querySelectorAll(PARTS).length > 1;
}

/** Whether "select all" is for the whole page: nothing is left of a line, or no other place takes the keys. */
function isPageMeant(list: HTMLElement): boolean {
  const { activeElement } = document;
  if (!activeElement || list.contains(activeElement)) return isWholeLineSelected(list, activeElement);
  // A page that was opened from the sidebar leaves the focus on its link there.
  return keysOnScreen(list) === 'place' || activeElement.matches('[aria-current="page"]');
}

/** The browser lets no selection into an editor or out of it: one that leads across goes on without the editor. */
function selectAcrossEditor(list: HTMLElement, editor: PageEditor, signal: AbortSignal): void {
  const { store } = editor;
  let press: { blockId: string; offset: number; isFollowed: boolean } | null = null;

  const textAt = ({ clientX, clientY }: PointerEvent) => {
    const place = caretPlaceAt(clientX, clientY);
    const element = place?.node instanceof Element ? place.node : place?.node.parentElement;
    const text = element?.closest<HTMLElement>(TEXT);
    const blockId = text && blockElementOf(text)?.dataset.blockId;
    return place && blockId && list.contains(text) ? { text, place, blockId } : null;
  };

  const selectFrom = (from: { blockId: string; offset: number }, node: Node, offset: number) => {
    const start = displayedPlace(from);
    if (start) document.getSelection()?.setBaseAndExtent(start.node, start.offset, node, offset);
  };

  const onPointerDown = (event: PointerEvent) => {
    const at = event.button === 0 && event.pointerType === 'mouse' ? textAt(event) : null;
    const isInText = at && event.target instanceof Node && at.text.contains(event.target);
    press = isInText
      ? { blockId: at.blockId, offset: lengthUpTo(at.text, at.place.node, at.place.offset), isFollowed: false }
      : null;
    const { anchorNode, anchorOffset } = document.getSelection() ?? {};
    const written = press && event.shiftKey && placeInText(anchorNode, anchorOffset);
    if (!written) return;
    press = { ...written, isFollowed: false };
    onPointerMove(event);
  };

  const onPointerMove = (event: PointerEvent) => {
    if (event.buttons !== 1) press = null;
    const reached = press && textAt(event)?.blockId;
    if (!press || !reached) return;
    if (!press.isFollowed) {
      if (reached === press.blockId || store.get().activeId === null) return;
      press.isFollowed = true;
      flushSync(() => store.setActive(null));
    }
    const place = textAt(event)?.place;
    if (place) selectFrom(press, place.node, place.offset);
  };

  /** What was selected of a single text belongs to its editor, wherever the pointer has been. */
  const onPointerUp = ({ pointerType }: PointerEvent) => {
    press = null;
    const texts = selectedTextRange(list, DISPLAYED_TEXT);
    const block = document.getElementById(`block-${texts?.first.blockId}`);
    // A finger goes on with the grips of the selection.
    if (!texts || !block || selectedTextRange(list) || editor.isLocked || pointerType === 'touch') return;
    const { anchorNode, anchorOffset } = document.getSelection() ?? {};
    const { endContainer, endOffset } = document.getSelection()?.getRangeAt(0) ?? {};
    const ends = [texts.first.offset, texts.last.offset];
    const [offset, end] = anchorNode === endContainer && anchorOffset === endOffset ? ends.reverse() : ends;
    if (offset === end) return;
    leaveCaretHint(block, { offset, end });
    store.setActive(texts.first.blockId);
  };

  /** From the end of a text, Shift and an arrow select the next one too. */
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
    const isDown = key === 'ArrowDown';
    if (!shiftKey || ctrlKey || metaKey || altKey || !(isDown || key === 'ArrowUp') || keysIn(list) === null) return;
    const selection = document.getSelection();
    const from = placeInText(selection?.anchorNode, selection?.anchorOffset);
    const reached = placeInText(selection?.focusNode, selection?.focusOffset);
    const texts = Array.from(list.querySelectorAll<HTMLElement>(TEXT));
    const edge = isDown ? Number.MAX_SAFE_INTEGER : 0;
    if (selection?.focusNode === list) {
      const isBeyond = selection.focusOffset > 0 === isDown;
      const back = texts.at(isDown ? 0 : -1);
      // The browser would go on into the rest of the app.
      if (isBeyond || from) event.preventDefault();
      if (isBeyond || !from || !back) return;
      const place = placeAtOffset(back, Number.MAX_SAFE_INTEGER - edge);
      selectFrom(from, place.node, place.offset);
      return;
    }
    if (!from || !reached || !list.contains(reached.text)) return;
    if (reached.offset !== (isDown ? reached.length : 0)) return;
    event.preventDefault();
    event.stopPropagation();
    const next = texts[texts.indexOf(reached.text) + (isDown ? 1 : -1)];
    // What has no such text may still stand at the page's edge.
    const part = Array.from(list.querySelectorAll(PARTS)).at(isDown ? -1 : 0);
    if (!next && (!part || part.contains(reached.text) || blockElementOf(part)?.contains(from.text))) return;
    flushSync(() => store.setActive(null));
    const place = next ? placeAtOffset(next, edge) : { node: list, offset: edge && list.childNodes.length };
    selectFrom(from, place.node, place.offset);
  };

  // The press lies within the text that it selects, and the browser would begin to drag that away.
  const onDragStart = (event: Event) => press?.isFollowed && event.preventDefault();

  list.addEventListener('pointerdown', onPointerDown, { signal });
  list.addEventListener('dragstart', onDragStart, { signal });
  document.addEventListener('pointermove', onPointerMove, { signal });
  document.addEventListener('pointerup', onPointerUp, { signal });
  document.addEventListener('keydown', onKeyDown, { signal, capture: true });
}

/** Copies the selected text as blocks, and lets the next key change it. */
function editSelectedText(
  list: HTMLElement,
  editor: PageEditor,
  operations: BlockOperations,
  signal: AbortSignal,
): void {
  const selectedRange = () => {
    const keys = keysIn(list);
    // A displayed text is a button as well, and has the focus after a press.
    if (keys === null || (keys === 'control' && !document.activeElement?.matches(DISPLAYED_TEXT))) return null;
    // A selection that was dragged over code may leave the focus there.
    return keys === 'text' && (beginsOrEndsInField() || !reachesOverBlocks(list)) ? null : selectedTextRange(list);
  };

  const onCopy = (event: ClipboardEvent) => {
    const range = event.defaultPrevented ? null : selectedRange();
    const blocks = range ? copyTextRange(editor.blocks, range) : [];
    if (!event.clipboardData || blocks.length === 0) return;
    writeBlocks(event.clipboardData, blocks, { isText: true });
    event.preventDefault();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    const command = ctrlKey || metaKey ? key.toLowerCase() : null;
    const isDeletion = key === 'Backspace' || key === 'Delete' || command === 'x';
    const isWriting = command ? command === 'v' : key.length === 1 || key === 'Enter';
    const mark = markKey(event);
    const isMove = key.startsWith('Arrow') && !command && !event.shiftKey && !editor.isLocked;
    // On a Mac, Control and A lead to the start of the line.
    const isAll = command === 'a' && (metaKey || !isMac());
    const isIndent = key === 'Tab' && !command && !editor.isLocked;
    if (event.defaultPrevented || altKey) return;
    if (!(isDeletion || isWriting || mark || isMove || isAll || isIndent)) return;
    // The letter must not land elsewhere in the selection.
    const isInText = event.target instanceof HTMLElement && event.target.isContentEditable;
    if (isInText && !isMove && !isAll && beginsOrEndsInField() && reachesOverBlocks(list)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    const range = selectedRange();
    if (isAll && (range || isPageMeant(list))) {
      // The browser would select the whole app, or nothing beyond the line.
      event.preventDefault();
      event.stopPropagation();
      flushSync(() => editor.store.setActive(null));
      giveKeysTo(list);
      document.getSelection()?.selectAllChildren(list);
      return;
    }
    if (!range || isAll) return;
    event.stopPropagation();
    const texts = isDeletion || isWriting ? range : (selectedTextRange(list, DISPLAYED_TEXT) ?? range);
    if (isMove) {
      event.preventDefault();
      const { blockId, offset } = key === 'ArrowLeft' || key === 'ArrowUp' ? texts.first : texts.last;
      // A block without a text leaves it, and the next letter would replace it.
      document.getSelection()?.removeAllRanges();
      editor.requestFocus(caretAt(blockId, offset));
      return;
    }
    if (mark || isIndent) {
      event.preventDefault();
      void import('./formatText').then(({ formatText, indentText }) =>
        mark ? formatText(editor, range, texts, mark) : indentText(editor, range, texts, event.shiftKey ? -1 : 1),
      );
      return;
    }
    if (command === 'x') document.execCommand('copy');
    // The browser writes or pastes where the focus is after this.
    const isRemoved = flushSync(() => operations.removeText(range, isWriting, command === 'x' || command === 'v'));
    if (isDeletion || !isRemoved) event.preventDefault();
  };

  const onPaste = (event: ClipboardEvent) => {
    const data = event.clipboardData;
    if (keysIn(list) === null) return;
    // Nothing comes in place of what was taken out for it.
    if (data?.files.length === 0 && data.types.every((type) => data.getData(type) === '')) editor.restoreReplaced();
    const cut = data?.getData(BLOCK_CLIPBOARD_MIME);
    const block = event.target instanceof Element && list.contains(event.target) && blockElementOf(event.target);
    if (!cut || !block || !editor.pasteBack(cut, block.dataset.blockId ?? '', keysIn(list) === 'text')) return;
    event.preventDefault();
    event.stopPropagation();
  };

  list.addEventListener('pointerdown', editor.forgetCutBlocks, { signal });
  document.addEventListener('copy', onCopy, { signal });
  // Before the text that it would go into sees it.
  document.addEventListener('paste', onPaste, { signal, capture: true });
  // Before the text that the selection began in sees the key.
  document.addEventListener('keydown', onKeyDown, { signal, capture: true });
}

/** Text can be selected over several blocks, and copied, cut, deleted or written over like that of one. */
export function useTextOverBlocks(list: RefObject<HTMLElement | null>): void {
  const { editor, operations } = useEditor();
  useEffect(() => {
    if (!list.current) return;
    const listeners = new AbortController();
    selectAcrossEditor(list.current, editor, listeners.signal);
    editSelectedText(list.current, editor, operations, listeners.signal);
    return () => listeners.abort();
  }, [editor, operations, list]);
}
