/* The caret of a field that is not the rich-text editor: code, and the body of a toggle. */

function textBefore(field: HTMLElement, node: Node, offset: number): string {
  const range = document.createRange();
  range.setStart(field, 0);
  range.setEnd(node, offset);
  return range.toString();
}

/** The texts on both sides of the caret, or null when it stands elsewhere. */
export function textAroundCaret(field: HTMLElement): { before: string; after: string } | null {
  const selection = document.getSelection();
  if (!selection?.focusNode || !selection.isCollapsed || !field.contains(selection.focusNode)) return null;
  const before = textBefore(field, selection.focusNode, selection.focusOffset);
  return { before, after: (field.textContent ?? '').slice(before.length) };
}

export function placeFieldCaret(field: HTMLElement, offset: number): void {
  const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
  let left = offset;
  let node = texts.nextNode();
  while (node && left > (node.nodeValue ?? '').length) {
    left -= (node.nodeValue ?? '').length;
    node = texts.nextNode();
  }
  const selection = document.getSelection();
  if (node) selection?.collapse(node, left);
  else selection?.selectAllChildren(field);
  if (!node) selection?.collapseToEnd();
}

/** Writes other content into a field and leaves the caret where it stood, as far as the new text reaches. */
export function rewriteField(field: HTMLElement, write: () => void): void {
  const caret = document.activeElement === field ? textAroundCaret(field) : null;
  write();
  if (caret) placeFieldCaret(field, caret.before.length);
}
