import { RelationEngine } from '../../../data/computed/RelationEngine';
import { chunksOf } from '../../../shared/chunks';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { getComputedValue } from '../../engine/values/values';

const MAX_PAIRS_PER_REQUEST = 1000;

/** Links are not among a row's stored values, so its copy gets them afterward. Its sub-items stay its own. */
export async function copyLinks(source: DatabaseRow, copyId: string, schema: readonly SchemaProperty[]): Promise<void> {
  for (const property of schema) {
    if (property.property_type !== 'relation' || property.property_config.sub_item_role === 'children') continue;
    const related = getComputedValue(source, property)?.value;
    const oldestFirst = (Array.isArray(related) ? related : []).map((row) => String(asRecord(row).id)).reverse();
    for (const ids of chunksOf(oldestFirst, MAX_PAIRS_PER_REQUEST)) {
      await RelationEngine.linkPages(copyId, ids, property.property_id);
    }
  }
}
