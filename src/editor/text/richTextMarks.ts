import { Editor, Node, Range, type Text, Transforms } from 'slate';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import { followAddresses, splitTrailingPunctuation } from '../../shared/textLinks';
import { spansFromRichTextValue, textOffsetToPoint } from './richTextValue';

export type RichTextMark = 'bold' | 'italic' | 'underline' | 'strikethrough' | 'code';

/** The leaves that the selection covers with at least one character. */
function selectedLeaves(editor: Editor, range: Range): Text[] {
  const [start, end] = Range.edges(range);
  return Array.from(Editor.nodes(editor, { at: range, match: Node.isText }))
    .filter(([leaf, path]) => {
      const from = path.join() === start.path.join() ? start.offset : 0;
      const to = path.join() === end.path.join() ? end.offset : leaf.text.length;
      return from < to;
    })
    .map(([leaf]) => leaf);
}

/** Whether all of the selected text carries the mark, or what is typed next will. */
export function hasRichTextMark(editor: Editor, mark: RichTextMark): boolean {
  const { selection } = editor;
  if (!selection) return false;
  return Range.isCollapsed(selection)
    ? Boolean(Editor.marks(editor)?.[mark])
    : selectedLeaves(editor, selection).every((leaf) => Boolean(leaf[mark]));
}

export function toggleRichTextMark(editor: Editor, mark: RichTextMark): void {
  if (!editor.selection) return;
  if (hasRichTextMark(editor, mark)) Editor.removeMark(editor, mark);
  else Editor.addMark(editor, mark, true);
}

/** What is typed next is no part of the link at the caret. */
function typeOutsideLink(editor: Editor): void {
  Editor.removeMark(editor, 'href');
  Editor.removeMark(editor, 'page_id');
}

/**
 * A mention bears the name of its page, which changes with it. So what is typed beside one is no part of it, and one
 * whose text is about to change becomes plain text.
 */
export function endMentions(editor: Editor, range: Range): void {
  const isMention = (node: Node) => Node.isText(node) && Boolean(node.page_id) && node.text.startsWith('@');
  const [start, end] = Range.edges(range);
  for (const [leaf, path] of Array.from(Editor.nodes<Text>(editor, { at: range, match: isMention }))) {
    const from = path.join() === start.path.join() ? start.offset : 0;
    const to = path.join() === end.path.join() ? end.offset : leaf.text.length;
    if (to > 0 && from < leaf.text.length) Transforms.unsetNodes(editor, ['href', 'page_id'], { at: path });
    else if (Range.isCollapsed(range)) typeOutsideLink(editor);
  }
}

const ADDRESS_BEFORE_CARET = /(?:https?:\/\/|www\.)[^\s<>"'`]+$/i;

/** Links a web address that was just typed. What is typed next is not part of it, nor of another link that ends here. */
export function autolinkBeforeCaret(editor: Editor): boolean {
  const { selection } = editor;
  if (!selection || Range.isExpanded(selection)) return false;
  const { path, offset } = selection.anchor;
  const leaf = Node.get(editor, path);
  if (!Node.isText(leaf)) return false;
  if (leaf.href) {
    // A word of a link may be bold, and begins a leaf of its own.
    const next = Editor.next<Text>(editor, { at: path })?.[0];
    if (offset < leaf.text.length || next?.href === leaf.href) return false;
    typeOutsideLink(editor);
    return true;
  }
  const match = ADDRESS_BEFORE_CARET.exec(leaf.text.slice(0, offset));
  if (!match) return false;
  const { url } = splitTrailingPunctuation(match[0]);
  const href = toSafeHttpUrl(url, { allowProtocolLess: true });
  if (!href) return false;
  Transforms.setNodes(
    editor,
    { href },
    {
      at: { anchor: { path, offset: match.index }, focus: { path, offset: match.index + url.length } },
      match: Node.isText,
      split: true,
    },
  );
  Editor.removeMark(editor, 'href');
  return true;
}

/** Lets the addresses of a text that was changed lead where they say now. */
export function updateAddressLinks(editor: Editor, before: readonly Node[]): void {
  const spans = spansFromRichTextValue(editor.children);
  const linked = followAddresses(spansFromRichTextValue(before), spans);
  if (linked === spans) return;
  Editor.withoutNormalizing(editor, () => {
    let offset = 0;
    for (const run of linked) {
      const { text, href } = run;
      const start = offset;
      offset += text.length;
      if (spans.includes(run)) continue;
      const at = { anchor: textOffsetToPoint(editor, start, 'next'), focus: textOffsetToPoint(editor, offset) };
      if (href) Transforms.setNodes(editor, { href }, { at, match: Node.isText, split: true });
      else Transforms.unsetNodes(editor, 'href', { at, match: Node.isText, split: true });
    }
  });
}
