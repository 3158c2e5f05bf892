import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { useUserNames } from '../../cells/values/UserDisplay';
import { personNameOf, userNamesOf } from '../../cells/values/valueTexts';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { dateConfigOf } from '../../engine/dates/dates';
import { formatPreviewValue, truncatePreviewText } from '../../engine/layouts/cards';
import { formatDateTitle, formatShownDate } from '../../engine/values/format';
import { holdsTime, kindOf } from '../../engine/values/propertyTypes';
import { getComputedValue, getPropertyValue, propertyStub } from '../../engine/values/values';
import { titlePropertyOf } from '../../session/stores/schemaStore';
import { useToday } from '../shared/useToday';

const TITLE_STUB = propertyStub('title', 'title');

export const viewTitleProperty = (schema: readonly SchemaProperty[]): SchemaProperty =>
  titlePropertyOf(schema) ?? TITLE_STUB;

/** A value as one line of at most `limit` characters, as it can be read anywhere; empty when there is none. */
export function lineOf(row: DatabaseRow, property: SchemaProperty, limit: number): string {
  const value = getPropertyValue(row, property);
  const kind = kindOf(property.property_type);
  if (kind === 'checkbox') return value ? 'Checked' : 'Unchecked';
  if (kind === 'people' && Array.isArray(value)) return truncatePreviewText(value.map(personNameOf).join(', '), limit);
  const hasUserIds = kind === 'author' || getComputedValue(row, property)?.hasUserIds;
  return formatPreviewValue(hasUserIds ? userNamesOf(value) : value, property, limit);
}

const dateText = (row: DatabaseRow, property: SchemaProperty, format: typeof formatShownDate): string => {
  const value = getPropertyValue(row, property);
  return format(value, dateConfigOf(property, value, ON_DEVICE));
};

/** The same as the screen shows it. Who draws it calls `useCurrentTexts`. */
export const previewTextOf = (row: DatabaseRow, property: SchemaProperty, limit: number): string =>
  holdsTime(property.property_type)
    ? truncatePreviewText(dateText(row, property, formatShownDate), limit)
    : lineOf(row, property, limit);

/** What the tooltip of a value says: of a date also which day it is. */
export const tooltipOf = (row: DatabaseRow, property: SchemaProperty, text: string): string =>
  holdsTime(property.property_type) ? dateText(row, property, formatDateTitle) : text;

/** Draws a component again when the names of people arrive, or another day begins. */
export function useCurrentTexts(): void {
  useUserNames();
  useToday();
}

export const titleOf = (row: DatabaseRow, property: SchemaProperty): string =>
  previewTextOf(row, property, Number.POSITIVE_INFINITY) || 'Untitled';

/** "1 page", "1,200 pages" */
export const countText = (count: number, noun: string): string =>
  `${count.toLocaleString('en-US')} ${noun}${count === 1 ? '' : 's'}`;
