import { createStore, type StoreApi } from 'zustand/vanilla';

/** How many of a view's rows are loaded. */
interface PagingState {
  hasMore: boolean;
  endCursor: string | null;
  /** All matching rows, when the server counts them. */
  totalCount?: number;
  limit: number;
  isLoadingMore: boolean;
  /** The view needs all of its rows, and the rest of them are on their way. */
  isLoadingRest: boolean;
  /** Whether the server has answered since the database was opened. */
  hasAnswer: boolean;
  /** A query has failed, so an answer may never come. */
  hasFailed: boolean;
  /** The view has asked for other rows than those that are shown. */
  isOutdated: boolean;
}

export type PagingStore = StoreApi<PagingState>;

export const createPagingStore = (state: Partial<PagingState> & { limit: number }): PagingStore =>
  createStore<PagingState>(() => ({
    hasMore: false,
    endCursor: null,
    isLoadingMore: false,
    isLoadingRest: false,
    hasAnswer: false,
    hasFailed: false,
    isOutdated: false,
    ...state,
  }));
