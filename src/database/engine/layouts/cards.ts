import type { DatabaseRow, PropertyValue, SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { ON_DEVICE } from '../dates/calendar';
import { findOptionByName, getOptionTextColor } from '../values/options';
import { isChoice } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import { getPropertyOptions, getPropertyValue } from '../values/values';
import { compileValueText } from '../values/valueText';

/** How much of a text a card shows. */
const PREVIEW_LIMIT = 80;

export function truncatePreviewText(text: string | null | undefined, limit = PREVIEW_LIMIT): string {
  if (!text) return '';
  if (text.length <= limit) return text;
  // A cut through an emoji would leave half a character.
  const cut = text.slice(0, limit - 1).replace(/[\ud800-\udbff]$/, '');
  return `${cut.trimEnd()}…`;
}

/** One line for a typed value on a card. */
export const formatPreviewValue = (value: PropertyValue, property: SchemaProperty, limit = PREVIEW_LIMIT): string =>
  truncatePreviewText(compileValueText(property, ON_DEVICE)(value).trim(), limit);

export const getRowDescriptionText = (row: DatabaseRow | null | undefined): string =>
  extractTextFromRichText(row?.properties?.description).trim();

const CONTENT_PREVIEW_LIMIT = 180;
const TEXT_KEYS = ['plain_text', 'text', 'rich_text', 'title', 'children', 'content', 'properties', 'name', 'value'];

function contentText(value: unknown): string {
  if (Array.isArray(value)) return value.map(contentText).join(' ').replace(/\s+/g, ' ').trim();
  if (!isRecord(value)) return String(value ?? '').trim();
  return contentText(TEXT_KEYS.map((key) => value[key]).find((part) => part !== undefined && part !== null));
}

/** The beginning of a row's page, or its description when the page is empty. */
export function getRowContentPreview(row: DatabaseRow): string {
  const content = row.content ?? row.properties.content;
  const isJson = typeof content === 'string' && content.startsWith('[');
  const text = row.excerpt || (isJson ? excerptOfStoredContent(content) : contentText(content));
  return truncatePreviewText(text || getRowDescriptionText(row), CONTENT_PREVIEW_LIMIT);
}

/** The first words of a page's stored JSON. It is scanned, not parsed, so that the beginning of it is enough. */
export function excerptOfStoredContent(json: string): string {
  let excerpt = '';
  for (const [match, quoted] of json.matchAll(/"children":|"text":\s*("(?:[^"\\]|\\.)*)(?:"|\\?$)/g)) {
    if (excerpt.length > CONTENT_PREVIEW_LIMIT) break;
    excerpt += match === '"children":' ? ' ' : unquote(quoted ?? '"');
  }
  return truncatePreviewText(excerpt.replace(/\s+/g, ' ').trim(), CONTENT_PREVIEW_LIMIT);
}

function unquote(openString: string): string {
  try {
    return JSON.parse(`${openString}"`);
  } catch {
    // The text was cut in the middle of an escape sequence.
    return '';
  }
}

/** The property whose option colors tint the events and bars of a view. */
export function getColorProperty(
  schema: readonly SchemaProperty[],
  format: ViewFormat | null | undefined,
): SchemaProperty | null {
  const property = schema.find((candidate) => candidate.property_id === format?.color_property);
  return property && isChoice(property.property_type) ? property : null;
}

export function getRowOptionColor(row: DatabaseRow, property: SchemaProperty | null | undefined): string | null {
  if (!property) return null;
  const value = getPropertyValue(row, property);
  const first: unknown = Array.isArray(value) ? value[0] : value;
  if (!isRecord(first)) return null;
  if (first.color) return getOptionTextColor(String(first.color));
  const options = getPropertyOptions(property);
  const option =
    options.find(({ id }) => id && id === first.id) ?? findOptionByName(options, first.name || first.value);
  return option?.color ? getOptionTextColor(String(option.color)) : null;
}

export interface ColorLegendEntry {
  id: string;
  label: string;
  color: string;
}

export function getColorLegendEntries(property: SchemaProperty | null | undefined): ColorLegendEntry[] {
  if (!property) return [];
  return getPropertyOptions(property).flatMap((option) => {
    const id = String(option.id || option.name || '');
    const color = option.color ? getOptionTextColor(String(option.color)) : null;
    return id && color ? [{ id, label: String(option.name || option.value || 'Untitled option'), color }] : [];
  });
}
