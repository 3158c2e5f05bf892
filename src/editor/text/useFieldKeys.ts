import { type KeyboardEvent, use } from 'react';
import { moveToColumn, rectOfCaret } from './caretGeometry';
import { blockElementOf, caretColumn } from './caretHints';
import { BlockEditingContext, CaretNavigationContext, endsHistoryGroup, historyKey } from './editing';
import { isAtFieldEnd, isOnEdgeLine } from './fieldCaret';
import { hasModifier } from './richTextKeys';

type FieldKeyHandler = (event: KeyboardEvent<HTMLElement>) => boolean;

const caretLeft = (field: HTMLElement): number =>
  ((field.isContentEditable && rectOfCaret()) || field.getBoundingClientRect()).left;

/** The arrow keys and Escape lead out of any field of a block. True when the key was taken. */
export function useLeavingKeys(): FieldKeyHandler {
  const navigate = use(CaretNavigationContext);
  return (event) => {
    const { key, currentTarget: field } = event;
    const isVertical = key === 'ArrowUp' || key === 'ArrowDown';
    if (!isVertical || hasModifier(event)) caretColumn.x = null;
    if (hasModifier(event)) return false;
    const isTaken = () => {
      if (key === 'Escape') {
        const block = blockElementOf(field);
        if (block) block.tabIndex = -1;
        block?.focus();
        return block !== null;
      }
      if (key === 'ArrowLeft' || key === 'ArrowRight') {
        const isBackwards = (key === 'ArrowLeft') !== (getComputedStyle(field).direction === 'rtl');
        if (!isAtFieldEnd(field, isBackwards ? 'first' : 'last')) return false;
        return Boolean(navigate?.({ element: field, direction: isBackwards ? 'left' : 'right', x: 0 }));
      }
      if (!isVertical) return false;
      caretColumn.x ??= caretLeft(field);
      const direction = key === 'ArrowUp' ? 'up' : 'down';
      if (!isOnEdgeLine(field, direction === 'up' ? 'first' : 'last')) {
        return field.isContentEditable && moveToColumn(field, direction);
      }
      return Boolean(navigate?.({ element: field, direction, x: caretColumn.x }));
    };
    if (!isTaken()) return false;
    event.preventDefault();
    return true;
  };
}

/** Undo, and the keys that lead out, for a field that is not the rich-text editor. True when the key was taken. */
export function useFieldKeys(): FieldKeyHandler {
  const controller = use(BlockEditingContext);
  const leave = useLeavingKeys();
  return (event) => {
    if (endsHistoryGroup(event)) controller?.breakHistoryGroup();
    const direction = historyKey(event);
    if (!direction || !controller) return leave(event);
    controller.history(direction);
    event.preventDefault();
    return true;
  };
}
