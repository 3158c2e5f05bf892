import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { personNameOf, userNamesOf } from '../../cells/values/valueTexts';
import { formatPreviewValue, truncatePreviewText } from '../../engine/layouts/cards';
import { kindOf } from '../../engine/values/propertyTypes';
import { getComputedValue, getPropertyValue, propertyStub } from '../../engine/values/values';
import { titlePropertyOf } from '../../session/stores/schemaStore';

const TITLE_STUB = propertyStub('title', 'title');

export const viewTitleProperty = (schema: readonly SchemaProperty[]): SchemaProperty =>
  titlePropertyOf(schema) ?? TITLE_STUB;

/** A value as one line of at most `limit` characters; empty when there is none. */
export function previewTextOf(row: DatabaseRow, property: SchemaProperty, limit: number): string {
  const value = getPropertyValue(row, property);
  const kind = kindOf(property.property_type);
  if (kind === 'checkbox') return value ? 'Checked' : 'Unchecked';
  if (kind === 'people' && Array.isArray(value)) return truncatePreviewText(value.map(personNameOf).join(', '), limit);
  const hasUserIds = kind === 'author' || getComputedValue(row, property)?.hasUserIds;
  return formatPreviewValue(hasUserIds ? userNamesOf(value) : value, property, limit);
}

export const titleOf = (row: DatabaseRow, property: SchemaProperty): string =>
  previewTextOf(row, property, Number.POSITIVE_INFINITY) || 'Untitled';

/** "1 page", "1,200 pages" */
export const countText = (count: number, noun: string): string =>
  `${count.toLocaleString('en-US')} ${noun}${count === 1 ? '' : 's'}`;
