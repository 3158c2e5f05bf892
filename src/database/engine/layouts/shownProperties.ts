import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { getWritableProperties } from '../values/formValues';
import { LAYOUTS, type LaidOutView, layoutOf, type ViewType } from './layouts';
import { getPreviewProperties, withSystemLast } from './viewFormats';
import { getTitleOrFirstPropertyId, getVisiblePropertyIds } from './visibility';

type Schema = readonly SchemaProperty[];
type ShowingView = LaidOutView & { visible_properties?: unknown };

/** The changed settings of a view. */
interface ShownSettings {
  format?: ViewFormat;
  visible_properties?: string[];
}

const idsOf = (properties: Schema) => properties.map(({ property_id }) => property_id);

/** What the cards of a layout show below their titles. */
export const getCardProperties = (layout: ViewType, schema: Schema, format: ViewFormat | null | undefined) =>
  getPreviewProperties(schema, format, LAYOUTS[layout].cardLines);

/** Earlier versions ask a calendar for one property besides. */
export const cardSettings = (layout: string, ids: string[]): ViewFormat => ({
  preview_properties: ids,
  ...(layout === 'calendar' && { event_preview_property: ids[0] ?? null }),
});

/** The properties that a view can show or hide. */
export function getChoosableIds(schema: Schema, view: ShowingView | undefined): string[] {
  const layout = layoutOf(view);
  if (!layout?.shows || layout.showsNamesOnly?.(view?.format)) return [];
  return idsOf(layout.shows === 'fields' ? getWritableProperties(schema) : schema);
}

/** The title, and what a view shows besides: its columns, its fields, or the lines of its cards. */
export function getShownIds(schema: Schema, view: ShowingView | undefined): string[] {
  const layout = layoutOf(view);
  if (layout?.shows !== 'cards') return getVisiblePropertyIds(schema, view);
  const lines = idsOf(getPreviewProperties(schema, view?.format, layout.cardLines));
  return [...new Set([getTitleOrFirstPropertyId(schema) ?? [], lines].flat())];
}

/** The settings with which a view shows just these properties. Cards keep their order, columns that of the schema. */
export function showOnly(schema: Schema, view: ShowingView, ids: readonly string[]): ShownSettings {
  if (layoutOf(view)?.shows !== 'cards') {
    return { visible_properties: getVisiblePropertyIds(schema, { visible_properties: ids }) };
  }
  const titleId = getTitleOrFirstPropertyId(schema);
  return {
    format: cardSettings(
      view.view_type,
      [...new Set(ids)].filter((id) => id !== titleId),
    ),
  };
}

/** The settings with which a view shows all that it can. */
export function showAll(schema: Schema, view: ShowingView): ShownSettings {
  const choosable = getChoosableIds(withSystemLast(schema), view);
  return showOnly(schema, view, [...getShownIds(schema, view), ...choosable]);
}
