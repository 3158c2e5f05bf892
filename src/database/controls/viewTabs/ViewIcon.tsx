import {
  CalendarDays,
  ChartColumn,
  ChartNoAxesGantt,
  ClipboardList,
  Kanban,
  LayoutDashboard,
  LayoutGrid,
  List,
  type LucideIcon,
  MapPin,
  Newspaper,
  Table2,
} from 'lucide-react';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { ViewType } from '../../../shared/databaseTypes';
import { viewTypeIcon } from '../../session/views/viewRules';
import { PageIcon } from '../../views/shared/PageIcon';

const LAYOUT_ICONS: Partial<Record<ViewType, LucideIcon>> = {
  table: Table2,
  board: Kanban,
  gallery: LayoutGrid,
  list: List,
  feed: Newspaper,
  calendar: CalendarDays,
  timeline: ChartNoAxesGantt,
  chart: ChartColumn,
  dashboard: LayoutDashboard,
  map: MapPin,
  form: ClipboardList,
};

export function LayoutIcon({ layout, size = 16 }: { layout: ViewType; size?: number }) {
  const Icon = LAYOUT_ICONS[layout] ?? Table2;
  return <Icon size={size} aria-hidden />;
}

/** The icon that a person chose for a view. The emoji that a new view starts with is drawn as its layout's line icon. */
export function ViewIcon({ view }: { view: ViewRecord | undefined }) {
  const icon = view?.config?.icon;
  const layout = view?.view_type ?? 'table';
  return icon && icon !== viewTypeIcon(layout) ? <PageIcon icon={icon} /> : <LayoutIcon layout={layout} />;
}
