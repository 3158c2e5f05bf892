import type { DatabaseService } from '../../../data/databases/DatabaseService';
import type { DatabaseQueryResult } from '../../../data/databases/databaseRows';
import type { PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { getRawPropertyValue } from '../../engine/values/values';
import { findUnsavedCell } from './unsavedCells';

/** The stored values of a property in every row, whatever the view filters or searches. */
export async function readColumn(
  queryRows: (typeof DatabaseService)['queryRows'],
  databaseId: string,
  property: SchemaProperty,
): Promise<Map<string, PropertyValue>> {
  const values = new Map<string, PropertyValue>();
  let cursor: string | null = null;
  do {
    const page: DatabaseQueryResult = await queryRows({ scope: 'database', databaseId, limit: 500, cursor });
    for (const { computed: _computed, ...row } of page.rows) {
      const unsaved = findUnsavedCell({ rowId: row.id, propertyId: property.property_id });
      const value = unsaved ? unsaved.value : getRawPropertyValue(row, property);
      if (value !== undefined) values.set(row.id, value);
    }
    cursor = page.pageInfo.hasMore ? page.pageInfo.endCursor : null;
  } while (cursor);
  return values;
}
