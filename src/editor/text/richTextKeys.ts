import type { KeyboardEvent } from 'react';
import { Editor } from 'slate';
import { isCaretOnEdgeLine } from './caretGeometry';
import { blockElementOf } from './caretHints';
import { type BlockEditingController, type CaretNavigator, endsHistoryGroup, historyKey, markKey } from './editing';
import { leaveText, moveCaret } from './leavingKeys';
import { toggleRichTextMark } from './richTextMarks';

export interface RichTextKeyContext {
  editor: Editor;
  surface: HTMLElement;
  controller: BlockEditingController | null;
  navigate: CaretNavigator | null;
}

export const hasModifier = ({ metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent) =>
  metaKey || ctrlKey || altKey || shiftKey;

/**
 * The keys that a block's text editor does not leave to the framework. True when the key is done with.
 * Enter, Backspace and Delete are no keys here: `withRichTextPlugin` answers the operations they stand for.
 */
export function handleRichTextKeyDown(event: KeyboardEvent, context: RichTextKeyContext): boolean {
  const { editor, surface, controller, navigate } = context;
  const { key } = event;
  const isCommand = (event.metaKey || event.ctrlKey) && !event.altKey;

  if (endsHistoryGroup(event)) controller?.breakHistoryGroup();
  const edges = {
    isAtEnd: (edge: 'first' | 'last') => {
      const caret = editor.selection?.focus;
      if (!caret) return false;
      return edge === 'first' ? Editor.isStart(editor, caret, []) : Editor.isEnd(editor, caret, []);
    },
    isOnEdgeLine: (edge: 'first' | 'last') => isCaretOnEdgeLine(editor, edge),
  };
  if (moveCaret(event, surface, edges, navigate)) return true;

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
  const block = blockElementOf(surface);
  if (key === 'Tab' && controller && block?.dataset.blockId && !isCommand && !event.altKey) {
    // With nothing to indent the caret stays, or the next word would be typed nowhere. Escape leaves the text.
    controller.indent(block.dataset.blockId, event.shiftKey ? -1 : 1);
    return true;
  }
  return key === 'Escape' && !hasModifier(event) && controller !== null && leaveText(surface);
}
