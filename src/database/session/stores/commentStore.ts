import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CellCommentsRequest } from '../cells/cellProps';

interface CommentState {
  /** Unresolved comments by comment block id (`buildCellCommentBlockId`); null as long as there are none. */
  counts: Readonly<Record<string, number>> | null;
  /** The cell whose comments are shown. */
  open: CellCommentsRequest | null;
}

export type CommentStore = StoreApi<CommentState>;

export const createCommentStore = (): CommentStore => createStore<CommentState>(() => ({ counts: null, open: null }));
