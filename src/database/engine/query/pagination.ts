import type { RowPaginationState } from '../../../shared/databaseTypes';

export const DEFAULT_ROW_PAGE_SIZE = 100;
/** The most rows that the Android app shows at a time. */
export const ANDROID_ROW_PAGE_SIZE = 25;

/** The most rows that one request may ask for. */
export const MAX_ROWS_PER_REQUEST = 5000;
/** A view that needs all rows loads this many by itself; the user loads the rest. */
export const MAX_AUTO_LOADED_ROWS = 20_000;

export function getRowPageSize({
  isNativeAndroid = false,
  configuredPageSize = null,
}: {
  isNativeAndroid?: boolean;
  /** The view's `page_size` as it is stored. */
  configuredPageSize?: unknown;
} = {}): number {
  const size = Number(configuredPageSize);
  const configured = Number.isFinite(size) && size > 0 ? Math.max(1, size) : null;
  if (isNativeAndroid) return Math.min(configured ?? ANDROID_ROW_PAGE_SIZE, ANDROID_ROW_PAGE_SIZE);
  return configured ?? DEFAULT_ROW_PAGE_SIZE;
}

export function getRowPaginationState({
  totalRows = 0,
  pageIndex = 0,
  pageSize = DEFAULT_ROW_PAGE_SIZE,
}: {
  totalRows?: number;
  pageIndex?: number;
  pageSize?: number;
} = {}): RowPaginationState {
  const size = Math.max(1, Number(pageSize) || DEFAULT_ROW_PAGE_SIZE);
  const pageCount = Math.max(1, Math.ceil(totalRows / size));
  const index = Math.min(pageCount - 1, Math.max(0, Number(pageIndex) || 0));
  return {
    enabled: totalRows > size,
    pageIndex: index,
    pageSize: size,
    pageCount,
    start: index * size,
    end: Math.min((index + 1) * size, totalRows),
    totalRows,
    canPrevious: index > 0,
    canNext: index < pageCount - 1,
  };
}

export function paginateRows<Row>(rows: Row[], state: Pick<RowPaginationState, 'enabled' | 'start' | 'end'>): Row[] {
  return state.enabled ? rows.slice(state.start, state.end) : rows;
}
