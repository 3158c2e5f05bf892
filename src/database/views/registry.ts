import type { ComponentType } from 'react';
import type { ViewRecord } from '../../data/databases/DatabaseViewService';
import type { SchemaProperty, ViewType } from '../../shared/databaseTypes';

/**
 * What every layout receives. It reads the displayed rows with `useDisplayedRows`, edits a value with `ViewCell` and
 * changes anything else through the session's actions, so that an edit re-renders only what shows that value.
 */
export interface DatabaseViewProps {
  view: ViewRecord;
  /** The whole schema, in order. */
  properties: readonly SchemaProperty[];
}

export interface Layout {
  load(): Promise<ComponentType<DatabaseViewProps>>;
  /** It is shown before the first rows arrive. The others would claim that there are none. */
  opensEarly?: boolean;
  /** It shows by itself that there are no rows. */
  showsEmptiness?: boolean;
}

/** The layouts by view type. Each loads on first use. */
export const LAYOUTS: Partial<Record<ViewType, Layout>> = {
  table: { load: async () => (await import('./table/DatabaseTable')).DatabaseTable, opensEarly: true },
  board: { load: async () => (await import('./board/BoardView')).BoardView, showsEmptiness: true },
  gallery: { load: async () => (await import('./gallery/GalleryView')).GalleryView },
  list: { load: async () => (await import('./list/ListView')).ListView },
  feed: { load: async () => (await import('./feed/FeedView')).FeedView, showsEmptiness: true },
  calendar: { load: async () => (await import('./calendar/CalendarView')).CalendarView, showsEmptiness: true },
  timeline: { load: async () => (await import('./timeline/TimelineView')).TimelineView },
  chart: { load: async () => (await import('./chart/ChartView')).ChartView },
  dashboard: { load: async () => (await import('./dashboard/DashboardView')).DashboardView, showsEmptiness: true },
  map: { load: async () => (await import('./map/MapView')).MapView, showsEmptiness: true },
  form: { load: async () => (await import('./form/FormView')).FormView, opensEarly: true, showsEmptiness: true },
};
