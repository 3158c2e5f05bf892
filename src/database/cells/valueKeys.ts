import { isTypedKey } from '../../kit/hand/keys';

/** What a key does to a value; null for what it does anywhere, such as writing at the caret. */
export type KeyEffect =
  /** Opens it, and what is typed or pasted takes its place. */
  | 'begin'
  /** Opens it as a press does. */
  | 'open'
  /** Leads to its end, and opens it for that. */
  | 'end'
  /** Leads on to the next value in the direction of the key; down with Enter. */
  | 'lead'
  /** Stores what was typed. */
  | 'store'
  /** Gives up what was typed. */
  | 'drop'
  /** Begins another line. */
  | 'line'
  /** Nothing: not even the selection changes. */
  | 'none'
  | null;

/** A value is at rest when keys have led to it or Enter has left it, and open to write in after a press, a letter, Enter or F2. */
export type ValueState =
  | {
      isOpen: false;
      /** An entry has just ended here or above, and Enter leads on. */
      isEntered: boolean;
      /** What it is: a field that one writes in, a button that opens a field, a list or a dialog, or a box to check. */
      kind: 'field' | 'text' | 'list' | 'box';
    }
  | {
      isOpen: true;
      text: string;
      /** The selected part of the text. */
      start: number;
      end: number;
      /** Enter with another key begins a line in it. */
      hasLines: boolean;
    };

type Press = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'altKey'>;

const ARROW = /^Arrow(Up|Down|Left|Right)$/;

function effectWhenOpen(key: string, isHeld: boolean, state: ValueState & { isOpen: true }): KeyEffect {
  const { text, start, end, hasLines } = state;
  if (key === 'Enter') return hasLines && isHeld ? 'line' : 'store';
  if (!ARROW.test(key) || isHeld) return null;
  // An arrow key leads on where the text has nothing more in its direction.
  const rest = key === 'ArrowLeft' || key === 'ArrowUp' ? text.slice(0, end) : text.slice(start);
  const isVertical = key === 'ArrowUp' || key === 'ArrowDown';
  return (isVertical ? !rest.includes('\n') : rest === '') ? 'lead' : null;
}

/** What follows from a key, in every kind of value, wherever it stands. */
export function effectOfKey(press: Press, state: ValueState): KeyEffect {
  const { key, shiftKey, altKey } = press;
  const hasCommand = press.ctrlKey || press.metaKey;
  const isHeld = shiftKey || altKey || hasCommand;
  const letter = hasCommand && !altKey && !shiftKey ? key.toLowerCase() : '';
  if (key === 'Tab') return hasCommand || altKey ? null : 'lead';
  if (key === 'Escape') return 'drop';
  if (state.isOpen) return key === 'F2' ? 'end' : effectWhenOpen(key, isHeld, state);

  const { kind, isEntered } = state;
  if (ARROW.test(key)) return isHeld ? 'none' : 'lead';
  if (key === 'Enter' && !isHeld && (isEntered || kind === 'box')) return 'lead';
  // Space checks a box by itself.
  if (kind === 'box') return null;
  const isOpening = key === 'Enter' || (key === ' ' && !isHeld);
  if (key === 'F2' || (isOpening && kind === 'field')) return 'end';
  if (isOpening) return 'open';
  if (isTypedKey(press) || letter === 'v') return 'begin';
  if (kind !== 'list' && (letter === 'x' || key === 'Backspace' || key === 'Delete')) return 'begin';
  return [' ', 'Home', 'End'].includes(key) ? 'none' : null;
}
