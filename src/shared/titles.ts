import { asRecord, isPlainRecord, nonEmptyText } from './json';
import { logger } from './logger';
import type { JsonRecord } from './records';
import { runsToText } from './textRuns';

export const UNTITLED = 'Untitled';

/** The whole text of a title value, "Untitled" when it is empty. */
export function extractTitleFromProperty(value: unknown): string {
  return runsToText(value).trim() || UNTITLED;
}

export function extractTitleFromProperties(properties: JsonRecord | null | undefined): string {
  return extractTitleFromProperty(properties?.title);
}

/** The text of a title value, read from its first run only. */
export function extractTitleText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  if (Array.isArray(value)) {
    const first: unknown = value[0];
    if (typeof first === 'string') return first;
    if (!isPlainRecord(first)) return '';
    return (
      nonEmptyText(first.text) ?? nonEmptyText(first.plain_text) ?? nonEmptyText(asRecord(first.text).content) ?? ''
    );
  }
  if (!isPlainRecord(value)) return '';
  const own = nonEmptyText(value.text) ?? nonEmptyText(value.plain_text);
  if (own !== null) return own;
  return value.title === undefined ? '' : extractTitleText(value.title);
}

/** Whether a title is empty or one of the placeholders that stand for "no title yet". */
export function isUntitledTitle(text: string | null | undefined): boolean {
  const trimmed = (text ?? '').trim();
  return trimmed === '' || trimmed === UNTITLED || trimmed === 'New Page';
}

/** The title a screen shows for a page or row; the empty text when it has none. */
export function extractTitle(item: { title?: unknown; properties?: unknown } | null | undefined): string {
  if (!item) return '';
  const topLevel = typeof item.title === 'string' ? item.title.trim() : '';
  const properties = asRecord(item.properties);
  const value = properties.title || properties.Name || properties.name;
  const fromProperty = extractTitleText(value);
  if (!isUntitledTitle(fromProperty)) return fromProperty;
  if (!isUntitledTitle(topLevel)) return topLevel;
  const placeholder = fromProperty || topLevel;
  if (!placeholder && value) {
    logger.warn('extractTitle: Could not extract title from property value.', {
      hasTopLevelTitle: Boolean(item.title),
      topLevelTitleKind: typeof item.title,
      hasProperties: isPlainRecord(item.properties),
      valueKind: typeof value,
      valueIsArray: Array.isArray(value),
    });
  }
  return placeholder;
}

/** Whether a page or row is a template rather than content of its own. */
export function isTemplatePage(record: { properties?: unknown } | null | undefined): boolean {
  const flag = asRecord(asRecord(record?.properties).metadata).is_template;
  return flag === true || flag === 'true';
}
