import { type KeyboardEvent, use } from 'react';
import { blockElementOf } from './caretHints';
import { BlockEditingContext, CaretNavigationContext } from './editing';
import { textAroundCaret } from './fieldCaret';

/** Undo, leaving by the arrow keys and Escape, for a field that is not the rich-text editor. True when taken. */
export function useFieldKeys(): (event: KeyboardEvent<HTMLElement>) => boolean {
  const controller = use(BlockEditingContext);
  const navigate = use(CaretNavigationContext);
  return (event) => {
    const { key, currentTarget: field } = event;
    const letter = key.toLowerCase();
    const isTaken = () => {
      if ((event.metaKey || event.ctrlKey) && !event.altKey && (letter === 'z' || letter === 'y')) {
        controller?.history(letter === 'y' || event.shiftKey ? 'redo' : 'undo');
        return controller !== null;
      }
      if (event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return false;
      if (key === 'Escape') {
        const block = blockElementOf(field);
        if (block) block.tabIndex = -1;
        block?.focus();
        return block !== null;
      }
      if (key !== 'ArrowUp' && key !== 'ArrowDown') return false;
      const around = textAroundCaret(field);
      const isEdge = around && !(key === 'ArrowUp' ? around.before : around.after.trimEnd()).includes('\n');
      const x = document.getSelection()?.getRangeAt(0).getBoundingClientRect().left ?? 0;
      return Boolean(isEdge && navigate?.({ element: field, direction: key === 'ArrowUp' ? 'up' : 'down', x }));
    };
    if (!isTaken()) return false;
    event.preventDefault();
    return true;
  };
}
