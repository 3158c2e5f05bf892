import type { ReactEditor } from 'slate-react';
import { scrollParentOf } from '../page/blockGeometry';

/** Free room kept above and below the line that is written. */
const MARGIN = 24;

const scrollers = new WeakMap<ReactEditor, HTMLElement>();

/** Scrolls only when the caret has left what can be seen; that is asked after every key, so it must cost nothing. */
export function keepCaretInView(editor: ReactEditor, range: Range): void {
  const caret = range.getClientRects()[0];
  if (!caret) return;
  let scroller = scrollers.get(editor);
  if (!scroller?.isConnected) {
    const element =
      range.startContainer instanceof HTMLElement ? range.startContainer : range.startContainer.parentElement;
    if (!element) return;
    scroller = scrollParentOf(element);
    scrollers.set(editor, scroller);
  }
  const isWindow = scroller === document.documentElement;
  const box = isWindow ? null : scroller.getBoundingClientRect();
  // A phone's keyboard covers a part of the window.
  const { offsetTop: start, height } = window.visualViewport ?? { offsetTop: 0, height: window.innerHeight };
  const top = Math.max(start, box?.top ?? start) + MARGIN;
  const bottom = Math.min(start + height, box?.bottom ?? Number.POSITIVE_INFINITY) - MARGIN;
  if (caret.top < top) scroller.scrollBy(0, caret.top - top);
  else if (caret.bottom > bottom) scroller.scrollBy(0, caret.bottom - bottom);
}
