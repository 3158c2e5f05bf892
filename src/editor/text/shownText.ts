import { flushSync } from 'react-dom';
import { Editor, Range, Transforms } from 'slate';
import { ReactEditor } from 'slate-react';
import { countSameEnds } from '../../shared/compareTexts';
import { richTextOf, textOffsetToPoint } from './richTextValue';

/** The placeholder, and line breaks that only keep the place of an empty line. */
const HELPERS = '[data-slate-placeholder], [data-slate-zero-width] br, [contenteditable] > br:last-child';

/** The text of an element, with the line breaks that a browser makes of elements. */
function readText(element: Node): string {
  let text = '';
  for (const child of element.childNodes) {
    if (child instanceof Text) text += child.data.replaceAll('\uFEFF', '');
    if (!(child instanceof Element) || child.matches(HELPERS)) continue;
    if (child.matches('div, p')) {
      // The last break of a line only keeps the place for what comes next.
      text += (text && '\n') + readText(child).replace(/\n$/, '');
    } else text += child.matches('br') ? '\n' : readText(child);
  }
  return text;
}

const CARET = '\uE000';

/** How much of the text stands before the browser's caret; null when that is elsewhere. Leaves a mark in the elements. */
function findCaret(surface: HTMLElement): number | null {
  const selection = document.getSelection();
  if (!selection?.rangeCount || !surface.contains(selection.focusNode)) return null;
  const range = selection.getRangeAt(0).cloneRange();
  range.collapse();
  range.insertNode(new Text(CARET));
  return readText(surface).indexOf(CARET);
}

/** Brings what the block shows into its text, where a program has written without announcing it. */
export function takeShownText(editor: Editor, surface: HTMLElement): void {
  const text = richTextOf(editor);
  const shown = readText(surface);
  if (shown === text) return;
  const lines = editor.children.map((line) => ReactEditor.toDOMNode(editor, line));
  const caret = findCaret(surface);
  const [start, same] = countSameEnds(text, shown);
  const written = shown.slice(start, shown.length - same);
  const replaced = {
    anchor: textOffsetToPoint(editor, start),
    focus: textOffsetToPoint(editor, text.length - same),
  };
  Transforms.select(editor, replaced);
  if (written === '') Editor.deleteFragment(editor);
  else {
    // A replaced word keeps its marks and its link, but no other word is the name of a mentioned page.
    const marks = Range.isExpanded(replaced) ? Editor.marks(editor) : null;
    if (marks && !marks.page_id) editor.marks = marks;
    Editor.insertText(editor, written);
  }
  if (caret !== null) Transforms.select(editor, textOffsetToPoint(editor, caret));
  // The browser may have put elements of its own among those of the editor. All are drawn anew, before the program
  // writes on.
  surface.replaceChildren(...lines);
  editor.children = editor.children.map((line) => ({ ...line }));
  flushSync(() => editor.onChange());
}
