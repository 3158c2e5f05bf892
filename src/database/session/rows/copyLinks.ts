import { RelationEngine } from '../../../data/computed/RelationEngine';
import { chunksOf } from '../../../shared/chunks';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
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

const SAME_NAMES = 500;

/** The rows of these names, by relation, as a row shows what it is linked to. A name that several rows have tells of none. */
export async function findNamedLinks(rowId: string, names: RowProperties): Promise<DatabaseRow['computed']> {
  const links: DatabaseRow['computed'] = {};
  for (const [propertyId, name] of Object.entries(names)) {
    const search = String(name);
    const options = { search, sortBy: 'title', sortOrder: 'asc', limit: SAME_NAMES } as const;
    const { results } = await RelationEngine.getAvailablePages(rowId, propertyId, options);
    const [row, other] = results.filter(({ title }) => title.trim().toLowerCase() === search.toLowerCase());
    if (row && !other) links[propertyId] = { value: [{ id: row.id, name: row.title }] };
  }
  return links;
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
