import { flushSync } from 'react-dom';
import { toggleMarkInRange } from '../model/markRange';
import type { TextRange } from '../model/textRange';
import { placeAtOffset } from '../text/fieldCaret';
import type { RichTextMark } from '../text/richTextMarks';
import type { PageEditor } from './pageEditor';

/** Gives a mark to text that is selected over several blocks, and leaves that selected. */
export function formatText(editor: PageEditor, range: TextRange, mark: RichTextMark): void {
  if (!editor.mayEdit()) return;
  flushSync(() => editor.change(toggleMarkInRange(editor.blocks, range, mark)));
  const [first, last] = [range.first, range.last].map(({ blockId, offset }) => {
    const text = document.getElementById(`block-${blockId}`)?.querySelector<HTMLElement>('[data-rich-text-display]');
    return text && placeAtOffset(text, offset);
  });
  if (first && last) document.getSelection()?.setBaseAndExtent(first.node, first.offset, last.node, last.offset);
}
