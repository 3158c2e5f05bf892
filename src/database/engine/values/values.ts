import type {
  DatabaseRow,
  JsonRecord,
  PersonRef,
  PropertyType,
  PropertyValue,
  SchemaProperty,
} from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { compileEarlierValueReader } from './earlierValues';
import { type Accessor, compileStoredAccessor } from './findValue';
import {
  compileNamedOptionFinder,
  compileStoredOptionFinder,
  type FindOption,
  isOptionId,
  normalizeSelectOptions,
} from './options';
import { toNumberValue } from './plainValues';
import { kindOf } from './propertyTypes';
import { extractTextFromRichText } from './text';

export { type Accessor, compileStoredAccessor } from './findValue';
export {
  formatPlaceValue,
  formatUniqueIdValue,
  getDefaultPlaceConfig,
  getUniqueIdNumber,
  isChecked,
  isEmptyValue,
  normalizePlaceConfig,
  normalizePlaceValue,
  toNumberValue,
  toPositiveInteger,
} from './plainValues';

/** A stand-in for reading a value by id when its property is not in the schema. */
export function propertyStub(id: string, type: PropertyType = 'text'): SchemaProperty {
  return { property_id: id, property_name: id, property_type: type, property_config: {}, property_position: 0 };
}

/** Whether a property's values are derived from other values. Imported ones are stored like any other value. */
export function isComputedProperty({ property_type: type, property_config: config }: SchemaProperty): boolean {
  if (type === 'formula') return typeof config.expression === 'string' && config.expression.trim() !== '';
  return (type === 'relation' || type === 'rollup') && config.imported_static !== true;
}

/** The untyped value: the computed one where the row has it, else the stored one in a form of the property's type. */
export function compileRawAccessor(property: SchemaProperty): Accessor {
  const stored = compileStoredAccessor(property);
  if (!isComputedProperty(property)) {
    const convert = compileEarlierValueReader(property);
    return convert ? (row) => convert(stored(row)) : stored;
  }
  return (row) => {
    const computed = getComputedValue(row, property);
    return computed ? computed.value : stored(row);
  };
}

export const getComputedValue = ({ computed }: DatabaseRow, { property_id }: SchemaProperty) =>
  computed && Object.hasOwn(computed, property_id) ? computed[property_id] : undefined;

export function getRawPropertyValue(
  row: DatabaseRow | null | undefined,
  property: SchemaProperty | null | undefined,
): PropertyValue {
  return row && property ? compileRawAccessor(property)(row) : undefined;
}

/** The typed value: see `typedReader` for what each type gives. */
export function compileAccessor(property: SchemaProperty): Accessor {
  const ownField = rowFieldReader(property.property_type);
  if (ownField) return ownField;
  const raw = compileRawAccessor(property);
  const read = typedReader(property);
  return (row) => {
    const value = raw(row);
    return value === null || value === undefined ? '' : read(value);
  };
}

/** The number that a property's cell shows, for all who count with it. What is no number counts as nothing. */
export function compileNumberReader(property: SchemaProperty): (row: DatabaseRow) => number | null {
  const read = compileAccessor(property);
  return (row) => {
    const value = read(row);
    return typeof value === 'boolean' ? null : toNumberValue(value);
  };
}

export function getPropertyValue(
  row: DatabaseRow | null | undefined,
  property: SchemaProperty | null | undefined,
): PropertyValue {
  return row && property ? compileAccessor(property)(row) : '';
}

/** Times and authors are fields of the row, not entries in its properties. */
export const isRowField = (type: PropertyType): boolean => rowFieldReader(type) !== undefined;

function rowFieldReader(type: PropertyType): Accessor | undefined {
  switch (type) {
    case 'created_time':
      return creationTime;
    case 'last_edited_time':
      return (row) => row.last_edited_time || row.updated_at || row.$updatedAt || creationTime(row);
    case 'created_by':
      return (row) => row.created_by || '';
    case 'last_edited_by':
      return (row) => row.last_edited_by || '';
    default:
      return undefined;
  }
}

function creationTime(row: DatabaseRow): string {
  return row.created_time || row.created_at || row.$createdAt || '';
}

/** Older rows keep some values one level deeper, under their type: {checkbox: false}. */
const unwrap = (value: unknown, type: string): unknown => (isRecord(value) && type in value ? value[type] : value);

const CLICKED = 'Clicked';

function typedReader(property: SchemaProperty): (value: unknown) => PropertyValue {
  const type = property.property_type;
  switch (kindOf(type)) {
    case 'number':
      return toNumberValue;
    case 'checkbox':
      return (value) => Boolean(unwrap(value, type));
    case 'option':
      return optionReader(property);
    case 'options':
      return optionListReader(property);
    case 'people':
      return (value) => listOfRecords(value, (text) => ({ id: text, name: text }) satisfies PersonRef);
    case 'files':
      return (value) => listOfRecords(value, (text) => ({ name: text, url: text }));
    case 'date':
      return readDateRecord;
    case 'place':
    case 'id':
    case 'url':
      return (value) => value;
    case 'button':
      return (value) => {
        // Files that were merged into the database hold the word.
        const isClicked = isRecord(value) ? value.clicked || value.click_count : value === true || value === CLICKED;
        return isClicked ? CLICKED : '';
      };
    case 'contact':
      return (value) => (value ? extractTextFromRichText(unwrap(value, type)) : '');
    case 'result':
    case 'links':
      return (value) => (isRecord(value) && !value.start ? extractTextFromRichText(value) : value);
    case 'text':
    case 'time':
    case 'author':
      return extractTextFromRichText;
  }
}

function listOfRecords(value: unknown, fromText: (text: string) => JsonRecord): JsonRecord[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter((element) => element !== null && element !== undefined)
    .map((element) => (isRecord(element) ? { ...element } : fromText(String(element))));
}

function readDateRecord(value: unknown): PropertyValue {
  if (!isRecord(value) || value.start) return value;
  const start = (isRecord(value.date) && value.date.start) || value.value;
  if (start) return { ...value, start };
  return value.reminder ? { start: '', reminder: value.reminder } : '';
}

/** One list for each stored one, so that the same option is the same object. */
const optionLists = new WeakMap<readonly unknown[], JsonRecord[]>();

/** The options of a select, multi-select or status property. One that is stored without an id has the one cells store. */
export function getPropertyOptions(property: SchemaProperty): JsonRecord[] {
  const { options } = property.property_config;
  if (!Array.isArray(options)) return [];
  const known = optionLists.get(options);
  if (known) return known;
  // Of two with the same name, cells hold the first.
  const stored = normalizeSelectOptions(options).toReversed();
  const named = new Map(stored.map(({ id, name }) => [name, { id, name }]));
  const list = options.filter(Boolean).map((option: unknown) => {
    const record = isRecord(option) ? option : { name: option };
    return record.id ? record : { ...record, ...named.get(String(record.name).trim()) };
  });
  optionLists.set(options, list);
  return list;
}

/** The option that an id or a name means. */
export const findOption = (options: readonly JsonRecord[], key: unknown): JsonRecord | undefined =>
  compileNamedOptionFinder(options)(key);

/** Finds the options that the rows of a property mean. */
export const compileOptionLookup = (property: SchemaProperty): FindOption =>
  compileStoredOptionFinder(getPropertyOptions(property));

/** Finds the options that rules on a property mean. */
export const compileNamedOptionLookup = (property: SchemaProperty): FindOption =>
  compileNamedOptionFinder(getPropertyOptions(property));

/** The option that a stored id, name or record means now; null when it was deleted, undefined when it is unknown. */
function compileOptionResolver(property: SchemaProperty): (stored: unknown) => JsonRecord | null | undefined {
  const find = compileOptionLookup(property);
  const knowsOptions = Array.isArray(property.property_config.options);
  return (stored) => {
    const key = isRecord(stored) ? stored.id || stored.name || stored.value : stored;
    const option = find(key);
    if (option && !isRecord(stored)) return option;
    if (option && isRecord(stored)) {
      // Most stored records are up to date, and a copy for each row would slow down a filter.
      const isCurrent = stored.id && stored.name === option.name && stored.color;
      return isCurrent ? stored : { ...option, ...stored, name: option.name };
    }
    return knowsOptions && isOptionId(isRecord(stored) ? stored.id : stored, property.property_type) ? null : undefined;
  };
}

function optionReader(property: SchemaProperty): (value: unknown) => JsonRecord | null {
  const resolve = compileOptionResolver(property);
  const read = (stored: unknown): JsonRecord | null => {
    const parsed = typeof stored === 'string' ? parseJsonRecord(stored) : stored;
    if (Array.isArray(parsed)) return read(parsed[0]);
    const value = unwrap(unwrap(parsed, 'select'), 'status');
    if (!value) return null;
    const option = resolve(value);
    if (option !== undefined) return option;
    return isRecord(value) ? value : { name: String(value) };
  };
  return read;
}

function parseJsonRecord(text: string): unknown {
  const first = text.trimStart()[0];
  if (first !== '{' && first !== '[') return text;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function optionListReader(property: SchemaProperty): (value: unknown) => JsonRecord[] {
  const resolve = compileOptionResolver(property);
  return (stored) => {
    const value = unwrap(stored, 'multi_select');
    const options: JsonRecord[] = [];
    if (!Array.isArray(value)) return options;
    for (const element of value) {
      if (element === null || element === undefined) continue;
      const option = resolve(element);
      if (option) options.push(option);
      else if (option === undefined) {
        options.push(isRecord(element) ? element : { name: String(element), value: String(element) });
      }
    }
    return options;
  };
}
