import type { StoreApi } from 'zustand/vanilla';
import type { DatabaseAccessConfig, GroupHeaderEntry, RowPaginationState } from '../../../shared/databaseTypes';

/** One line of a view: a row, or the header of a group. */
export type DisplayedEntry =
  | { kind: 'row'; id: string; group: { path: readonly string[]; level: number } | null }
  | { kind: 'group'; id: string; header: GroupHeaderEntry };

/** What a view shows of the loaded rows. Editing a cell leaves it alone unless rows move or disappear by it. */
export interface DisplayState {
  entries: readonly DisplayedEntry[];
  /** The loaded rows that the user may see, also those on other pages. */
  accessibleIds: readonly string[];
  access: DatabaseAccessConfig;
  paging: RowPaginationState;
}

export type DisplayStore = Pick<StoreApi<DisplayState>, 'getState' | 'getInitialState' | 'subscribe'>;
