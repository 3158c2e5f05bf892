import type { KeyboardEvent } from 'react';
import { Editor, Range, Transforms } from 'slate';
import { isMac } from '../../kit/hand/keys';
import { caretOnEdgeLine, moveToColumn, rectOfCaret } from './caretGeometry';
import { blockElementOf, caretColumn } from './caretHints';
import { type BlockEditingController, type CaretNavigator, endsHistoryGroup, historyKey, markKey } from './editing';
import { toggleRichTextMark } from './richTextMarks';

export interface RichTextKeyContext {
  editor: Editor;
  surface: HTMLElement;
  controller: BlockEditingController | null;
  navigate: CaretNavigator | null;
}

export const hasModifier = ({ metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent) =>
  metaKey || ctrlKey || altKey || shiftKey;

/** Left and right at the ends of the text lead into the neighboring block, in the text's own direction. */
function leaveSideways({ editor, surface, navigate }: RichTextKeyContext, key: string): boolean {
  const { selection } = editor;
  if (!navigate || !selection || Range.isExpanded(selection)) return false;
  const isRightToLeft = getComputedStyle(surface).direction === 'rtl';
  const isBackwards = (key === 'ArrowLeft') !== isRightToLeft;
  const isAtEnd = isBackwards
    ? Editor.isStart(editor, selection.anchor, [])
    : Editor.isEnd(editor, selection.anchor, []);
  return isAtEnd && navigate({ element: surface, direction: isBackwards ? 'left' : 'right', x: 0 });
}

/** The browser moves by words only where there is a word, and would leave text at the edge selected, to be typed over. */
function endSelectionAtEdge({ editor, surface }: RichTextKeyContext, key: string): boolean {
  const { selection } = editor;
  if (!selection || Range.isCollapsed(selection)) return false;
  const isBackwards = (key === 'ArrowLeft') !== (getComputedStyle(surface).direction === 'rtl');
  const [start, end] = Range.edges(selection);
  if (!(isBackwards ? Editor.isStart(editor, start, []) : Editor.isEnd(editor, end, []))) return false;
  Transforms.collapse(editor, { edge: isBackwards ? 'start' : 'end' });
  return true;
}

function leaveVertically({ editor, surface, navigate }: RichTextKeyContext, key: string): boolean {
  if (!navigate || !editor.selection || Range.isExpanded(editor.selection)) return false;
  const direction = key === 'ArrowUp' ? 'up' : 'down';
  caretColumn.x ??= rectOfCaret()?.left ?? null;
  const caret = caretOnEdgeLine(editor, direction === 'up' ? 'first' : 'last');
  if (!caret) return moveToColumn(surface, direction);
  return navigate({ element: surface, direction, x: caretColumn.x ?? caret.left });
}

/**
 * The keys that a block's text editor does not leave to the framework. True when the key is done with.
 * Enter, Backspace and Delete are no keys here: `withRichTextPlugin` answers the operations they stand for.
 */
export function handleRichTextKeyDown(event: KeyboardEvent, context: RichTextKeyContext): boolean {
  const { editor, surface, controller } = context;
  const { key } = event;
  const isPlain = !hasModifier(event);
  const isCommand = (event.metaKey || event.ctrlKey) && !event.altKey;

  if (endsHistoryGroup(event)) controller?.breakHistoryGroup();
  const isVertical = key === 'ArrowUp' || key === 'ArrowDown';
  if (!isVertical || !isPlain) caretColumn.x = null;

  const direction = historyKey(event);
  if (direction && controller) {
    controller.history(direction);
    return true;
  }
  const mark = markKey(event);
  if (mark) {
    toggleRichTextMark(editor, mark);
    return true;
  }
  if (isPlain && (key === 'ArrowLeft' || key === 'ArrowRight')) return leaveSideways(context, key);
  if (isPlain && isVertical) return leaveVertically(context, key);
  // Alt moves by words on a Mac only. Elsewhere it goes back to the page before.
  const isByWord = (isMac() ? event.altKey : event.ctrlKey) && !event.shiftKey && !event.metaKey;
  if (isByWord && (key === 'ArrowLeft' || key === 'ArrowRight')) return endSelectionAtEdge(context, key);

  const block = blockElementOf(surface);
  if (key === 'Tab' && controller && block?.dataset.blockId && !isCommand && !event.altKey) {
    // With nothing to indent the caret stays, or the next word would be typed nowhere. Escape leaves the text.
    controller.indent(block.dataset.blockId, event.shiftKey ? -1 : 1);
    return true;
  }
  if (key === 'Escape' && isPlain && controller && block) {
    // No key may pass by what is shown as selected.
    Transforms.collapse(editor, { edge: 'end' });
    document.getSelection()?.removeAllRanges();
    block.tabIndex = -1;
    block.focus();
    return true;
  }
  return false;
}
