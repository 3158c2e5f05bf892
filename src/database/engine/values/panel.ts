import type { DatabaseRow, JsonRecord, KnownPropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { PAGE_NOTES, RESERVED_ROW_KEYS } from '../../../shared/records';
import { runsToText, runText } from '../../../shared/textRuns';
import { isValueInMetadata } from './findValue';
import { formatDateTimeForDisplay } from './format';
import { extractTextFromRichText } from './text';
import { formatPlaceValue, formatUniqueIdValue, getRawPropertyValue, isRowField } from './values';

export interface PropertyPanelItem {
  id: string;
  label: string;
  property: SchemaProperty;
  /** The row as the property's editor is to read it. */
  row: DatabaseRow;
}

const DATE_TIME = /^\d{4}-\d{2}-\d{2}T/;

function checkedText(isChecked: unknown): string {
  return isChecked ? 'Checked' : 'Unchecked';
}

/** A stored value of unknown type as text; null when there is none. */
export function formatPanelValue(value: unknown): string | null {
  if (value === null || value === undefined || value === '') return null;
  if (typeof value === 'boolean') return checkedText(value);
  if (typeof value === 'string') {
    return (DATE_TIME.test(value.trim()) && formatDateTimeForDisplay(value.trim())) || value;
  }
  if (Array.isArray(value)) return runsText(value) ?? joinTexts(value.map(formatPanelValue), ', ');
  if (!isRecord(value)) return extractTextFromRichText(value);
  return formatPanelRecord(value);
}

function formatPanelRecord(record: JsonRecord): string | null {
  if (record.type === 'title') return null;
  if (record.type === 'unique_id') return formatUniqueIdValue(record) || null;
  if (record.type === 'place') return formatPlaceValue(record) || null;
  if (record.name) return extractTextFromRichText(record.name);
  const text = runText(record);
  if (text) return text;
  const dates = isRecord(record.date) ? record.date : record;
  if (dates.start || dates.end) return joinTexts([dates.start, dates.end].map(formatPanelValue), ' -> ');
  const runs = [record.title, record.rich_text].find(Array.isArray);
  if (runs) return runsText(runs);
  const nested = [record.multi_select, record.select, record.status].find(Boolean);
  if (nested) return formatPanelValue(nested);
  if ('checkbox' in record) return checkedText(record.checkbox);
  if ('number' in record) return formatPanelValue(record.number);
  return formatPanelValue(record.url || record.email || record.phone_number);
}

function joinTexts(texts: ReadonlyArray<string | null>, separator: string): string | null {
  return texts.filter(Boolean).join(separator) || null;
}

function runsText(runs: readonly unknown[]): string | null {
  return runsToText(runs.filter(isRecord)) || null;
}

/** One line of the panel; null for the title, which the page shows above it. */
function buildPropertyPanelItem(row: DatabaseRow, property: SchemaProperty): PropertyPanelItem | null {
  const { property_id: id, property_type: type } = property;
  if (!id || type === 'title') return null;
  const item = { id, label: property.property_name || id, property, row };
  if (!property.row_local_fallback || (type !== 'text' && type !== 'checkbox')) return item;
  // Without a schema a value can be of any form, which the editors of texts and ticks do not read.
  const stored = getRawPropertyValue(row, property);
  const value = type === 'text' ? formatPanelValue(stored) : Boolean(isRecord(stored) ? stored.checkbox : stored);
  return { ...item, row: { ...row, properties: { ...row.properties, [id]: value } } };
}

/** The type that a value without a property seems to have. */
export function inferPropertyType(value: unknown): KnownPropertyType {
  if (typeof value === 'boolean') return 'checkbox';
  if (!isRecord(value)) return 'text';
  if (value.type === 'title' || Array.isArray(value.title)) return 'title';
  if (isOneOf(['unique_id', 'place', 'button'] as const, value.type)) return value.type;
  if (value.type === 'date' || ['start', 'end', 'date'].some((key) => key in value)) return 'date';
  return 'checkbox' in value ? 'checkbox' : 'text';
}

const isPageData = (key: string): boolean =>
  key === 'title' || key.startsWith('_') || RESERVED_ROW_KEYS.has(key) || PAGE_NOTES.includes(key);

const FALLBACK_POSITION = Number.MAX_SAFE_INTEGER - 1000;

/** Properties made up from a row's own values, for a database whose schema is unknown. */
function getFallbackProperties(row: DatabaseRow): SchemaProperty[] {
  const older = Object.entries(row.metadata ?? {}).filter(([key]) => isValueInMetadata(key));
  return Object.entries({ ...Object.fromEntries(older), ...row.properties })
    .map(([key, value], index) => ({ key, value, index }))
    .filter(({ key }) => !isPageData(key))
    .map(({ key, value, index }) => ({
      property_id: key,
      property_name: key,
      property_type: inferPropertyType(value),
      property_config: {},
      property_position: FALLBACK_POSITION + index,
      row_local_fallback: true,
    }));
}

/**
 * Every database gets its times and authors side by side, before the columns that people add later. Where they still stand
 * together, they come last; one that somebody moved away from the others stays where it was put.
 */
function inPanelOrder(schema: readonly SchemaProperty[]): SchemaProperty[] {
  const ordered = schema.toSorted((a, b) => a.property_position - b.property_position);
  let together: SchemaProperty[] = [];
  let run: SchemaProperty[] = [];
  for (const property of ordered) {
    run = isRowField(property.property_type) ? [...run, property] : [];
    if (run.length >= together.length) together = run;
  }
  return [...ordered.filter((property) => !together.includes(property)), ...together];
}

/** What the page of a row lists above its content. */
export function buildPropertyPanelItems(row: DatabaseRow, schema: readonly SchemaProperty[]): PropertyPanelItem[] {
  return inPanelOrder(schema.length > 0 ? schema : getFallbackProperties(row)).flatMap(
    (property) => buildPropertyPanelItem(row, property) ?? [],
  );
}
