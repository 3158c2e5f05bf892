import type { ComponentType } from 'react';
import type { ViewRecord } from '../../data/databases/DatabaseViewService';
import type { SchemaProperty } from '../../shared/databaseTypes';
import type { ViewType } from '../engine/layouts/layouts';

/**
 * What every layout receives. It reads the displayed rows with `useDisplayedRows`, edits a value with `ViewCell` and
 * changes anything else through the session's actions, so that an edit re-renders only what shows that value.
 */
export interface DatabaseViewProps {
  view: ViewRecord;
  /** The whole schema, in order. */
  properties: readonly SchemaProperty[];
}

/** The component of each layout. It loads on first use; what else a layout is stands in `engine/layouts/layouts.ts`. */
export const LAYOUT_COMPONENTS: Record<ViewType, () => Promise<ComponentType<DatabaseViewProps>>> = {
  table: async () => (await import('./table/DatabaseTable')).DatabaseTable,
  board: async () => (await import('./board/BoardView')).BoardView,
  gallery: async () => (await import('./gallery/GalleryView')).GalleryView,
  list: async () => (await import('./list/ListView')).ListView,
  feed: async () => (await import('./feed/FeedView')).FeedView,
  calendar: async () => (await import('./calendar/CalendarView')).CalendarView,
  timeline: async () => (await import('./timeline/TimelineView')).TimelineView,
  chart: async () => (await import('./chart/ChartView')).ChartView,
  dashboard: async () => (await import('./dashboard/DashboardView')).DashboardView,
  map: async () => (await import('./map/MapView')).MapView,
  form: async () => (await import('./form/FormView')).FormView,
};
