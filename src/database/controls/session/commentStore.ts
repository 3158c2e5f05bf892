import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CellCommentsRequest } from '../../views/table/cellProps';

export interface CommentState {
  /** Unresolved comments by comment block id (`buildCellCommentBlockId`). */
  counts: Readonly<Record<string, number>>;
  /** The cell whose comments are shown. */
  open: CellCommentsRequest | null;
}

export type CommentStore = StoreApi<CommentState>;

export const createCommentStore = (): CommentStore => createStore<CommentState>(() => ({ counts: {}, open: null }));
