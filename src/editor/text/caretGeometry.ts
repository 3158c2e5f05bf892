import type { Editor, Point } from 'slate';
import { Editor as SlateEditor } from 'slate';
import { ReactEditor } from 'slate-react';
import { caretColumn } from './caretHints';

/* Places on the screen and places in the text. Each function answers null when the browser cannot tell. */

export interface TextPlace {
  node: Node;
  offset: number;
}

export const sameLine = (one: DOMRect, other: DOMRect) =>
  Math.abs(one.top - other.top) < Math.min(one.height, other.height) / 2;

function placeAt(x: number, y: number): TextPlace | null {
  const position = document.caretPositionFromPoint?.(x, y);
  if (position) return { node: position.offsetNode, offset: position.offset };
  // The older query, where the standard one is missing.
  const range = document.caretRangeFromPoint?.(x, y);
  return range ? { node: range.startContainer, offset: range.startOffset } : null;
}

/** The character behind a place in a text. Bold words or a link may begin there. */
function boxBehind({ node, offset }: TextPlace): DOMRect | undefined {
  const range = document.createRange();
  const length = node.nodeValue?.length ?? 0;
  if (offset < length) {
    range.setStart(node, offset);
    range.setEnd(node, offset + 1);
  } else {
    const root = node.parentElement?.closest('[contenteditable]');
    if (!root || node.nodeType !== Node.TEXT_NODE) return undefined;
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    texts.currentNode = node;
    const next = texts.nextNode();
    if (!next) return undefined;
    range.setStart(next, 0);
    range.setEnd(next, Math.min(1, next.nodeValue?.length ?? 0));
  }
  // Some browsers begin with the end of the line above.
  return Array.from(range.getClientRects()).at(-1);
}

/** Behind the blank at which a line wraps, a caret is drawn on the next line: on this one it stands before the blank. */
export function caretPlaceAt(x: number, y: number): TextPlace | null {
  const place = placeAt(x, y);
  if (!place || !/[^\S\n]/.test(place.node.nodeValue?.charAt(place.offset - 1) ?? '')) return place;
  const next = boxBehind(place);
  return next && y < next.top ? { ...place, offset: place.offset - 1 } : place;
}

/**
 * The caret's own box. Where a line wraps, one place in the text ends that line and begins the next, and browsers differ in
 * which of them they tell: only a step to the line's start shows where the caret stands. The browser then forgets the
 * caret's column, so this is asked only when one of the two lines matters.
 */
export function rectOfCaret(matters: (box: DOMRect) => boolean = () => true): DOMRect | undefined {
  const selection = document.getSelection();
  if (!selection?.rangeCount) return undefined;
  const [box] = selection.getRangeAt(0).getClientRects();
  const { anchorNode: node, anchorOffset: offset } = selection;
  if (!box || !node || !selection.isCollapsed || !/[^\n]/.test(node.nodeValue?.charAt(offset - 1) ?? '')) return box;
  const before = boxBehind({ node, offset: offset - 1 });
  const behind = boxBehind({ node, offset });
  if (!before || !behind || sameLine(before, behind) || !(matters(before) || matters(behind))) return box;
  selection.modify('move', 'backward', 'lineboundary');
  const endsLine = selection.anchorNode !== node || selection.anchorOffset !== offset;
  if (endsLine) selection.modify('move', 'forward', 'lineboundary');
  const line = endsLine ? before : behind;
  return sameLine(box, line) ? box : line;
}

/** The box that a caret would have at a place. An empty line has no text to measure, but an element. */
export function boxOfPlace({ node, offset }: TextPlace): DOMRect {
  const range = document.createRange();
  range.setStart(node, offset);
  const [box = range.getBoundingClientRect()] = range.getClientRects();
  return box.height > 0 || !node.parentElement
    ? box
    : (node instanceof Element ? node : node.parentElement).getBoundingClientRect();
}

/** Marks the tools for selected text: it stays selected while one of their fields has the focus. */
export const TEXT_TOOLS = 'data-text-tools';

/** The place in a text that is nearest to a column, at the height of one of its lines. */
export function placeOnLine(text: Element, x: number, y: number): TextPlace | null {
  const { left, right } = text.getBoundingClientRect();
  // They float above the selected text, and cover the line there.
  const tools = document.querySelectorAll<HTMLElement>(`[${TEXT_TOOLS}]`);
  for (const { style } of tools) style.pointerEvents = 'none';
  const place = caretPlaceAt(Math.min(Math.max(x, left + 1), right - 1), y);
  for (const { style } of tools) style.pointerEvents = '';
  return place && text.contains(place.node) ? place : null;
}

export function rectOfPoint(editor: Editor, point: Point): DOMRect | null {
  try {
    const [node, offset] = ReactEditor.toDOMPoint(editor, point);
    return boxOfPlace({ node, offset });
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
  const place = placeOnLine(
    surface,
    x,
    direction === 'up' ? caret.top - caret.height / 2 : caret.bottom + caret.height / 2,
  );
  if (!place) return false;
  document.getSelection()?.collapse(place.node, place.offset);
  return true;
}

/** The text point nearest to a place on the screen, when that place lies in the editor's surface. */
export function pointAtPlace(editor: Editor, surface: Element, x: number, y: number): Point | null {
  const place = placeOnLine(surface, x, y);
  if (!place) return null;
  try {
    return ReactEditor.toSlatePoint(editor, [place.node, place.offset], { exactMatch: false, suppressThrow: true });
  } catch {
    return null;
  }
}

/** Whether the caret stands on the first (or last) line of the text. */
export function isCaretOnEdgeLine(editor: Editor, edge: 'first' | 'last'): boolean {
  if (!editor.selection) return false;
  const end = rectOfPoint(editor, edge === 'first' ? SlateEditor.start(editor, []) : SlateEditor.end(editor, []));
  if (!end) return false;
  const drawn = rectOfCaret((box) => sameLine(box, end));
  const caret = drawn?.height ? drawn : rectOfPoint(editor, editor.selection.focus);
  return caret !== null && sameLine(caret, end);
}
