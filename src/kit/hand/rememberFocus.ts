/**
 * Notes what has the focus, and the caret in a text. What it returns gives both back; false when nothing had the focus or
 * it is gone.
 */
export function rememberFocus(): () => boolean {
  const element = document.activeElement;
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
  return () => {
    if (!(element instanceof HTMLElement) || element === document.body || !element.isConnected) return false;
    element.focus({ preventScroll: true });
    // A focused text has its caret at the start.
    if (range && element.isContentEditable && element.contains(range.startContainer)) {
      selection?.removeAllRanges();
      selection?.addRange(range);
    }
    // It may be hidden by now, like a sidebar that covered the page.
    return document.activeElement === element;
  };
}
