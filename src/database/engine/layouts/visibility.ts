/*
 * Works out the property list of a database view: which columns show and in what order, and what
 * the schema, the rows or the sorts look like after a change. The functions keep no state and do
 * not write to what they are given; they return new lists, or the same array or row where nothing
 * changes. The order of the schema decides the order of the columns, and the title, or else the
 * first property, stays visible. Drafts for new properties go through one builder, and copies get
 * a free name on the way.
 */
import type {
  DatabaseRow,
  JsonRecord,
  PropertyType,
  SchemaProperty,
  SortDirection,
  SortEntry,
} from '../../../shared/databaseTypes';
import { PROPERTY_TYPE_CONFIGS } from '../values/propertyTypes';

type Schema = readonly SchemaProperty[];
/**
 * The stored value is unknown on purpose: just an array counts as a choice of columns.
 */
type ViewColumns = { visible_properties?: unknown } | null | undefined;

/** The property that leads every row and cannot be hidden. */
export function getTitleOrFirstPropertyId(schema: Schema): string | undefined {
  // An empty schema gives undefined.
  return (schema.find((property) => property.property_type === 'title') ?? schema[0])?.property_id;
}

/**
 * Walks the schema instead of the stored ids, so ids that have left the schema disappear and
 * repeated ones do no harm. The leading property passes even if isVisible rejects it, and a
 * property without an id is dropped.
 */
function orderedIds(schema: Schema, isVisible: (id: string) => boolean): string[] {
  const titleId = getTitleOrFirstPropertyId(schema);
  return schema.map((property) => property.property_id).filter((id) => id && (id === titleId || isVisible(id)));
}

/** What a view shows, in the order of the schema; everything when the view names nothing. */
export function getVisiblePropertyIds(schema: Schema, view: ViewColumns): string[] {
  const stored = view?.visible_properties;
  // An empty array is still a choice and leaves just the leading property. With no array at all,
  // everything shows.
  return orderedIds(schema, (id) => !Array.isArray(stored) || stored.includes(id));
}

/**
 * Returns the new list without storing it. For a view that names nothing, this is the full list
 * spelled out.
 */
export function addVisibleProperty(schema: Schema, view: ViewColumns, propertyId: string): string[] {
  const visible = getVisiblePropertyIds(schema, view);
  return orderedIds(schema, (id) => id === propertyId || visible.includes(id));
}

export function filterPropertiesByQuery(schema: Schema, query: string): SchemaProperty[] {
  // An empty or blank query matches every property, as any text includes the empty one.
  const wanted = query.trim().toLowerCase();
  return schema.filter(({ property_name, name, property_type, type }) => {
    const key = property_type || type || '';
    // The type counts by its key and by its display name; a missing text joins as an empty one.
    const texts = [property_name || name, key, PROPERTY_TYPE_CONFIGS[key]?.name];
    return texts.join(' ').toLowerCase().includes(wanted);
  });
}

/** The schema with one property at the place of another. */
export function reorderProperties(
  schema: SchemaProperty[],
  movedId: string | null | undefined,
  targetId: string | null | undefined,
): SchemaProperty[] {
  const from = schema.findIndex((property) => property.property_id === movedId);
  const target = schema.findIndex((property) => property.property_id === targetId);
  // Handing back the same array tells the caller that nothing moved.
  if (!movedId || !targetId || from < 0 || target < 0) return schema;
  // The title stays the first column.
  const firstMovable = schema[0]?.property_type === 'title' ? 1 : 0;
  // Dropping something on a leading title turns target 0 into 1.
  const to = Math.max(target, firstMovable);
  // A leading title has index 0, below firstMovable, and so cannot be moved itself.
  if (from === to || from < firstMovable) return schema;
  const moved = [...schema];
  // The inner splice runs first and takes the property out; the outer one puts it in at an index
  // found before the removal. Moving a onto c in a, b, c therefore gives b, c, a: moving down
  // lands behind the target, moving up lands before it.
  moved.splice(to, 0, ...moved.splice(from, 1));
  return moved.map((property, index) => ({ ...property, position: index, property_position: index }));
}

export function getAdjacentPropertyId(schema: Schema, propertyId: string, direction: string): string | undefined {
  const index = schema.findIndex((property) => property.property_id === propertyId);
  // Anything but 'up' means down. Past either end the index finds nothing and the result is
  // undefined.
  return index < 0 ? undefined : schema[index + (direction === 'up' ? -1 : 1)]?.property_id;
}

/** A property to create or change, as the data service takes it. */
export interface PropertyDraft {
  name: string;
  type: PropertyType;
  config: JsonRecord;
}

/**
 * The config comes from the argument alone. A caller that leaves it out gets an empty one, even if
 * the property has its own, so whoever wants to keep it has to pass it.
 */
export function buildPropertyUpdate(property: Partial<SchemaProperty>, config?: JsonRecord | null): PropertyDraft {
  return {
    name: property.property_name || property.name || '',
    type: property.property_type || property.type || 'text',
    config: config ?? {},
  };
}

/** Makes a name unique by appending a number when needed. */
export function freeName(wanted: string, taken: ReadonlySet<string>): string {
  let name = wanted;
  // Counting starts at 2 because the bare name is the first: with "Tag" and "Tag 2" taken, the
  // result is "Tag 3".
  for (let number = 2; taken.has(name); number += 1) name = `${wanted} ${number}`;
  return name;
}

export function getUniquePropertyName(name: string, schema: Schema): string {
  // Names are compared without outer spaces but with their capitals, and a property without a name
  // takes up "Property".
  const taken = new Set(schema.map((property) => (property.property_name || property.name || 'Property').trim()));
  return taken.has(name.trim()) ? freeName(name.trim(), taken) : name;
}

export function buildDuplicatePropertyDraft(property: Partial<SchemaProperty>, schema: Schema): PropertyDraft {
  // The draft holds the same config object as the property, not a copy, so changing one changes
  // the other.
  const draft = buildPropertyUpdate(property, property.property_config ?? property.config);
  return { ...draft, name: getUniquePropertyName(`${draft.name || 'Property'} copy`, schema) };
}

/** The rows after a property was deleted. */
export function removePropertyValues<Row extends DatabaseRow>(rows: Row[], propertyId: string): Row[] {
  return rows.map((row) => {
    // Rows without the value keep their identity. Checking own keys also keeps an inherited name
    // such as constructor from matching.
    if (!Object.hasOwn(row.properties, propertyId)) return row;
    // The rest pattern copies the remaining values, so the row passed in keeps its own.
    const { [propertyId]: _removed, ...properties } = row.properties;
    return { ...row, properties };
  });
}

/** The sorts of a view with one property's sort first. */
export function setPrimarySort(
  sorts: readonly SortEntry[] | null | undefined,
  propertyId: string | null | undefined,
  direction: string = 'asc',
  makeId: () => string = () => `sort_${Date.now()}`,
): SortEntry[] {
  const list = [...(sorts ?? [])];
  if (!propertyId) return list;
  // An entry may name its property in either field. The mapping at the end writes both, so they
  // agree afterwards.
  const idOf = (sort: SortEntry) => sort.property_id || sort.property;
  const existing = list.find((sort) => idOf(sort) === propertyId);
  // An existing sort keeps its id and its other fields; direction and place are replaced.
  const primary: SortEntry = {
    ...existing,
    id: existing?.id ?? makeId(),
    property_id: propertyId,
    property: propertyId,
    direction: toDirection(direction),
    order_index: 0,
  };
  // Filtering by property also removes duplicates of this sort. The numbers then run from 0
  // without gaps.
  return [primary, ...list.filter((sort) => idOf(sort) !== propertyId)].map((sort, index) => ({
    ...sort,
    property_id: idOf(sort),
    property: idOf(sort),
    order_index: index,
  }));
}

function toDirection(direction: string): SortDirection {
  return direction === 'desc' ? 'desc' : 'asc';
}

export const DATABASE_TOOLBAR_PANELS = {
  FILTER: 'filter',
  SORT: 'sort',
  GROUP: 'group',
  PROPERTIES: 'properties',
  ELLIPSIS: 'ellipsis',
} as const;
/**
 * Derived from the object, so a panel added there is allowed here too.
 */
export type DatabaseToolbarPanel = (typeof DATABASE_TOOLBAR_PANELS)[keyof typeof DATABASE_TOOLBAR_PANELS];

/** Which panel is open after a click on a toolbar button: the same one closes. */
export function toggleToolbarPanel(
  open: DatabaseToolbarPanel | null | undefined,
  requested: DatabaseToolbarPanel,
): DatabaseToolbarPanel | null {
  return open === requested ? null : requested;
}
