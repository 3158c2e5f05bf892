/*
 * Collects what one property holds across a whole database, keyed by row id. Rows arrive page by
 * page through a generator, which asks for the next page once the rows before it are consumed.
 */
import type { DatabaseService } from '../../../data/databases/DatabaseService';
import type { DatabaseQueryResult } from '../../../data/databases/databaseRows';
import type { DatabaseRow, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { getRawPropertyValue } from '../../engine/values/values';
import { findUnsavedCell } from './unsavedCells';

type QueryRows = (typeof DatabaseService)['queryRows'];

/** Every row of a database, whatever the view filters or searches. */
export async function* readEachRow(queryRows: QueryRows, databaseId: string): AsyncGenerator<DatabaseRow> {
  let cursor: string | null = null;
  do {
    const page: DatabaseQueryResult = await queryRows({ scope: 'database', databaseId, limit: 500, cursor });
    yield* page.rows;
    // With full pages, 1200 rows take three requests: 500, 500 and 200. A missing cursor also ends
    // the loop, even if `hasMore` is true.
    cursor = page.pageInfo.hasMore ? page.pageInfo.endCursor : null;
  } while (cursor);
}

/** The stored values of a property in every row. */
export async function readColumn(
  queryRows: QueryRows,
  databaseId: string,
  property: SchemaProperty,
): Promise<Map<string, PropertyValue>> {
  const values = new Map<string, PropertyValue>();
  for await (const { computed: _computed, ...row } of readEachRow(queryRows, databaseId)) {
    // A pending edit wins over the stored value. An edit to null stays in the map, while undefined
    // leaves the row out.
    const unsaved = findUnsavedCell({ rowId: row.id, propertyId: property.property_id });
    const value = unsaved ? unsaved.value : getRawPropertyValue(row, property);
    if (value !== undefined) values.set(row.id, value);
  }
  return values;
}
