import { type KeyboardEvent, use } from 'react';
import { BlockEditingContext, CaretNavigationContext, endsHistoryGroup, historyKey } from './editing';
import { isAtFieldEnd, isOnEdgeLine } from './fieldCaret';
import { leaveText, moveCaret } from './leavingKeys';
import { hasModifier } from './richTextKeys';

type FieldKeyHandler = (event: KeyboardEvent<HTMLElement>) => boolean;

/** The keys that move the caret and Escape lead out of any field of a block. True when the key was taken. */
export function useLeavingKeys(): FieldKeyHandler {
  const navigate = use(CaretNavigationContext);
  return (event) => {
    const field = event.currentTarget;
    const edges = {
      isAtEnd: (edge: 'first' | 'last') => isAtFieldEnd(field, edge),
      isOnEdgeLine: (edge: 'first' | 'last') => isOnEdgeLine(field, edge),
    };
    const isTaken =
      event.key === 'Escape' ? !hasModifier(event) && leaveText(field) : moveCaret(event, field, edges, navigate);
    if (isTaken) event.preventDefault();
    return isTaken;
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
