import { createContext, type KeyboardEvent } from 'react';
import type { BlockTextSelection } from '../../shared/blocks/textSelection';
import type { HistoryDirection } from '../model/history';
import type { MergeDirection } from '../model/splitMerge';
import type { RichTextMark } from './richTextMarks';

/**
 * What a text editor asks of the page around it. Every operation says whether it took the key; if not, the editor
 * handles it in its own text.
 */
export interface BlockEditingController {
  split(selection: BlockTextSelection): boolean;
  merge(blockId: string, direction: MergeDirection): boolean;
  indent(blockId: string, delta: 1 | -1): boolean;
  history(direction: HistoryDirection): boolean;
  /** Changes with every step back or forward. */
  readonly historyRevision: number;
  /** Null while something else in a block is written in, such as the body of a toggle. */
  selectionChanged(selection: BlockTextSelection | null, contentChanged: boolean): void;
  breakHistoryGroup(): void;
  /** The caret position waiting for this block, once. */
  takeFocusRequest(blockId: string): BlockTextSelection | null;
  /** Changes with every new focus request. */
  subscribeFocus(listener: () => void): () => void;
}

type PressedKeys = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

/** The way that a key leads through the page's history. */
export function historyKey(event: PressedKeys): HistoryDirection | null {
  const letter = event.key.toLowerCase();
  if (!(event.metaKey || event.ctrlKey) || event.altKey || (letter !== 'z' && letter !== 'y')) return null;
  return letter === 'y' || event.shiftKey ? 'redo' : 'undo';
}

/** Pressed together with Control or Command. */
const MARK_KEYS = new Map<string, RichTextMark>([
  ['b', 'bold'],
  ['i', 'italic'],
  ['u', 'underline'],
  ['e', 'code'],
  ['shift+s', 'strikethrough'],
]);

/** The mark that a key gives to the selected text, or takes from it. */
export function markKey({ key, metaKey, ctrlKey, altKey, shiftKey }: PressedKeys): RichTextMark | undefined {
  const isCommand = (metaKey || ctrlKey) && !altKey;
  return isCommand ? MARK_KEYS.get(`${shiftKey ? 'shift+' : ''}${key.toLowerCase()}`) : undefined;
}

/** After these keys, what is typed next is undone by itself. */
const GROUP_ENDING_KEYS = new Set(['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'Enter', 'Tab']);

export const endsHistoryGroup = ({ key, metaKey, ctrlKey }: Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey'>) =>
  GROUP_ENDING_KEYS.has(key) || metaKey || ctrlKey;

export type CaretDirection = 'up' | 'down' | 'left' | 'right';

export interface CaretMove {
  element: HTMLElement;
  direction: CaretDirection;
  /** The column the caret keeps on its way up or down. */
  x: number;
}

/** Moves the caret into the neighboring block; false when there is none. */
export type CaretNavigator = (move: CaretMove) => boolean;

export const BlockEditingContext = createContext<BlockEditingController | null>(null);
export const CaretNavigationContext = createContext<CaretNavigator | null>(null);
