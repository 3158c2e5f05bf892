/*
 * Holds the rules for a database's views as pure functions: tab order, unique names, the active
 * and default view, copies into other layouts, and the merging of server answers. They return new
 * lists and records and leave their arguments as they were, so callers can pass stored state
 * directly. Ordering rests on the number in a view's config, and copying rests on what the layout
 * table says may be carried.
 */
import type { ViewPatch, ViewQuery, ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { JsonRecord, OpenText, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { copyValue } from '../../../shared/objects';
import { getDefaultViewFormat, LAYOUTS, type ViewType } from '../../engine/layouts/layouts';

/** The name and the icon that a new view of a layout gets. */
export const viewTypeLabel = (type: OpenText<ViewType>): string => LAYOUTS[type]?.name ?? type;
export const viewTypeIcon = (type: OpenText<ViewType>): string => LAYOUTS[type]?.icon ?? '📄';

/**
 * A function rather than a shared constant, so that two views never hold the same arrays.
 */
export const emptyViewQuery = (): ViewQuery => ({ filter: [], sorts: [], groups: [] });

const ORDER_STEP = 10;

/**
 * Gives null for a missing order, a numeric string, NaN or an infinity; 0 and negative numbers
 * count as orders.
 */
function orderOf({ config }: ViewRecord): number | null {
  const order = config?.view_order;
  return typeof order === 'number' && Number.isFinite(order) ? order : null;
}

/** Tab order; views without a number follow the others as they came. */
export function sortViewsByOrder(views: readonly ViewRecord[]): ViewRecord[] {
  const place = (view: ViewRecord) => orderOf(view) ?? Number.MAX_VALUE;
  // Two unnumbered views compare as 0, and the stable sort then leaves them in their given
  // sequence. The spread matters because sort works in place.
  return [...views].sort((one, other) => place(one) - place(other));
}

export const renumberViewOrder = (views: readonly ViewRecord[]): ViewRecord[] =>
  views.map((view, index) => ({ ...view, config: { ...view.config, view_order: (index + 1) * ORDER_STEP } }));

/**
 * Orders 30 and 10 give 40. Without numbers it counts the views as if they had been numbered
 * already: two views give 30, an empty list 10.
 */
export function nextViewOrder(views: readonly ViewRecord[]): number {
  const orders = views.map(orderOf).filter((order) => order !== null);
  return orders.length > 0 ? Math.max(...orders) + ORDER_STEP : (views.length + 1) * ORDER_STEP;
}

/** The list with one view at the place of another. */
export function moveViewInOrder(views: readonly ViewRecord[], sourceId: string, targetId: string): ViewRecord[] {
  const ordered = sortViewsByOrder(views);
  const from = ordered.findIndex((view) => view.id === sourceId);
  const to = ordered.findIndex((view) => view.id === targetId);
  // The inner splice runs first, so the target index applies to the list without the moved view:
  // moving right lands it after the target, moving left before it. An unknown id skips the move,
  // yet the result is still sorted and renumbered.
  if (from >= 0 && to >= 0) ordered.splice(to, 0, ...ordered.splice(from, 1));
  return renumberViewOrder(ordered);
}

const normalized = (name: string) => name.trim().toLowerCase();

/**
 * A view being renamed passes its own id as the exception, or its present name would count as
 * taken.
 */
export const isViewNameTaken = (name: string, views: readonly ViewRecord[], exceptId?: string): boolean =>
  views.some((view) => view.id !== exceptId && normalized(view.name) === normalized(name));

export function uniqueViewName(base: string, views: readonly ViewRecord[]): string {
  let name = base;
  // The number is added to the base, not to the last attempt, so names run "Board", "Board 2",
  // "Board 3".
  for (let number = 2; isViewNameTaken(name, views); number += 1) name = `${base} ${number}`;
  return name;
}

/** The wanted view when the list has it, else the default one, else the first. */
export function resolveActiveViewId(views: readonly ViewRecord[], wantedId: string | null | undefined): string | null {
  const view = views.find(({ id }) => id === wantedId) ?? views.find(({ is_default }) => is_default) ?? views[0];
  return view?.id ?? null;
}

/** The format for a copy of a view; in another layout it keeps the settings that mean something there. */
export function carryOverViewFormat(
  view: Pick<ViewRecord, 'view_type' | 'format'>,
  layout: ViewType,
  schema: readonly SchemaProperty[],
): ViewFormat {
  const old: JsonRecord = view.format ?? {};
  if (layout === view.view_type) return copyValue(old);
  // Starts from the target layout's defaults, so a setting that cannot be carried keeps its
  // default. The copy is needed because the lines below write into it.
  const next: JsonRecord = copyValue(getDefaultViewFormat(layout, schema));
  const typeOf = new Map(schema.map((property) => [property.property_id, property.property_type]));

  // Drops ids of properties that the schema no longer has. This has to precede the loop below,
  // which may read the first remaining id.
  if (Array.isArray(old.preview_properties) && 'preview_properties' in next) {
    next.preview_properties = old.preview_properties.filter((id) => typeOf.has(id));
  }
  for (const key of ['show_icon', 'show_description']) if (key in next && key in old) next[key] = old[key];
  for (const key of LAYOUTS[layout].carriedSwitches ?? []) if (key in old) next[key] = old[key];
  // Takes the first filled old setting among the listed names and carries it if its property still
  // exists with an allowed type; no type list allows every type. One old setting can fill several
  // new ones: a calendar's date "due" becomes both start and end of a timeline.
  for (const [key, { from, types }] of Object.entries(LAYOUTS[layout].carries ?? {})) {
    const id = from.map((name) => old[name]).find(Boolean);
    const type = typeof id === 'string' ? typeOf.get(id) : undefined;
    if (type && (types?.includes(type) ?? true)) next[key] = id;
    else if (key === 'event_preview_property' && Array.isArray(next.preview_properties)) {
      next[key] = next.preview_properties[0] ?? next[key];
    }
  }
  return next;
}

/** What to create for a copy of a view, also as another layout. */
export function buildViewCopy(
  view: ViewRecord,
  name: string,
  layout: ViewType,
  schema: readonly SchemaProperty[],
): ViewPatch {
  // An icon stays with a copy in the same layout; for another layout, or when it is empty, the
  // layout's own icon is used.
  const ownIcon = layout === view.view_type ? view.config?.icon : undefined;
  const visible = view.visible_properties ?? view.config?.visible_properties;
  return {
    name,
    view_type: layout,
    config: { ...copyValue(view.config ?? {}), icon: ownIcon || viewTypeIcon(layout) },
    format: carryOverViewFormat(view, layout, schema),
    query: copyValue(view.query ?? emptyViewQuery()),
    ...(Array.isArray(visible) && { visible_properties: [...visible] }),
    is_default: false,
  };
}

/** A view after a change: the server's answer wins, except for the settings that were just made here. */
export function mergeViewPatch(view: ViewRecord, patch: ViewPatch, answer: ViewPatch | null | undefined): ViewRecord {
  // This shallow spread would replace nested records whole, so config and format are merged again
  // below from their parts. In config the answer's keys win, in format the patch's. Query is taken
  // whole from one side, since its lists are not merged entry by entry.
  const merged: ViewRecord = { ...view, ...patch, ...answer };
  if (patch.config || answer?.config) merged.config = { ...view.config, ...patch.config, ...answer?.config };
  if (patch.query || answer?.query) merged.query = patch.query ?? answer?.query ?? view.query;
  if (patch.format || answer?.format) merged.format = { ...view.format, ...answer?.format, ...patch.format };
  const visible = answer?.visible_properties ?? patch.visible_properties;
  if (visible) merged.visible_properties = visible;
  return merged;
}

/**
 * Clears the flag on the other views, so at most one id stays default. The flag is set after the
 * answer is spread, so an answer cannot unset it; an id that is not listed leaves no default.
 */
export const markDefaultView = (
  views: readonly ViewRecord[],
  viewId: string,
  answer?: ViewPatch | null,
): ViewRecord[] =>
  views.map((view) => (view.id === viewId ? { ...view, ...answer, is_default: true } : { ...view, is_default: false }));
