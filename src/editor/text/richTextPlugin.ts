import { Editor, type Point, Range, Transforms } from 'slate';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import { isAddress, linkifyRichText, splitTextIntoLinkSegments, textHasLink } from '../../shared/textLinks';
import { blocksToLines, readBlockClipboard } from '../model/clipboard';
import { autolinkBeforeCaret, endMentions } from './richTextMarks';
import { copiedSpans, selectedTextOffsets } from './richTextValue';

/** Where the text ends and the page begins. True means that the page took the key. */
export interface RichTextBorders {
  breakBlock(selection: { start: number; end: number }): boolean;
  mergeBackward(): boolean;
  mergeForward(): boolean;
}

/** "https://a.example/b", also without its scheme. A word or a number over another one replaces it. */
const ADDRESS = /^(https?:\/\/\S+|[^\s/@:?#]+\.[a-z]{2,}([:/?#]\S*)?)$/i;

function insertLinkedText(editor: Editor, text: string): void {
  for (const segment of splitTextIntoLinkSegments(text)) {
    if (segment.href) Editor.addMark(editor, 'href', segment.href);
    else Editor.removeMark(editor, 'href');
    Transforms.insertNodes(editor, { ...Editor.marks(editor), text: segment.text });
  }
  Editor.removeMark(editor, 'href');
}

/**
 * The rules of a block's text on top of the plain editor. They sit in the editor's own operations and not in key
 * handlers, because a phone's keyboard sends operations without naming keys.
 */
export function withRichTextPlugin<Base extends Editor>(editor: Base, borders: RichTextBorders): Base {
  const { deleteBackward, deleteForward, deleteFragment, insertData, insertText } = editor;

  editor.insertSoftBreak = () => Editor.insertText(editor, '\n');

  editor.insertBreak = () => {
    autolinkBeforeCaret(editor);
    const selection = selectedTextOffsets(editor);
    if (selection && borders.breakBlock(selection)) return;
    editor.insertSoftBreak();
  };

  const isCaretAt = (edge: 'start' | 'end') => {
    const { selection } = editor;
    if (!selection || Range.isExpanded(selection)) return false;
    return edge === 'start' ? Editor.isStart(editor, selection.anchor, []) : Editor.isEnd(editor, selection.anchor, []);
  };

  const endMentionsUpTo = (point?: Point) => {
    if (editor.selection && point) endMentions(editor, { anchor: editor.selection.anchor, focus: point });
  };

  editor.deleteBackward = (unit) => {
    if (isCaretAt('start') && borders.mergeBackward()) return;
    if (editor.selection) endMentionsUpTo(Editor.before(editor, editor.selection, { unit }));
    deleteBackward(unit);
  };

  editor.deleteForward = (unit) => {
    if (isCaretAt('end') && borders.mergeForward()) return;
    if (editor.selection) endMentionsUpTo(Editor.after(editor, editor.selection, { unit }));
    deleteForward(unit);
  };

  editor.deleteFragment = (direction) => {
    endMentionsUpTo(editor.selection?.focus);
    deleteFragment(direction);
  };

  editor.insertText = (text, options) => {
    endMentionsUpTo(editor.selection?.focus);
    // The space that follows a link is never part of it.
    if (text === ' ' && autolinkBeforeCaret(editor)) {
      insertText(text, options);
      Editor.removeMark(editor, 'href');
      return;
    }
    insertText(text, options);
  };

  editor.insertData = (data) => {
    const blocks = readBlockClipboard(data);
    const written = blocks.filter(({ type }) => type !== 'divider');
    const copied = blocks.length > 0 ? blocksToLines(written) : data.getData('text/plain');
    // Many programs copy a line with the break behind it.
    const text = copied.replace(/(?<=[^\r\n])[\r\n]+$/, '');
    const { selection } = editor;
    if (blocks.length > 0 && text === '') return;
    if (text === '' || !selection) {
      insertData(data);
      return;
    }
    const trimmed = text.trim();
    const href = ADDRESS.test(trimmed) ? toSafeHttpUrl(trimmed, { allowProtocolLess: true }) : '';
    const selected = { text: Editor.string(editor, selection).trim(), href: Editor.marks(editor)?.href ?? '' };
    if (Range.isExpanded(selection) && href && !isAddress(selected)) {
      Editor.addMark(editor, 'href', href);
      // What is typed next follows the linked words.
      Transforms.collapse(editor, { edge: 'end' });
      Editor.removeMark(editor, 'href');
      return;
    }
    const spans = copiedSpans(data);
    if (spans) {
      if (Range.isExpanded(selection)) Editor.deleteFragment(editor);
      Transforms.insertNodes(editor, linkifyRichText(spans));
      Editor.removeMark(editor, 'href');
    } else if (!/[\r\n]/.test(text) && textHasLink(text)) {
      if (Range.isExpanded(selection)) Editor.deleteFragment(editor);
      insertLinkedText(editor, text);
    } else {
      Editor.insertText(editor, text.replace(/\r\n?/g, '\n'));
    }
  };

  return editor;
}
