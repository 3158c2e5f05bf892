import { type RefObject, useEffect } from 'react';
import { historyKey } from '../text/editing';
import { useEditor } from './EditorContext';

/** Fields have a history of their own, and so has what is done in a database. */
const ELSEWHERE =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [data-block-type^="database"]';

/** Undo and redo where no text has the keys: after a drag, with blocks selected, on a button of the page. */
export function useHistoryKeys(list: RefObject<HTMLElement | null>): void {
  const { editor } = useEditor();
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const direction = historyKey(event);
      if (!direction || event.defaultPrevented) return;
      if (event.target instanceof Element && event.target.closest(ELSEWHERE)) return;
      // A row may lie over the page that it was opened from.
      if (Array.from(document.querySelectorAll('.block-editor-container')).at(-1) !== list.current) return;
      event.preventDefault();
      editor.history(direction);
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [editor, list]);
}
