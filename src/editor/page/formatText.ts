import { flushSync } from 'react-dom';
import type { EditorBlock } from '../../shared/records';
import { indentListsInRange } from '../model/indentRange';
import { toggleMarkInRange } from '../model/markRange';
import type { TextRange } from '../model/textRange';
import type { RichTextMark } from '../text/richTextMarks';
import type { PageEditor } from './pageEditor';
import { selectText } from './selectText';

/** Changes what is selected over several blocks, and leaves it selected. */
function changeSelected(editor: PageEditor, range: TextRange, change: (blocks: EditorBlock[]) => EditorBlock[]): void {
  if (!editor.mayEdit()) return;
  const next = change(editor.blocks);
  flushSync(() => editor.change(next, { selectionBefore: range, selectionAfter: range }));
  selectText(range);
}

/** Gives a mark to the texts among what is selected over several blocks. */
export const formatText = (editor: PageEditor, range: TextRange, texts: TextRange, mark: RichTextMark): void =>
  changeSelected(editor, range, (blocks) => toggleMarkInRange(blocks, texts, mark));

/** Indents the list items among several blocks with selected text, or takes an indent from each. */
export const indentText = (editor: PageEditor, range: TextRange, texts: TextRange, delta: 1 | -1): void =>
  changeSelected(editor, range, (blocks) => indentListsInRange(blocks, texts, delta));
