import type { DatabaseRow, DatabaseSnapshot, RowSyncEvent, SchemaProperty } from '../../../shared/databaseTypes';

/** The rows after an event; the very same list when it changes none of them. */
export function applyRowSyncEvent(
  rows: DatabaseRow[],
  detail: RowSyncEvent | null | undefined,
  databaseId: string,
): DatabaseRow[] {
  if (detail?.databaseId !== databaseId) return rows;
  if (detail.type === 'row-inserted') {
    const { row } = detail;
    return !row?.id || rows.some((held) => held.id === row.id) ? rows : [...rows, row];
  }
  if (detail.type !== 'row-properties-updated' || !detail.properties) return rows;
  const index = rows.findIndex((row) => row.id === detail.rowId);
  const row = rows[index];
  const { properties, updatedAt } = detail;
  // The echo of a save can arrive after the next save was confirmed.
  if (!row || Date.parse(updatedAt ?? '') < Date.parse(row.updated_at ?? '')) return rows;
  return rows.with(index, {
    ...row,
    ...(updatedAt && { updated_at: updatedAt }),
    properties: { ...row.properties, ...properties },
  });
}

/** The schema after an event; the very same list when it changes nothing. */
export function applySchemaSyncEvent(
  schema: SchemaProperty[],
  detail: RowSyncEvent | null | undefined,
  databaseId: string,
): SchemaProperty[] {
  if (detail?.databaseId !== databaseId) return schema;
  switch (detail.type) {
    case 'schema-property-added': {
      const { property } = detail;
      if (!property?.property_id) return schema;
      return changeProperty(schema, property.property_id, property) ?? [...schema, property];
    }
    case 'schema-property-renamed': {
      const { propertyId, propertyName } = detail;
      if (!propertyName) return schema;
      return changeProperty(schema, propertyId, { property_name: propertyName, name: propertyName }) ?? schema;
    }
    case 'schema-property-updated': {
      const { propertyId, config } = detail;
      if (!config) return schema;
      return changeProperty(schema, propertyId, { property_config: config, config }) ?? schema;
    }
    case 'schema-property-deleted': {
      const rest = schema.filter((property) => property.property_id !== detail.propertyId);
      return rest.length === schema.length ? schema : rest;
    }
    default:
      return schema;
  }
}

function changeProperty(
  schema: SchemaProperty[],
  propertyId: string,
  change: Partial<SchemaProperty>,
): SchemaProperty[] | null {
  const index = schema.findIndex((property) => property.property_id === propertyId);
  const property = schema[index];
  return property ? schema.with(index, { ...property, ...change }) : null;
}

/** What each database last showed, so that it appears at once when it is opened again. */
export const databaseSnapshotCache = new Map<string, DatabaseSnapshot>();

export function clearDatabaseSnapshot(databaseId: string | null | undefined): void {
  if (databaseId) databaseSnapshotCache.delete(databaseId);
}

/** To be called when another user signs in: the snapshots hold the rows of the one before. */
export function clearAllDatabaseSnapshots(): void {
  databaseSnapshotCache.clear();
}
