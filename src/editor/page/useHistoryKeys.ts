import { type RefObject, useEffect } from 'react';
import { historyKey } from '../text/editing';
import { useEditor } from './EditorContext';

/** An editor has a history of its own, and so has what is done in a database. */
const ELSEWHERE = '[contenteditable]:not([contenteditable="false"]), [data-block-type^="database"]';

const NEW_BLOCK = '[data-block-id], [data-block-id] hgroup input:placeholder-shown';

/** A field undoes what is typed in it. An empty one, or a checkbox, has nothing to undo but the page's last change. */
function hasOwnHistory(target: Element, list: HTMLElement | null, pressed: Node | null): boolean {
  // A database that has just come to the page has the focus as a block, or in its empty name. After a click into it, its
  // rows are meant.
  if (target.matches(NEW_BLOCK) && !target.closest('[data-block-id]')?.contains(pressed)) return false;
  if (target.closest(ELSEWHERE)) return true;
  const field = target.closest<HTMLInputElement>('input, textarea, select');
  if (!field || !list?.contains(field)) return field !== null;
  return field.matches('textarea, input:not([type="checkbox"], [type="range"])') && field.value !== '';
}

/** Undo and redo where no text has the keys: after a drag, with blocks selected, on a button of the page. */
export function useHistoryKeys(list: RefObject<HTMLElement | null>): void {
  const { editor } = useEditor();
  useEffect(() => {
    let pressed: Node | null = null;
    const onPointerDown = ({ target }: PointerEvent) => {
      pressed = target instanceof Node ? target : null;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const direction = historyKey(event);
      if (!direction || event.defaultPrevented) return;
      if (event.target instanceof Element && hasOwnHistory(event.target, list.current, pressed)) return;
      // A row may lie over the page that it was opened from.
      if (Array.from(document.querySelectorAll('.block-editor-container')).at(-1) !== list.current) return;
      event.preventDefault();
      editor.history(direction);
    };
    document.addEventListener('pointerdown', onPointerDown, true);
    document.addEventListener('keydown', onKeyDown);
    return () => {
      document.removeEventListener('pointerdown', onPointerDown, true);
      document.removeEventListener('keydown', onKeyDown);
    };
  }, [editor, list]);
}
