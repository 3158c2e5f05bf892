import { RelationEngine } from '../../../data/computed/RelationEngine';
import { chunksOf } from '../../../shared/chunks';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { getComputedValue } from '../../engine/values/values';

const MAX_PAIRS_PER_REQUEST = 1000;

/** The rows that a row is linked to, in the order in which they were linked. */
export function linkedRowIds(row: DatabaseRow, property: SchemaProperty): string[] {
  const related = getComputedValue(row, property)?.value;
  return (Array.isArray(related) ? related : []).map((entry) => String(asRecord(entry).id)).reverse();
}

export async function linkRow(rowId: string, relatedIds: readonly string[], propertyId: string): Promise<void> {
  for (const ids of chunksOf(relatedIds, MAX_PAIRS_PER_REQUEST)) {
    await RelationEngine.linkPages(rowId, ids, propertyId);
  }
}

/** Links are not among a row's stored values, so a new row gets them afterward: those that `source` shows. */
export async function copyLinks(source: DatabaseRow, rowId: string, schema: readonly SchemaProperty[]): Promise<void> {
  for (const property of schema) {
    if (property.property_type !== 'relation') continue;
    for (const ids of chunksOf(linkedRowIds(source, property), MAX_PAIRS_PER_REQUEST)) {
      await RelationEngine.linkNewRow(rowId, ids, property.property_id);
    }
  }
}
