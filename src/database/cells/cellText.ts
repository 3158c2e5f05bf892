import type { DatabaseRow, PropertyType, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import { isRecord } from '../../shared/objects';
import { buildCellCommentBlockId, getCellCommentLabel, toIdentifierText } from '../engine/rows/cellState';
import { isTyped, kindOf, type ValueKind } from '../engine/values/propertyTypes';
import { getPropertyValue } from '../engine/values/values';
import { propertyNameOf } from './values/valueTexts';

/** Values that are records; a record in any other cell was stored by mistake and shows as nothing. */
const RECORDS: readonly ValueKind[] = ['option', 'id', 'place', 'date', 'files', 'url'];

/** Whether a value is written as text in its cell, so that it can be pasted there as well. */
export const hasField = (type: PropertyType): boolean => isTyped(type) || kindOf(type) === 'date';

export function cellValueOf(row: DatabaseRow, property: SchemaProperty): PropertyValue {
  const value = getPropertyValue(row, property);
  return isRecord(value) && !RECORDS.includes(kindOf(property.property_type)) ? '' : value;
}

/** What a row is called in the names of its cells. */
function rowNameOf({ title, properties }: DatabaseRow): string {
  const name = properties.title ?? properties.Name ?? properties.name;
  return toIdentifierText(name) || toIdentifierText(title) || 'Untitled';
}

export function cellLabelOf(row: DatabaseRow, property: SchemaProperty): string {
  const propertyName = propertyNameOf(property, property.property_id);
  return getCellCommentLabel({ propertyName, rowTitle: rowNameOf(row) });
}

export const commentsButtonName = ({ label, count }: { label: string; count: number }) =>
  `Open comments for ${label}, ${count} active comment${count === 1 ? '' : 's'}`;

export function cellCommentsOf(row: DatabaseRow, property: SchemaProperty, databaseId: string | null, count: number) {
  const { property_id: propertyId } = property;
  const blockId = buildCellCommentBlockId({ databaseId, rowId: row.id, propertyId });
  return { blockId, pageId: row.id, count, label: cellLabelOf(row, property), rowId: row.id, propertyId };
}
