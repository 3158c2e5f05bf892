import { createContext } from 'react';
import type { HistoryDirection } from '../model/history';
import type { MergeDirection } from '../model/splitMerge';
import type { BlockTextSelection } from '../model/textSelection';

/**
 * What a text editor asks of the page around it. Every operation says whether it took the key; if not, the editor
 * handles it in its own text.
 */
export interface BlockEditingController {
  split(selection: BlockTextSelection): boolean;
  merge(blockId: string, direction: MergeDirection): boolean;
  indent(blockId: string, delta: 1 | -1): boolean;
  history(direction: HistoryDirection): boolean;
  selectionChanged(selection: BlockTextSelection, contentChanged: boolean): void;
  breakHistoryGroup(): void;
  /** The caret position waiting for this block, once. */
  takeFocusRequest(blockId: string): BlockTextSelection | null;
  /** Changes with every new focus request. */
  readonly focusRevision: number;
  subscribeFocus(listener: () => void): () => void;
}

export type CaretDirection = 'up' | 'down' | 'left' | 'right';

export interface CaretMove {
  element: HTMLElement;
  direction: CaretDirection;
  /** The column the caret keeps on its way up or down. */
  x: number;
}

/** Moves the caret into the neighbouring block; false when there is none. */
export type CaretNavigator = (move: CaretMove) => boolean;

export const BlockEditingContext = createContext<BlockEditingController | null>(null);
export const CaretNavigationContext = createContext<CaretNavigator | null>(null);
