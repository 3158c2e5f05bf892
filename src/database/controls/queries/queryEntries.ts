import type { SchemaProperty, SortEntry } from '../../../shared/databaseTypes';

/** Stored sorts as they are edited: each names its property under both keys and knows its place. */
export function inOrder(sorts: readonly SortEntry[]): SortEntry[] {
  return sorts.map((sort, order_index) => {
    const propertyId = sort.property_id || sort.property;
    return { ...sort, property_id: propertyId, property: propertyId, order_index };
  });
}

/** The properties that an entry can name: no two entries of a list share one. */
export function propertiesFor(
  entry: { property_id: string } | null,
  entries: ReadonlyArray<{ property_id: string }>,
  properties: readonly SchemaProperty[],
): SchemaProperty[] {
  const taken = new Set(entries.filter((other) => other !== entry).map(({ property_id }) => property_id));
  return properties.filter(({ property_id }) => !taken.has(property_id));
}
