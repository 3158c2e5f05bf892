import type { Editor, Point } from 'slate';
import { Editor as SlateEditor } from 'slate';
import { ReactEditor } from 'slate-react';
import { caretColumn } from './caretHints';

/* Places on the screen and places in the text. Each function answers null when the browser cannot tell. */

interface TextPlace {
  node: Node;
  offset: number;
}

const sameLine = (one: DOMRect, other: DOMRect) =>
  Math.abs(one.top - other.top) < Math.min(one.height, other.height) / 2;

function placeAt(x: number, y: number): TextPlace | null {
  const position = document.caretPositionFromPoint?.(x, y);
  if (position) return { node: position.offsetNode, offset: position.offset };
  // The older query, where the standard one is missing.
  const range = document.caretRangeFromPoint?.(x, y);
  return range ? { node: range.startContainer, offset: range.startOffset } : null;
}

/** Behind the blank at which a line wraps, a caret is drawn on the next line: on this one it stands before the blank. */
export function caretPlaceAt(x: number, y: number): TextPlace | null {
  const place = placeAt(x, y);
  if (!place || !/\s/.test(place.node.nodeValue?.charAt(place.offset - 1) ?? '')) return place;
  const range = document.createRange();
  range.setStart(place.node, place.offset);
  const [, next] = range.getClientRects();
  return next && y < next.top ? { ...place, offset: place.offset - 1 } : place;
}

/** Bold words or a link may begin a line: the text before them ends on the line above. */
function boxBehindText({ startContainer: text, startOffset }: Range): DOMRect | undefined {
  const root = text.parentElement?.closest('[contenteditable]');
  if (!root || startOffset < (text.nodeValue?.length ?? Number.POSITIVE_INFINITY)) return undefined;
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  texts.currentNode = text;
  const next = texts.nextNode();
  if (!next) return undefined;
  const range = document.createRange();
  range.setStart(next, 0);
  return range.getClientRects()[0];
}

/**
 * The caret's own box. Where a line wraps, one place in the text ends that line and begins the next: only a step to the
 * line's start tells which of them the caret stands on. The browser then forgets the caret's column, so this is asked
 * only when one of the two lines matters.
 */
export function rectOfCaret(matters: (box: DOMRect) => boolean = () => true): DOMRect | undefined {
  const selection = document.getSelection();
  if (!selection?.rangeCount) return undefined;
  const range = selection.getRangeAt(0);
  const [box, next = boxBehindText(range)] = range.getClientRects();
  if (!box || !next || !selection.isCollapsed || sameLine(box, next)) return box;
  if (!matters(box) && !matters(next)) return box;
  const { anchorNode, anchorOffset } = selection;
  selection.modify('move', 'backward', 'lineboundary');
  const endsLine = selection.anchorNode !== anchorNode || selection.anchorOffset !== anchorOffset;
  if (endsLine) selection.modify('move', 'forward', 'lineboundary');
  return endsLine ? box : next;
}

export function rectOfPoint(editor: Editor, point: Point): DOMRect | null {
  try {
    const range = ReactEditor.toDOMRange(editor, { anchor: point, focus: point });
    const rect = range.getClientRects()[0] ?? range.getBoundingClientRect();
    if (rect.height > 0) return rect;
    // An empty line has no text to measure, but an element.
    const element = range.startContainer instanceof Element ? range.startContainer : range.startContainer.parentElement;
    return element?.getBoundingClientRect() ?? null;
  } catch {
    return null;
  }
}

/**
 * Leads the caret to its column in the line above or below. The browser would go on in that of a shorter line in which the
 * caret has come into the text.
 */
export function moveToColumn(surface: HTMLElement, direction: 'up' | 'down'): boolean {
  const caret = rectOfCaret();
  const { x } = caretColumn;
  if (!caret || x === null || Math.abs(caret.left - x) < caret.height / 2) return false;
  const { left, right } = surface.getBoundingClientRect();
  const y = direction === 'up' ? caret.top - caret.height / 2 : caret.bottom + caret.height / 2;
  const place = caretPlaceAt(Math.min(Math.max(x, left + 1), right - 1), y);
  if (!place || !surface.contains(place.node)) return false;
  document.getSelection()?.collapse(place.node, place.offset);
  return true;
}

/** The text point nearest to a place on the screen, when that place lies in the editor's surface. */
export function pointAtPlace(editor: Editor, surface: Element, x: number, y: number): Point | null {
  const place = caretPlaceAt(x, y);
  if (!place || !surface.contains(place.node)) return null;
  try {
    return ReactEditor.toSlatePoint(editor, [place.node, place.offset], { exactMatch: false, suppressThrow: true });
  } catch {
    return null;
  }
}

/** The caret's own box when it stands on the first (or last) line of the text, else null. */
export function caretOnEdgeLine(editor: Editor, edge: 'first' | 'last'): DOMRect | null {
  if (!editor.selection) return null;
  const end = rectOfPoint(editor, edge === 'first' ? SlateEditor.start(editor, []) : SlateEditor.end(editor, []));
  if (!end) return null;
  const drawn = rectOfCaret((box) => sameLine(box, end));
  const caret = drawn?.height ? drawn : rectOfPoint(editor, editor.selection.focus);
  return caret && sameLine(caret, end) ? caret : null;
}
