/* The caret of a field that is not the rich-text editor: code, the body of a toggle, a caption. */

import { shiftOffset } from '../../shared/mergeText';
import { placeOnLine, rectOfCaret } from './caretGeometry';

/** How much of a text stands before a place in it. */
export function lengthUpTo(text: Element, node: Node, offset: number): number {
  const before = document.createRange();
  before.selectNodeContents(text);
  before.setEnd(node, offset);
  // An editor holds invisible characters for its caret.
  return before.toString().replaceAll('\uFEFF', '').length;
}

/** The selected stretch of a field's text, or null when the selection lies elsewhere. */
export function fieldSelection(field: HTMLElement): { start: number; end: number } | null {
  const selection = document.getSelection();
  if (!selection?.rangeCount) return null;
  const range = selection.getRangeAt(0);
  if (!field.contains(range.commonAncestorContainer)) return null;
  const start = lengthUpTo(field, range.startContainer, range.startOffset);
  return { start, end: start + range.toString().length };
}

/**
 * The text of a field of plain lines. Its last line break is not drawn, so an empty last line has one more: as text, or as
 * the element with which some browsers draw it, and which others replace as well by what is typed there.
 */
export function readLines(field: HTMLElement): string {
  const text = field.textContent ?? '';
  return text !== '' && field.lastChild instanceof HTMLBRElement ? `${text}\n` : text;
}

export function showLines(field: HTMLElement, text: string): void {
  field.textContent = text.replace(/\n$/, '');
  if (text.endsWith('\n')) field.append(document.createElement('br'));
}

/** Where a character offset lies in the markup of a text; its end when the text is shorter. */
export function placeAtOffset(field: HTMLElement, offset: number): { node: Node; offset: number } {
  const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
  let left = offset;
  let node = texts.nextNode();
  while (node && left > (node.nodeValue ?? '').length) {
    left -= (node.nodeValue ?? '').length;
    node = texts.nextNode();
  }
  if (node) return { node, offset: left };
  const { childNodes, lastChild } = field;
  return { node: field, offset: childNodes.length - (lastChild instanceof HTMLBRElement ? 1 : 0) };
}

export function placeFieldCaret(field: HTMLElement, offset: number): void {
  const place = placeAtOffset(field, offset);
  document.getSelection()?.collapse(place.node, place.offset);
}

/** The caret's box in a field, also where it stands beside an element, as behind a whole text. */
function caretBoxIn(field: HTMLElement, matters?: (box: DOMRect) => boolean): DOMRect | undefined {
  const caret = rectOfCaret(matters);
  const range = document.getSelection()?.getRangeAt(0);
  if (caret || !range || !field.contains(range.startContainer)) return caret;
  const { startContainer, startOffset } = range;
  const next = startContainer.childNodes[startOffset];
  let beside = next ?? startContainer.lastChild;
  while (beside?.lastChild) beside = next ? beside.firstChild : beside.lastChild;
  if (!beside) return undefined;
  const box = document.createRange();
  box.selectNode(beside);
  return Array.from(box.getClientRects()).at(next ? 0 : -1);
}

/** Leads the caret into a field from the line above or below it, in the column that it came from. */
export function enterField(field: HTMLElement, direction: 'up' | 'down', x: number): void {
  placeFieldCaret(field, direction === 'up' ? Number.MAX_SAFE_INTEGER : 0);
  const caret = caretBoxIn(field);
  const place = caret && placeOnLine(field, x, (caret.top + caret.bottom) / 2);
  if (place) document.getSelection()?.collapse(place.node, place.offset);
}

/** Whether nothing of the field's text stands before (or behind) the caret. */
export function isAtFieldEnd(field: HTMLElement, edge: 'first' | 'last'): boolean {
  if (field instanceof HTMLTextAreaElement) {
    const { selectionStart: start, selectionEnd: end, value } = field;
    return start === end && start === (edge === 'first' ? 0 : value.length);
  }
  const at = field.isContentEditable && isOnEdgeLine(field, edge) ? fieldSelection(field) : null;
  if (!at) return false;
  return edge === 'first' ? at.end === 0 : readLines(field).slice(at.start).replace(/\n$/, '') === '';
}

/**
 * Writes other content into a field and leaves the caret between the words where it stood; behind those that come back
 * there by a redo.
 */
export function rewriteField(field: HTMLElement, write: () => void, isOwnStep = false): void {
  const caret = document.activeElement === field ? fieldSelection(field) : null;
  const before = field.textContent ?? '';
  write();
  if (caret) placeFieldCaret(field, shiftOffset(caret.start, before, field.textContent ?? '', isOwnStep));
}

/** A textarea does not tell where its lines wrap: a copy of it is as high as the text that is put into it. */
function isOnEdgeLineOfTextarea(field: HTMLTextAreaElement, edge: 'first' | 'last'): boolean {
  const { value, selectionStart: caret, selectionEnd } = field;
  if (caret !== selectionEnd) return false;
  const copy = document.createElement('textarea');
  copy.className = field.className;
  copy.rows = 1;
  copy.style.cssText = `position: absolute; visibility: hidden; height: 0; width: ${field.offsetWidth}px`;
  field.after(copy);
  const heightOf = (text: string) => {
    copy.value = text;
    return copy.scrollHeight;
  };
  // A word is not parted by the end of a line.
  const upToCaret = value.slice(0, caret) + (/^\S+/.exec(value.slice(caret))?.[0] ?? '');
  const isOnEdge = heightOf(upToCaret) === heightOf(edge === 'first' ? '' : value);
  copy.remove();
  return isOnEdge;
}

/** Whether no other line of the field's text stands above (or below) the caret. */
export function isOnEdgeLine(field: HTMLElement, edge: 'first' | 'last'): boolean {
  if (field instanceof HTMLTextAreaElement) return isOnEdgeLineOfTextarea(field, edge);
  // An address field and a button have one line.
  if (!field.isContentEditable) return true;
  const selection = document.getSelection();
  const at = fieldSelection(field);
  if (!selection?.isCollapsed || !at) return false;
  const range = document.createRange();
  range.selectNodeContents(field);
  const lines = Array.from(range.getClientRects());
  const isOnEdge = (box: DOMRect) => {
    const middle = (box.top + box.bottom) / 2;
    return !lines.some(({ top, bottom }) => (edge === 'first' ? bottom <= middle : top >= middle));
  };
  const caret = caretBoxIn(field, isOnEdge);
  if (!caret) {
    // An empty line has no place on the screen.
    const text = field.textContent ?? '';
    return !(edge === 'first' ? text.slice(0, at.start) : text.slice(at.start).trimEnd()).includes('\n');
  }
  return isOnEdge(caret);
}
