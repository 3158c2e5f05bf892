import type { KeyboardEvent } from 'react';
import { rememberFocus } from '../../kit/hand/focusHandover';
import { TEXT_FIELD } from '../../kit/hand/keyOwner';
import { moveToColumn, rectOfCaret } from './caretGeometry';
import { blockElementOf, caretColumn } from './caretHints';
import { type CaretNavigator, keyMove } from './editing';

/* The keys that lead out of a text, whether it is a block's own or a field in it. */

type Edge = 'first' | 'last';

interface TextEdges {
  /** Whether nothing of the text stands before (or behind) the caret. */
  isAtEnd(edge: Edge): boolean;
  isOnEdgeLine(edge: Edge): boolean;
}

/** Leads the caret where the browser would not: over the border of its text, and to its column. True when it has. */
export function moveCaret(
  event: KeyboardEvent,
  text: HTMLElement,
  edges: TextEdges,
  navigate: CaretNavigator | null,
): boolean {
  const move = event.shiftKey ? null : keyMove(event, text);
  if (move?.unit !== 'line') caretColumn.x = null;
  const selection = document.getSelection();
  if (!move || !selection) return false;
  const { direction, unit } = move;
  if (!selection.isCollapsed) {
    // A step by a letter only ends what is selected. All others begin where the selection was led to.
    if (unit === 'character') return false;
    selection.collapse(selection.focusNode, selection.focusOffset);
  }
  const edge = direction === 'up' || direction === 'left' ? 'first' : 'last';
  if (unit === 'line') {
    caretColumn.x ??= ((text.isContentEditable && rectOfCaret()) || text.getBoundingClientRect()).left;
    if (!edges.isOnEdgeLine(edge))
      return text.isContentEditable && moveToColumn(text, edge === 'first' ? 'up' : 'down');
  } else if (unit === 'lineboundary') return false;
  else if (unit !== 'screen' && unit !== 'documentboundary' && !edges.isAtEnd(edge)) return false;
  return Boolean(navigate?.({ element: text, direction, unit, x: caretColumn.x ?? 0 }));
}

let left: { block: Element; goBack: () => boolean } | null = null;

/** Escape ends what is selected in a text, and else leads from there to its block. */
export function leaveText(text: HTMLElement): boolean {
  const selection = document.getSelection();
  if (text instanceof HTMLTextAreaElement && text.selectionStart !== text.selectionEnd) {
    text.selectionStart = text.selectionEnd;
    return true;
  }
  if (selection?.isCollapsed === false) {
    selection.collapseToEnd();
    return true;
  }
  const block = blockElementOf(text);
  left = block && text.matches(TEXT_FIELD) ? { block, goBack: rememberFocus() } : null;
  selection?.removeAllRanges();
  if (block) block.tabIndex = -1;
  block?.focus();
  return block !== null;
}

/** Goes on writing where Escape has led out of a text of this block. */
export const returnToText = (block: Element): boolean => left?.block === block && left.goBack();
