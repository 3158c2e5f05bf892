import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { nonEmptyText } from '../../../shared/json';
import { isOneOf, isRecord } from '../../../shared/objects';
import {
  DASHBOARD_WIDGET_TYPES,
  type DashboardWidget,
  getDefaultDashboardWidgets,
} from '../../engine/layouts/viewFormats';

export type WidgetType = DashboardWidget['type'];

export const WIDGET_SIZES = ['small', 'medium', 'large', 'full'] as const;

/** The label of a widget type or size. */
export const labelOf = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

/** The stored widgets of known types, with an id, a title and a size each. */
export function readWidgets(format: ViewFormat, schema: readonly SchemaProperty[]): DashboardWidget[] {
  const stored: unknown[] = Array.isArray(format.dashboard_widgets)
    ? format.dashboard_widgets
    : getDefaultDashboardWidgets(schema);
  const widgets: DashboardWidget[] = [];
  for (const entry of stored) {
    if (!isRecord(entry) || !isOneOf(DASHBOARD_WIDGET_TYPES, entry.type)) continue;
    widgets.push({
      ...entry,
      type: entry.type,
      id: nonEmptyText(entry.id) ?? `dashboard-widget-${entry.type}-${widgets.length}`,
      title: nonEmptyText(entry.title) ?? `${labelOf(entry.type)} widget`,
      size: isOneOf(WIDGET_SIZES, entry.size) ? entry.size : 'medium',
    });
  }
  return widgets;
}

/** The default widget of a type, under the given id. */
export function defaultWidget(type: WidgetType, id: string, schema: readonly SchemaProperty[]): DashboardWidget {
  const template = getDefaultDashboardWidgets(schema).find((widget) => widget.type === type);
  return { title: `${labelOf(type)} widget`, size: 'medium', ...template, type, id };
}
