import { createContext, type KeyboardEvent } from 'react';
import { isMac } from '../../kit/hand/keys';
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

export type CaretDirection = 'up' | 'down' | 'left' | 'right';

const MOVE_KEYS = new Map<string, CaretDirection>([
  ['ArrowUp', 'up'],
  ['ArrowDown', 'down'],
  ['ArrowLeft', 'left'],
  ['ArrowRight', 'right'],
  ['PageUp', 'up'],
  ['PageDown', 'down'],
  ['Home', 'up'],
  ['End', 'down'],
]);

/** After these keys, what is typed next is undone by itself. */
export const endsHistoryGroup = ({ key, metaKey, ctrlKey }: Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey'>) =>
  MOVE_KEYS.has(key) || key === 'Enter' || key === 'Tab' || metaKey || ctrlKey;

/** How a key moves the caret, or with Shift the end of the selection. */
export interface KeyMove {
  /** "left" leads back, also in a text that runs from right to left. */
  direction: CaretDirection;
  /** As the browser calls it for a selection, or by a screen. */
  unit: 'character' | 'word' | 'line' | 'paragraph' | 'lineboundary' | 'screen' | 'documentboundary';
}

export function keyMove({ key, metaKey, ctrlKey, altKey }: PressedKeys, text: Element): KeyMove | null {
  const direction = MOVE_KEYS.get(key);
  // Alt moves the caret on a Mac only. Elsewhere it goes back to the page before.
  if (!direction || (altKey && !isMac())) return null;
  if (key.startsWith('Page')) return { direction, unit: 'screen' };
  if (!key.startsWith('Arrow')) return { direction, unit: ctrlKey ? 'documentboundary' : 'lineboundary' };
  if (direction === 'up' || direction === 'down') {
    return { direction, unit: metaKey ? 'documentboundary' : altKey ? 'paragraph' : 'line' };
  }
  const isBackwards = (direction === 'left') !== (getComputedStyle(text).direction === 'rtl');
  const unit = metaKey ? 'lineboundary' : altKey || ctrlKey ? 'word' : 'character';
  return { direction: isBackwards ? 'left' : 'right', unit };
}

/** Lets what has the focus by now answer a key that was pressed elsewhere. False when that has taken it. */
export function pressAgain({ key, metaKey, ctrlKey, altKey, shiftKey }: PressedKeys): boolean {
  const pressed = { key, metaKey, ctrlKey, altKey, shiftKey, bubbles: true, cancelable: true };
  return document.activeElement?.dispatchEvent(new globalThis.KeyboardEvent('keydown', pressed)) ?? true;
}

export interface CaretMove {
  element: HTMLElement;
  direction: CaretDirection;
  /** The column the caret keeps on its way up or down. */
  x: number;
  /** Further than into the next text. */
  unit?: KeyMove['unit'];
}

/** Moves the caret into the neighboring block, or further; false when there is none. */
export type CaretNavigator = (move: CaretMove) => boolean;

export const BlockEditingContext = createContext<BlockEditingController | null>(null);
export const CaretNavigationContext = createContext<CaretNavigator | null>(null);
