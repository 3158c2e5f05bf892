import { flushSync } from 'react-dom';
import { toggleMarkInRange } from '../model/markRange';
import type { TextRange } from '../model/textRange';
import type { RichTextMark } from '../text/richTextMarks';
import type { PageEditor } from './pageEditor';
import { selectText } from './selectText';

/** Gives a mark to text that is selected over several blocks, and leaves that selected. */
export function formatText(editor: PageEditor, range: TextRange, mark: RichTextMark): void {
  if (!editor.mayEdit()) return;
  const next = toggleMarkInRange(editor.blocks, range, mark);
  flushSync(() => editor.change(next, { selectionBefore: range, selectionAfter: range }));
  selectText(range);
}
