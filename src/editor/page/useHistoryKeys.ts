import { type RefObject, useEffect } from 'react';
import { undoKeysOnScreen } from '../../kit/hand/keyOwner';
import { historyKey } from '../text/editing';
import { useEditor } from './EditorContext';

/** Undo and redo where no text has the keys: after a drag, with blocks selected, on a button of the page or beside it. */
export function useHistoryKeys(list: RefObject<HTMLElement | null>): void {
  const { editor } = useEditor();
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const direction = historyKey(event);
      const keys = direction && !event.defaultPrevented && list.current && undoKeysOnScreen(list.current);
      // An empty field has nothing to undo but the page's last change.
      if (!keys || (keys === 'text' && !(event.target instanceof HTMLInputElement && event.target.value === '')))
        return;
      event.preventDefault();
      editor.history(direction);
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [editor, list]);
}
