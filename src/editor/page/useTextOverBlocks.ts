import { type RefObject, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { giveKeysTo, keysIn, keysOnScreen, TEXT_FIELD } from '../../kit/hand/keyOwner';
import { isMac } from '../../kit/hand/keys';
import { caretAt } from '../../shared/blocks/textSelection';
import { BLOCK_CLIPBOARD_MIME } from '../model/clipboard';
import { copyTextRange, type TextRange } from '../model/textRange';
import { boxOfPlace, type TextPlace as DomPlace, placeOnLine, sameLine } from '../text/caretGeometry';
import { blockElementOf, caretColumn, leaveCaretHint } from '../text/caretHints';
import { type KeyMove, keyMove, markKey, pressAgain } from '../text/editing';
import { placeAtOffset } from '../text/fieldCaret';
import type { BlockOperations } from './blockOperations';
import { writeBlocks } from './clipboardAccess';
import { useEditor } from './EditorContext';
import type { PageEditor } from './pageEditor';
import {
  DISPLAYED_TEXT,
  displayedPlace,
  displayedText,
  PARTS,
  placeInText,
  selectedTextRange,
  TEXT,
  type TextPlace,
  textAt,
  turnScreen,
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

/** What ends the text that a press, a double and a triple one choose: any letter, the word, the line. */
const ENDS = [/^/, /[^\p{L}\p{N}_]/u, /\n/];

type BlockPlace = Pick<TextRange['first'], 'blockId' | 'offset'>;

function isSelectedBackwards(): boolean {
  const { anchorNode, anchorOffset } = document.getSelection() ?? {};
  const { endContainer, endOffset } = document.getSelection()?.getRangeAt(0) ?? {};
  return anchorNode === endContainer && anchorOffset === endOffset;
}

/** The browser lets no selection into an editor or out of it: one that leads across goes on without the editor. */
function selectAcrossEditor(list: HTMLElement, editor: PageEditor, signal: AbortSignal): void {
  const { store } = editor;
  let press: { from: BlockPlace; count: number; isFollowed: boolean } | null = null;

  const selectFrom = (from: BlockPlace, end: DomPlace | null | undefined) => {
    const start = displayedPlace(from);
    if (start && end) document.getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset);
  };

  /** What is selected of a single text belongs to its editor. */
  const giveToEditor = ({ blockId, offset }: BlockPlace, end: number) => {
    const block = document.getElementById(`block-${blockId}`);
    if (!block || editor.isLocked) return;
    leaveCaretHint(block, { offset, end });
    store.setActive(blockId);
  };

  const onPointerDown = (event: PointerEvent) => {
    const at = event.button === 0 && event.pointerType === 'mouse' ? textAt(list, event.clientX, event.clientY) : null;
    const isInText = at && event.target instanceof Node && at.text.contains(event.target);
    press = isInText ? { from: at, count: 1, isFollowed: false } : null;
    const { anchorNode, anchorOffset } = document.getSelection() ?? {};
    const written = press && event.shiftKey && placeInText(anchorNode, anchorOffset);
    if (!written) return;
    press = { from: written, count: 1, isFollowed: false };
    selectUpTo(event);
  };

  const onMouseDown = ({ detail, shiftKey }: MouseEvent) => {
    if (press && !shiftKey) press.count = detail;
  };

  const selectUpTo = (event: PointerEvent) => {
    const reached = press && textAt(list, event.clientX, event.clientY);
    if (!press || !reached) return;
    const { from, count } = press;
    if (!press.isFollowed) {
      if (reached.blockId === from.blockId || store.get().activeId === null) return;
      press.isFollowed = true;
      flushSync(() => store.setActive(null));
    }
    selectFrom(from, displayedPlace(reached));
    const isBackwards = isSelectedBackwards();
    const end = ENDS[Math.min(count, ENDS.length) - 1];
    const grow = ({ blockId, offset }: BlockPlace, isStart: boolean) => {
      const text = displayedText(blockId)?.textContent ?? '';
      let at = offset;
      while (end?.test(text.charAt(isStart ? at - 1 : at) || '\n') === false) at += isStart ? -1 : 1;
      return { blockId, offset: at };
    };
    selectFrom(grow(from, !isBackwards), displayedPlace(grow(reached, isBackwards)));
  };

  const onPointerMove = (event: PointerEvent) => {
    if (event.buttons !== 1) press = null;
    selectUpTo(event);
  };

  /** Wherever the pointer has been, a single text may be all that it has selected. */
  const onPointerUp = (event: PointerEvent) => {
    // While the pointer moves, the browser ends the selection at a letter.
    if (press?.isFollowed) selectUpTo(event);
    press = null;
    const texts = selectedTextRange(list, DISPLAYED_TEXT);
    // A finger goes on with the grips of the selection.
    if (!texts || selectedTextRange(list) || event.pointerType === 'touch') return;
    const { first, last } = texts;
    if (first.offset === last.offset) return;
    if (isSelectedBackwards()) giveToEditor(last, first.offset);
    else giveToEditor(first, last.offset);
  };

  /** What stands beyond a text, or beyond all of them: a text, the edge of the page, or nothing. */
  const findBeyond = (text: HTMLElement, from: Element, isForwards: boolean, isToEnd: boolean) => {
    const texts = Array.from(list.querySelectorAll<HTMLElement>(TEXT));
    const next = texts[texts.indexOf(text) + (isForwards ? 1 : -1)];
    if (next && !isToEnd) return next;
    const last = texts.at(isForwards ? -1 : 0) ?? null;
    // What has no such text may still stand at the page's edge.
    const part = Array.from(list.querySelectorAll(PARTS)).at(isForwards ? -1 : 0);
    const isAtEdge = part && !part.contains(last) && !blockElementOf(part)?.contains(from);
    return isAtEdge ? list : isToEnd ? last : null;
  };

  /** Where a key leads the end of the selection; null when nothing comes there, undefined where the browser knows. */
  const placeAfter = (from: Element, { text, offset, length }: TextPlace, { direction, unit }: KeyMove) => {
    const isForwards = direction === 'down' || direction === 'right';
    const point = unit === 'screen' ? turnScreen(list, !isForwards) : null;
    if (point) return textAt(list, point.x, point.y)?.place ?? null;
    const isToEnd = unit === 'documentboundary' || unit === 'screen';
    const border = isForwards ? length : 0;
    let column: number | null = null;
    if (unit === 'line') {
      const caret = boxOfPlace(placeAtOffset(text, offset));
      column = caretColumn.x ?? caret.left;
      if (!sameLine(caret, boxOfPlace(placeAtOffset(text, border)))) return undefined;
    } else if (!isToEnd && (unit === 'lineboundary' || offset !== border)) return undefined;
    caretColumn.x = column;
    const beyond = findBeyond(text, from, isForwards, isToEnd);
    if (beyond === list && (isToEnd || offset === border))
      return { node: list, offset: isForwards ? list.childNodes.length : 0 };
    if (isToEnd && beyond) return placeAtOffset(beyond, isForwards ? Number.MAX_SAFE_INTEGER : 0);
    // From the last line, the first step leads to its end.
    if (!beyond || beyond === list) return offset === border ? null : placeAtOffset(text, border);
    beyond.scrollIntoView({ block: 'nearest' });
    const start = placeAtOffset(beyond, isForwards ? 0 : (placeInText(beyond)?.length ?? 0));
    const { top, bottom } = boxOfPlace(start);
    return (column !== null && placeOnLine(beyond, column, (top + bottom) / 2)) || start;
  };

  /** With Shift, a key that would end at the border of a text leads the selection on over the next ones. */
  const onKeyDown = (event: KeyboardEvent) => {
    const selection = document.getSelection();
    if (!event.shiftKey || !selection || keysIn(list) === null) return;
    const move = keyMove(event, selection.focusNode?.parentElement ?? list);
    if (!move) return;
    const isForwards = move.direction === 'down' || move.direction === 'right';
    const from = placeInText(selection.anchorNode, selection.anchorOffset);
    const reached = placeInText(selection.focusNode, selection.focusOffset);
    if (selection.focusNode === list) {
      const isBeyond = selection.focusOffset > 0 === isForwards;
      const back = Array.from(list.querySelectorAll<HTMLElement>(TEXT)).at(isForwards ? 0 : -1);
      // The browser would go on into the rest of the app.
      if (isBeyond || from || move.unit === 'documentboundary') event.preventDefault();
      if (isBeyond || !from || !back) return;
      selectFrom(from, placeAtOffset(back, isForwards ? 0 : Number.MAX_SAFE_INTEGER));
      return;
    }
    if (!from || !reached || !list.contains(reached.text)) return;
    const place = placeAfter(from.text, reached, move);
    if (place === undefined && store.get().activeId !== null) return;
    event.preventDefault();
    event.stopPropagation();
    if (place === null) return;
    if (!place) selection.modify('extend', isForwards ? 'forward' : 'backward', move.unit);
    else if (from.text.contains(place.node)) selection.extend(place.node, place.offset);
    else {
      flushSync(() => store.setActive(null));
      selectFrom(from, place);
    }
    const to = placeInText(selection.focusNode, selection.focusOffset);
    if (to?.text === from.text && store.get().activeId === null) giveToEditor(from, to.offset);
  };

  // The press lies within the text that it selects, and the browser would begin to drag that away.
  const onDragStart = (event: Event) => press?.isFollowed && event.preventDefault();

  list.addEventListener('pointerdown', onPointerDown, { signal });
  list.addEventListener('mousedown', onMouseDown, { signal });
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
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    const command = ctrlKey || metaKey ? key.toLowerCase() : null;
    const isDeletion = key === 'Backspace' || key === 'Delete' || command === 'x';
    const isWriting = command ? command === 'v' : key.length === 1 || key === 'Enter';
    const mark = markKey(event);
    const isFree = !shiftKey && !editor.isLocked;
    const move = isFree ? keyMove(event, list) : null;
    const isMove = move !== null || (isFree && key === 'Escape');
    // On a Mac, Control and A lead to the start of the line.
    const isAll = command === 'a' && (metaKey || !isMac());
    const isIndent = key === 'Tab' && !command && !editor.isLocked;
    if (event.defaultPrevented || (altKey && !move)) return;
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
      // A step by a letter leads to the edge of what is selected. Other keys go on from where it was led to.
      const isAtStart = move?.unit === 'character' ? move.direction === 'left' : move !== null && isSelectedBackwards();
      const { blockId, offset } = isAtStart ? texts.first : texts.last;
      // A block without a text leaves it, and the next letter would replace it.
      document.getSelection()?.removeAllRanges();
      flushSync(() => editor.requestFocus(caretAt(blockId, offset)));
      if (!move || move.unit === 'character' || !pressAgain(event)) event.preventDefault();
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
