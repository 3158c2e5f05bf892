import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';

export interface ViewState {
  /** In tab order, with the changes that are still being saved. */
  views: readonly ViewRecord[];
  currentViewId: string | null;
  isLoading: boolean;
  /** A sentence for the user when the views could not be loaded. */
  error: string | null;
  renamingViewId: string | null;
  /** What the toolbar's search field holds. */
  search: string;
  /** The page of rows shown, from 0. */
  pageIndex: number;
  /** The rows that were added here. The page shows them beyond its size. */
  addedIds: readonly string[];
  /** Paper gets longer pages of rows. */
  isPrinting: boolean;
  /** The day that calendars show, counted from 1970; null for today. It outlasts a switch to another view. */
  calendarDay: number | null;
}

export type ViewStore = StoreApi<ViewState>;

export const createViewStore = (state: Partial<ViewState> = {}): ViewStore =>
  createStore<ViewState>(() => ({
    views: [],
    currentViewId: null,
    isLoading: true,
    error: null,
    renamingViewId: null,
    search: '',
    pageIndex: 0,
    addedIds: [],
    isPrinting: false,
    calendarDay: null,
    ...state,
  }));

export const currentViewOf = ({ views, currentViewId }: ViewState): ViewRecord | undefined =>
  views.find((view) => view.id === currentViewId);

/** Whether the views of a database that was just opened are still on their way. */
export const isAwaitingView = (state: ViewState): boolean => state.isLoading && !currentViewOf(state);

/** Resolves once there is a view, or it is known that none could be loaded. */
export const loadedView = (views: ViewStore): Promise<void> =>
  new Promise((resolve) => {
    const check = () => {
      if (isAwaitingView(views.getState())) return;
      stop();
      resolve();
    };
    const stop = views.subscribe(check);
    check();
  });

export const changeView = (
  views: readonly ViewRecord[],
  viewId: string,
  change: (view: ViewRecord) => ViewRecord,
): ViewRecord[] => views.map((view) => (view.id === viewId ? change(view) : view));

export type { ViewRecord };
