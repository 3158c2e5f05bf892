import { type KeyboardEvent, use } from 'react';
import { blockElementOf } from './caretHints';
import { BlockEditingContext, CaretNavigationContext, endsHistoryGroup, historyKey } from './editing';
import { isOnEdgeLine } from './fieldCaret';

/** Undo, leaving by the arrow keys and Escape, for a field that is not the rich-text editor. True when taken. */
export function useFieldKeys(): (event: KeyboardEvent<HTMLElement>) => boolean {
  const controller = use(BlockEditingContext);
  const navigate = use(CaretNavigationContext);
  return (event) => {
    const { key, currentTarget: field } = event;
    if (event.nativeEvent.isComposing) return false;
    if (endsHistoryGroup(event)) controller?.breakHistoryGroup();
    const isTaken = () => {
      const direction = historyKey(event);
      if (direction) {
        controller?.history(direction);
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
      if (!isOnEdgeLine(field, key === 'ArrowUp' ? 'first' : 'last')) return false;
      const x = document.getSelection()?.getRangeAt(0).getBoundingClientRect().left ?? 0;
      return Boolean(navigate?.({ element: field, direction: key === 'ArrowUp' ? 'up' : 'down', x }));
    };
    if (!isTaken()) return false;
    event.preventDefault();
    return true;
  };
}
