import { type RefObject, useEffect, useState } from 'react';
import { keysIn } from '../../kit/hand/keyOwner';
import type { TextRange } from '../model/textRange';
import { boxOfPlace, caretPlaceAt, TEXT_TOOLS } from '../text/caretGeometry';
import { blockElementOf } from '../text/caretHints';
import { lengthUpTo, placeAtOffset } from '../text/fieldCaret';
import { scrollParentOf } from './blockGeometry';

/* What the browser has selected on a page, as places in its blocks. */

export const DISPLAYED_TEXT = '[data-rich-text-display]';
export const TEXT = `.rich-text-editor, ${DISPLAYED_TEXT}`;
/** What a selection can take: texts and whole blocks, but no single column, which has its place beside the others. */
const CONTENT = `${DISPLAYED_TEXT}, .block-container:not([data-block-type="column"])`;
/** All that can stand at an edge of the page. The body of a toggle is no displayed text. */
export const PARTS = '.block-container, .toggle-body';

/** A part of the screen before stays in sight. */
const SCREEN = 0.9;
/** So far below its upper edge, a caret's height hits the letters beside it. */
const INTO_LINE = 8;

/** Where the browser's selection reaches over several displayed texts or whole blocks, or null. */
export function selectedTextRange(list: HTMLElement, content = CONTENT): TextRange | null {
  const selection = document.getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0);
  const isText = (element: HTMLElement) => element.matches(DISPLAYED_TEXT);
  const selected = Array.from(list.querySelectorAll<HTMLElement>(content)).filter((element) =>
    isText(element)
      ? range.intersectsNode(element)
      : [0, element.childNodes.length].every((edge) => range.comparePoint(element, edge) === 0),
  );
  const [first, end] = [selected[0], selected.at(-1)];
  const last = end && selected.find((element) => element.contains(end));
  // A single text is changed by its own editor.
  if (!first || !last || (first === last && isText(first) && content === CONTENT)) return null;
  const placeIn = (element: HTMLElement, node: Node, offset: number, outside: number) => ({
    blockId: blockElementOf(element)?.dataset.blockId ?? '',
    offset: isText(element) && element.contains(node) ? lengthUpTo(element, node, offset) : outside,
    isWhole: !isText(element),
  });
  return {
    first: placeIn(first, range.startContainer, range.startOffset, 0),
    last: placeIn(last, range.endContainer, range.endOffset, Number.MAX_SAFE_INTEGER),
  };
}

/** Where one end of the selection lies in a text of the page. */
export function placeInText(node: Node | null | undefined, offset = 0) {
  const text = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>(TEXT);
  const blockId = text && blockElementOf(text)?.dataset.blockId;
  if (!node || !blockId) return null;
  const isEmpty = text.querySelector('.rich-text-placeholder, [data-placeholder]') !== null;
  const length = isEmpty ? 0 : lengthUpTo(text, text, text.childNodes.length);
  return { text, blockId, offset: Math.min(lengthUpTo(text, node, offset), length), length };
}

export type TextPlace = NonNullable<ReturnType<typeof placeInText>>;

/** The text at a place on the screen. */
export function textAt(list: HTMLElement, x: number, y: number) {
  const place = caretPlaceAt(x, y);
  const text = place && placeInText(place.node, place.offset);
  return text && list.contains(text.text) ? { ...text, place } : null;
}

/** Turns the page by a screen. Gives the place where the caret is led to, or null at the end of the page. */
export function turnScreen(list: HTMLElement, isUp: boolean): { x: number; y: number } | null {
  const { focusNode: node, focusOffset: offset = 0 } = document.getSelection() ?? {};
  if (!node) return null;
  const caret = boxOfPlace({ node, offset });
  const scroller = scrollParentOf(list);
  const { scrollTop, clientHeight } = scroller;
  const step = clientHeight * (isUp ? -SCREEN : SCREEN);
  scroller.scrollBy(0, step);
  const y = caret.top + INTO_LINE + step - (scroller.scrollTop - scrollTop);
  const { top, bottom } = list.getBoundingClientRect();
  return y > Math.max(top, 0) && y < Math.min(bottom, window.innerHeight) ? { x: caret.left, y } : null;
}

export const displayedText = (blockId: string) =>
  document.getElementById(`block-${blockId}`)?.querySelector<HTMLElement>(DISPLAYED_TEXT);

/** Where a character stands in a displayed text, which is one that nobody writes in; or the edge of a whole block. */
export function displayedPlace({ blockId, offset, isWhole }: TextRange['first']) {
  const block = isWhole && document.getElementById(`block-${blockId}`);
  if (block) return { node: block, offset: offset && block.childNodes.length };
  const text = displayedText(blockId);
  return text && placeAtOffset(text, offset);
}

/** Selects text that reaches over several blocks. */
export function selectText(range: TextRange): void {
  const [first, last] = [displayedPlace(range.first), displayedPlace(range.last)];
  const selection = document.getSelection();
  if (!first || !last || !selection) return;
  selection.setBaseAndExtent(first.node, first.offset, last.node, last.offset);
  const { top, bottom } = selection.getRangeAt(0).getBoundingClientRect();
  if (bottom < 0 || top > window.innerHeight) last.node.parentElement?.scrollIntoView({ block: 'nearest' });
}

export interface SelectedText {
  range: TextRange;
  /** From the first text among it to the last one. */
  texts: TextRange;
  place: Range;
}

/** The text that is selected, in one block or over several. */
function readSelectedText(list: HTMLElement): SelectedText | null {
  const selection = document.getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return null;
  const place = selection.getRangeAt(0).cloneRange();
  const [first, last] = [
    placeInText(place.startContainer, place.startOffset),
    placeInText(place.endContainer, place.endOffset),
  ];
  if (first && first.text === last?.text) {
    const range = { first, last };
    return list.contains(first.text) && first.offset < last.offset ? { range, texts: range, place } : null;
  }
  const range = selectedTextRange(list);
  const texts = range && selectedTextRange(list, DISPLAYED_TEXT);
  return texts && { range, texts, place };
}

/** The text that is selected, once the press that selects it has ended. */
export function useSelectedText(list: RefObject<HTMLElement | null>): SelectedText | null {
  const [selected, setSelected] = useState<SelectedText | null>(null);
  useEffect(() => {
    const listeners = new AbortController();
    const options = { signal: listeners.signal, capture: true };
    let isPressed = false;
    const read = () => {
      const { activeElement } = document;
      if (isPressed || activeElement?.closest(`[${TEXT_TOOLS}]`)) return;
      const keys = keysIn(list.current);
      // Some browsers keep the selection of the page while a field is typed in.
      const isElsewhere = keys === null || (keys === 'text' && !activeElement?.matches(TEXT));
      setSelected(list.current && !isElsewhere ? readSelectedText(list.current) : null);
    };
    const onPress = ({ target, pointerType }: PointerEvent) => {
      isPressed = pointerType !== 'touch' && target instanceof Node && list.current?.contains(target) === true;
      if (isPressed) setSelected(null);
    };
    const onRelease = () => {
      isPressed = false;
      read();
    };
    document.addEventListener('pointerdown', onPress, options);
    for (const end of ['pointerup', 'pointercancel'] as const) document.addEventListener(end, onRelease, options);
    for (const change of ['selectionchange', 'focusin'] as const) document.addEventListener(change, read, options);
    // A text that is drawn anew may take the selection with it, of which the browser tells nobody.
    const drawing = new MutationObserver(read);
    if (list.current) drawing.observe(list.current, { childList: true, characterData: true, subtree: true });
    return () => {
      listeners.abort();
      drawing.disconnect();
    };
  }, [list]);
  return selected;
}
