import { flushSync } from 'react-dom';
import type { BlockTextSelection } from '../../shared/blocks/textSelection';
import type { ColorToken } from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { indentListsInRange } from '../model/indentRange';
import { colorTextInRange, toggleMarkInRange } from '../model/markRange';
import type { TextRange } from '../model/textRange';
import type { RichTextMark } from '../text/richTextMarks';
import type { PageEditor } from './pageEditor';
import { selectText } from './selectedText';

/** The selection as the block's own editor has it. */
const withinOne = ({ first, last }: TextRange): BlockTextSelection | null =>
  first.blockId === last.blockId && !first.isWhole
    ? { blockId: first.blockId, start: first.offset, end: last.offset }
    : null;

/** Selects text again after something else had the focus, or the text was drawn anew. */
export function selectAgain(editor: PageEditor, range: TextRange): void {
  const inOne = withinOne(range);
  if (inOne) editor.requestFocus(inOne);
  else selectText(range);
}

/** Changes what is selected, and leaves it selected. */
function changeSelected(editor: PageEditor, range: TextRange, change: (blocks: EditorBlock[]) => EditorBlock[]): void {
  if (!editor.mayEdit()) return;
  const next = change(editor.blocks);
  const selection = withinOne(range) ?? range;
  flushSync(() => editor.change(next, { selectionBefore: selection, selectionAfter: selection }));
  selectAgain(editor, range);
}

/** Gives a mark to the texts among what is selected, or takes it from them. */
export const formatText = (editor: PageEditor, range: TextRange, texts: TextRange, mark: RichTextMark): void =>
  changeSelected(editor, range, (blocks) => toggleMarkInRange(blocks, texts, mark));

export const colorText = (editor: PageEditor, range: TextRange, texts: TextRange, color: ColorToken | null): void =>
  changeSelected(editor, range, (blocks) => colorTextInRange(blocks, texts, color));

/** Indents the list items among several blocks with selected text, or takes an indent from each. */
export const indentText = (editor: PageEditor, range: TextRange, texts: TextRange, delta: 1 | -1): void =>
  changeSelected(editor, range, (blocks) => indentListsInRange(blocks, texts, delta));
