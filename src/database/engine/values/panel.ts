import type {
  DatabaseRow,
  JsonRecord,
  KnownPropertyType,
  PropertyType,
  PropertyValue,
  SchemaProperty,
} from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { RESERVED_ROW_KEYS } from '../../../shared/records';
import { runsToText, runText } from '../../../shared/textRuns';
import { ROW_OPEN_MODES } from '../layouts/viewFormats';
import { compileDateFormat, formatDateTimeForDisplay, formatNumberValue } from './format';
import { extractTextFromRichText } from './text';
import {
  formatPlaceValue,
  formatUniqueIdValue,
  getPropertyOptions,
  getPropertyValue,
  getRawPropertyValue,
  normalizeSchemaProperty,
} from './values';

export { ROW_OPEN_MODES };
export type RowOpenMode = (typeof ROW_OPEN_MODES)[number];

export interface PropertyPanelItem {
  id: string;
  label: string;
  propertyType: PropertyType;
  /** Display text; empty when there is no value. */
  value: string;
  rawValue: PropertyValue;
  /** The control to show. */
  kind: 'unique_id' | 'button' | 'date' | 'checkbox' | 'select' | 'multi_select' | 'text';
  config: JsonRecord;
  /** Only on checkboxes. */
  checked?: boolean;
  option: JsonRecord | null;
  selectedOptions: JsonRecord[];
  options: JsonRecord[];
}

/** A schema in any stored form: a list, or a record of properties by id. */
export function normalizeSchemaProperties(schema: unknown): SchemaProperty[] {
  if (Array.isArray(schema)) return schema.filter(isRecord).map((property) => normalizeSchemaProperty(property));
  if (!isRecord(schema)) return [];
  const byId = isRecord(schema.properties) ? schema.properties : schema;
  return Object.entries(byId).flatMap(([id, property]) =>
    isRecord(property) ? normalizeSchemaProperty(property, id) : [],
  );
}

/** A row whose `properties` also hold what older rows keep in `metadata`. */
export function mergeRowMetadata<Row extends DatabaseRow>(row: Row): Row {
  return isRecord(row.metadata) ? { ...row, properties: { ...row.metadata, ...row.properties } } : row;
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

function displayText(type: PropertyType, value: PropertyValue, config: JsonRecord): string {
  switch (type) {
    case 'unique_id':
      return formatUniqueIdValue(value);
    case 'place':
      return formatPlaceValue(value);
    case 'number':
      return formatNumberValue(value, config);
    case 'date':
      return compileDateFormat(config)(value);
    case 'created_time':
    case 'last_edited_time':
      return value ? formatDateTimeForDisplay(value) : '';
    default:
      return formatPanelValue(value) ?? '';
  }
}

/** One line of the panel; null for the title, which the page shows above it. */
export function buildPropertyPanelItem(row: DatabaseRow, property: SchemaProperty): PropertyPanelItem | null {
  const { property_id: id, property_type: type, property_config: config } = property;
  if (!id || type === 'title') return null;
  const typed = getPropertyValue(row, property);
  const rawValue = getRawPropertyValue(row, property) ?? typed;
  const option = readOption(typed);
  const options = getPropertyOptions(property);
  const ticked = type === 'checkbox' ? typed === true : readChecked(property.row_local_fallback ? rawValue : typed);
  const item: PropertyPanelItem = {
    id,
    label: property.property_name || id,
    propertyType: type,
    value: displayText(type, property.row_local_fallback ? rawValue : typed, config),
    rawValue,
    kind: kindOf(type, ticked !== null),
    config,
    option,
    selectedOptions: readOptions(typed),
    options: options.length > 0 || !option ? options : [option],
  };
  if (item.kind === 'checkbox') item.checked = ticked === true;
  return item;
}

function kindOf(type: PropertyType, isTick: boolean): PropertyPanelItem['kind'] {
  if (isOneOf(['unique_id', 'button', 'date'] as const, type)) return type;
  if (isTick) return 'checkbox';
  if (type === 'select' || type === 'status') return 'select';
  return type === 'multi_select' ? 'multi_select' : 'text';
}

/** Whether a value is checked; null for one that is no checkbox value. */
function readChecked(value: PropertyValue): boolean | null {
  if (typeof value === 'boolean') return value;
  return isRecord(value) && 'checkbox' in value ? Boolean(value.checkbox) : null;
}

function readOption(value: PropertyValue): JsonRecord | null {
  if (typeof value === 'string' && value.trim() !== '') return { name: value.trim() };
  if (!isRecord(value)) return null;
  const inner = value.select || value.status;
  if (isRecord(inner)) return inner;
  return value.name ? value : null;
}

function readOptions(value: PropertyValue): JsonRecord[] {
  const list = isRecord(value) ? value.multi_select : value;
  return Array.isArray(list) ? list.filter(isRecord).filter((option) => Boolean(option.name)) : [];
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

const FALLBACK_POSITION = Number.MAX_SAFE_INTEGER - 1000;

/** Properties made up from a row's own values, for a database whose schema is unknown. */
export function getFallbackProperties(row: DatabaseRow, schema: unknown): SchemaProperty[] {
  if (normalizeSchemaProperties(schema).length > 0) return [];
  return Object.entries(mergeRowMetadata(row).properties)
    .map(([key, value], index) => ({ key, value, index }))
    .filter(({ key }) => key !== 'title' && !RESERVED_ROW_KEYS.has(key))
    .map(({ key, value, index }) => ({
      property_id: key,
      property_name: key,
      property_type: inferPropertyType(value),
      property_config: {},
      property_position: FALLBACK_POSITION + index,
      row_local_fallback: true,
    }));
}

/** What the page of a row lists above its content. */
export function buildPropertyPanelItems(
  row: DatabaseRow,
  schema: unknown,
  hiddenIds: ReadonlySet<string> = new Set(),
): PropertyPanelItem[] {
  return [...normalizeSchemaProperties(schema), ...getFallbackProperties(row, schema)]
    .sort((a, b) => a.property_position - b.property_position)
    .map((property) => buildPropertyPanelItem(row, property))
    .filter((item) => item !== null)
    .filter((item) => !hiddenIds.has(item.id));
}

export function getTitlePropertyId(schema: unknown): string {
  const title = normalizeSchemaProperties(schema).find(
    (property) => property.property_type === 'title' || property.property_id === 'title',
  );
  return title?.property_id ?? 'title';
}

/** How a row opens; the native Android app has room for full pages only. */
export function resolveRowOpenMode({
  requestedOpenMode,
  isNativeAndroid = false,
}: {
  requestedOpenMode?: unknown;
  isNativeAndroid?: boolean;
}): RowOpenMode {
  if (isNativeAndroid) return 'full_page';
  return isOneOf(ROW_OPEN_MODES, requestedOpenMode) ? requestedOpenMode : 'side_peek';
}

/** A row opens as a full page only on a user action, never programmatically. */
export function canOpenFullPage({
  openMode = 'side_peek',
  event,
}: {
  openMode?: string;
  event?: { isTrusted?: boolean; nativeEvent?: { isTrusted?: boolean } } | null;
}): boolean {
  return openMode === 'full_page' && Boolean(event?.isTrusted || event?.nativeEvent?.isTrusted);
}
